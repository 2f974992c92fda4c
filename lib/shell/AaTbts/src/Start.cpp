// Start and stop of the service, and its addresses.
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Service.h"

using namespace tbts;
using namespace std::chrono_literals;

namespace {
constexpr u32 usualPriority = 10;

std::atomic<TAaSysComCpid> publicCpid{0}, privateCpid{0};
std::atomic<TAaProEuPriority> servicePriority{usualPriority};
std::atomic<bool> ofDaemon{false};
std::counting_semaphore<> serviceEnded{0};

TAaSysComSicad addressOf(TAaSysComCpid cpid)
{
    TAaSysComNid node = aaTagU16(aaTagOwnNid).value_or(0);
    if (!node)
        node = AaSysComGetOwnNid();
    return aaSysComAddress(cpid, node ? node : AASYSCOM_NODE_LOCAL);
}

// Does nothing if a process that was started later has taken the address.
void releaseIfOwn(TAaSysComCpid cpid)
{
    if (AaSysComUserQueryEuid(cpid) == AaProEuCurrent())
        AaSysComUserDeregister(cpid);
}

u32 serve(void*)
{
    CTbtsService().run();
    for (const TAaSysComCpid cpid :
         {publicCpid.exchange(0), privateCpid.exchange(0), TAaSysComCpid(AATBTS_CPID_DEPRECATED)})
        releaseIfOwn(cpid);
    serviceEnded.release();
    return 0;
}

void start(TAaProEuPriority priority, TAaSysComCpid cpid)
{
    static constexpr char step[] = "CTbtsService_Start";
    constexpr u32 stackSize = 2048;
    if (privateCpid)
        return;
    servicePriority = priority;
    TAaProEuId euId;
    if (AaSysComEuCreateAndStart(&euId, "TBTS_Service", serve, stackSize, priority, nullptr, 0))
        return print.err("%s(): TBTS Service process create failed", step);
    publicCpid = cpid;
    privateCpid = AaSysComUserRegister(0, euId);
    if (!AaSysComUserRegister(cpid, euId) || !privateCpid)
        print.err("%s(): TBTS Service CPID register failed", step);
    if (cpid == AATBTS_CPID && !AaSysComUserRegister(AATBTS_CPID_DEPRECATED, euId))
        print.err("%s(): TBTS Service AATBTS_CPID_DEPRECATED register failed", step);
}
} // namespace

TAaSysComSicad tbts::publicAddress()
{
    return addressOf(publicCpid);
}

TAaSysComSicad tbts::privateAddress()
{
    const TAaSysComCpid cpid = privateCpid;
    return cpid ? addressOf(cpid) : 0;
}

TAaProEuPriority tbts::priority()
{
    return servicePriority;
}

bool tbts::isOfDaemon()
{
    return ofDaemon;
}

void tbts::takeFreeAddresses()
{
    const TAaSysComCpid cpid = publicCpid, other = cpid == AATBTS_CPID ? AATBTS_CPID_DEPRECATED : cpid;
    const auto isFree = [](TAaSysComCpid c) { return !AaSysComUserQueryEuid(c); };
    // If only one is taken, an application's service has moved there and left the other one free.
    if (cpid && isFree(cpid) && isFree(other))
        for (const TAaSysComCpid free : {other, cpid})
            if (isFree(free))
                AaSysComEuUserRegister(free);
}

void tbts::moveToDeprecatedCpid()
{
    publicCpid = AATBTS_CPID_DEPRECATED;
    releaseIfOwn(AATBTS_CPID);
}

u16 AaTbtsServiceGetCpid(void)
{
    return publicCpid;
}

void AaTbtsServiceInitialize(u32 priority)
{
    start(priority, AATBTS_CPID);
}

void AaTbtsInitCe(void)
{
    ofDaemon = true;
}

void AaTbtsInitEe(void)
{
    const TAaSysComCpid cpid = aaTagU16("qox.service.aatbts.cpid").value_or(0);
    start(aaTagU32("qox.service.aatbts.priority").value_or(usualPriority), cpid ? cpid : AATBTS_CPID);
}

// Tests that still run keep everything that they use: the process ends anyway.
void AaTbtsExitEe(void)
{
    const TAaSysComSicad service = privateAddress();
    if (!service)
        return;
    stopOrder.give();
    if (AaMessage::create(AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG, 0, service).send(publicAddress()))
        serviceEnded.try_acquire_for(200ms);
    else
        print.err("%s(): create AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG failed!", __func__);
}
