#include "Protocol.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include "AaSysCom.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {
void* create(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver, const char* who)
{
    void* message = AaSysComMsgCreate(id, size, receiver);
    if (message) {
        memcpy(AaSysComMsgGetPayload(message), payload, size);
        return message;
    }
    char text[128];
    snprintf(text, sizeof text, "%s(): Message can't be created.", who);
    aaReport(aaCodeProNoMemory, text);
    return nullptr;
}
} // namespace

TAaSysComSicad ownAddress(TAaSysComCpid cpid)
{
    const TAaSysComNid nid = AaSysComGetOwnNid();
    return AaSysComSicadGet(cpid, nid ? nid : AASYSCOM_NODE_LOCAL);
}

void sendFromService(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver,
                     const char* who)
{
    if (void* message = create(id, payload, size, receiver, who))
        AaSysComMsgSendS(&message, ownAddress(loadSupervisionCpid));
}

TAaSysTimerId startSupervisionTimer(TAaSysComMsgId id, TAaProMeasurementIdType measurement, u32 periodSeconds)
{
    constexpr u32 longestPeriod = 4294; // seconds whose microseconds fit
    const TAaSysComSicad service = ownAddress(loadSupervisionCpid);
    void* message = create(id, &measurement, sizeof measurement, service, "startTimer");
    if (!message)
        return 0;
    AaSysComMsgSetSender(message, service);
    const u32 period = std::min(periodSeconds, longestPeriod) * 1000000;
    TAaSysTimerId timer = 0;
    if (AaSysTimermCreate(&timer, period, period, message)) {
        print.err("%s: Can't allocate timer.", __func__);
        AaSysComMsgDestroy(&message);
    }
    return timer;
}
