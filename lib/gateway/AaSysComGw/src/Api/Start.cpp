#include "AaSysComAsk.h"
#include "AaSysComGw.h"
#include "AaSysTime.h"
#include "Gateway/Gateway.h"
#include "Print.h"

using namespace AaSysComGw;

namespace {

// Uses a fixed CPID, because the node may not have dynamic ones yet.
struct Starter {
    ~Starter()
    {
        if (isThere)
            AaSysComComunicationUnInit(&cpid, &queueCreated);
    }
    TAaSysComCpid cpid = AASYSCOM_GW_STARTER_CPID;
    u32 queueCreated = 0;
    const bool isThere = AaSysComComunicationInit(&cpid, &queueCreated);
};

bool ifGwThreadRegCpid()
{
    constexpr u32 pauseMs = 10, mostPauses = 10;
    for (u32 count = 0; !AaSysComUserQueryEuid(AASYSCOM_GW_CPID); ++count) {
        if (count == mostPauses) {
            print.err("%s() AaSysComGw's thread did not allocate CPID - startup is halted!", __func__);
            return false;
        }
        print.in(__func__).dbg("AaSysComGw's thread has not yet allocated CPID - waiting %u ms, count=%u.",
                               pauseMs, count);
        AaSysTimeSleep(pauseMs, EAaSysTimeScale_Milliseconds);
    }
    return true;
}

// The calling thread's other messages stay in its queue.
bool receiveGwReadyIndMsg()
{
    constexpr u32 patienceUs = 10'000'000;
    constexpr TAaSysComMsgId ready[] = {AASYSCOM_GW_READY_IND_MSG};
    if (AaMessage(aaSysComReceiveOnly(patienceUs, ready)))
        return true;
    print.err("%s(): AaSysComGw's ready indication message not received within %u us!", __func__, patienceUs);
    return false;
}

} // namespace

u32 AaSysComGwCreateLegacy(u32 stackSize, u32 priority, TAaSysComCpid gwCpid)
{
    constexpr const char* name = "AaSysComGw";
    constexpr u32 policy = EAaProEuSchedulingPolicy_RealTime;
    readTransportSettings();
    print.inf("Starting AaSysComGw thread, priority=%u stacksize=%u", priority, stackSize);
    TAaProEuId eu = 0;
    if (const u32 result = AaSysComEuCreateAndStartExternalJoin(&eu, name, aaSysComGw, stackSize, policy,
                                                                priority, 0, nullptr, 0)) {
        print.err("Failed to start %s thread, priority=%u, stacksize=%u, policy=%d, result=%d!", name,
                  priority, stackSize, int(policy), int(result));
        return 0;
    }
    if (AaSysComUserRegister(gwCpid, eu) != gwCpid) {
        print.err("Failed to register CPID for %s thread, gwCpid=%u!", name, gwCpid);
        return 0;
    }
    return 1;
}

u32 AaSysComGwStartLegacy()
{
    if (!ifGwThreadRegCpid())
        return 0;
    Starter starter;
    const TAaSysComSicad gateway = AaSysComSicadGet(AASYSCOM_GW_CPID, AaSysComGetOwnNid());
    if (!starter.isThere)
        print.err("%s(): Failed to acquire AaSysComGw's starter CPID!", __func__);
    else if (!AaMessage::create(AASYSCOM_GW_CREATE_MSG, 0, gateway)
                  .send(AaSysComSicadGet(starter.cpid, AaSysComGetOwnNid())))
        print.err("%s(): Failed to send AaSysComGw's create message!", __func__);
    else if (!receiveGwReadyIndMsg())
        print.err("%s(): Failed to receive AaSysComGw's ready indication message!", __func__);
    else
        return 1;
    return 0;
}

i32 AaSysComGwCreate(u32 stackSize, u32 priority, TAaSysComCpid gwCpid)
{
    return i32(AaSysComGwCreateLegacy(stackSize, priority, gwCpid));
}

i32 AaSysComGwStart()
{
    return i32(AaSysComGwStartLegacy());
}
