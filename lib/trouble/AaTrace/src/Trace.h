// Shared by the parts of the trace service.
//
// Two listeners, monitor and recorder, run inside every send and receive of every process, and the caller may
// hold any lock. Each listener has one node-wide lock and waits for it only briefly. With that lock held,
// don't print, read tags or R&D values, open files, or send.
#pragma once
#include "AaFeaturePrint.h"
#include "AaMessage.h"
#include "AaSysComInternal.h"
#include "AaSysComMsg.h"
#include "AaSysTime.h"
#include "AaTraceMessages.h"

namespace aaTrace {

inline constexpr AaFeaturePrint print{aaRadKey("AaTrace")};

constexpr i32 listenerPatienceMs = 100; // a stopped process may hold a lock
constexpr TAaSysComCpid monitorCpid = 0xFFFE;
constexpr u32 tracedEvents[] = {AaSysComMsgEvent_Sent, AaSysComMsgEvent_Received};

// Replaces EMonitorType_Raw in messages to the controller. The bits above the direction then contain the
// client's number.
constexpr u32 typeToAggregate = 99, clientShift = 8;

inline TAaSysComSicad ownNodeAddress(TAaSysComCpid cpid)
{
    const TAaSysComNid node = AaSysComGetOwnNid();
    return aaSysComAddress(cpid, node ? node : TAaSysComNid(AASYSCOM_NODE_LOCAL));
}

constexpr u32 domainOf(TAaSysComNid node)
{
    return node >> 12;
}

// Returns microseconds since 1970.
inline u64 AaTraceGetTime()
{
    SAaUnixTime now;
    return AaUnixTimeGet(&now) == EAaSysTimeRetVal_NoError ? u64(now.seconds) * 1'000'000 + now.microseconds
                                                           : 0;
}

inline u64 currentFrame()
{
    constexpr u32 positionBits = 24;
    return AaSysTimeBcnGet() >> positionBits;
}

void AaTraceMonFunctionPtr(u32 event, void* message);
// Marks the message, so that it isn't traced itself, and sends it.
void sendTraceMessage(AaMessage indication);
void reportNoMessage(const char* function);

void AaTraceRecInitCe();
void AaTraceRecInitEe();

} // namespace aaTrace
