// What the parts of the trace service share.
//
// Two listeners, monitor and recorder, run inside every send and receive of every process, under whatever
// locks the caller holds. Each has one node-wide lock, which they wait for only briefly and under which
// nothing prints, reads a tag or an R&D value, opens a file or sends.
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

// In place of EMonitorType_Raw on the way to the controller; the client's number then stands above the
// direction.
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

// Microseconds since 1970.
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
// Marked, so that it is not traced itself.
void sendTraceMessage(AaMessage indication);
void reportNoMessage(const char* function);

void AaTraceRecInitCe();
void AaTraceRecInitEe();

} // namespace aaTrace
