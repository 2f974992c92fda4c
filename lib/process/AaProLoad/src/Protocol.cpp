/*
 * Builds the service's messages, sends them and arms its periodic timers. Both ways go through
 * create(), which copies the payload into the message and reports a failure under the caller's
 * name.
 */
#include "Protocol.h"
#include "AaMessage.h"
#include "AaProPrint.h"
#include "AaReport.h"
#include <cstdio>
#include <cstring>

namespace {
AaMessage create(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver, const char* who)
{
    AaMessage message = AaMessage::create(id, size, receiver);
    if (message) {
        memcpy(message.payload(), payload, size);
        return message;
    }
    char text[128];
    snprintf(text, sizeof text, "%s(): Message can't be created.", who);
    aaReport(aaCodeProNoMemory, text);
    return message;
}
} // namespace

TAaSysComSicad ownAddress(TAaSysComCpid cpid)
{
    // The node's id is 0 while it is unknown, and the local node's id then takes its place.
    const TAaSysComNid nid = AaSysComGetOwnNid();
    return AaSysComSicadGet(cpid, nid ? nid : AASYSCOM_NODE_LOCAL);
}

void sendFromService(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver,
                     const char* who)
{
    create(id, payload, size, receiver, who).send(ownAddress(AAPRO_CMSS_CPID));
}

TAaSysTimerId startSupervisionTimer(TAaSysComMsgId id, TAaProMeasurementIdType measurement, u32 periodSeconds)
{
    const TAaSysComSicad service = ownAddress(AAPRO_CMSS_CPID);
    // The payload is the measurement's id, by which the service finds the supervision when the
    // timer fires.
    AaMessage message = create(id, &measurement, sizeof measurement, service, "startTimer");
    if (!message)
        return 0;
    AaSysComMsgSetSender(message.get(), service);
    TAaSysTimerId timer = 0;
    // Ownership passes to the timer only on success. Releasing the message after a failure would
    // leave it without an owner.
    if (AaSysTimermCreateLong(&timer, periodSeconds, periodSeconds, message.get()))
        print.err("%s: Can't allocate timer.", "startTimer");
    else
        message.release(); // the timer now owns the message
    return timer;
}
