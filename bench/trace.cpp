// What does tracing add to a message that a thread sends to itself? Measured without the trace service, with
// the idle service, and while a client traces another id. Run it in a node: ./run build/bench/trace
#include "../node/QoxApplication.h"
#include "AaSysCom.h"
#include "AaTrace.h"
#include "AaTraceMessages.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstring>

namespace {

// Returns the mean time per message in the fastest of 30 rounds, which leaves out rounds that
// other work has slowed down. Each message is received before the next is created, so the thread's
// queue must be empty at the start.
double nanoseconds(u32 self)
{
    constexpr int rounds = 30, messages = 100'000;
    std::chrono::duration<double, std::nano> best = std::chrono::hours(1);
    for (int round = 0; round < rounds; ++round) {
        const auto start = std::chrono::steady_clock::now();
        for (int i = 0; i < messages; ++i) {
            void* message = AaSysComMsgCreate(0x2001, 64, self);
            AaSysComMsgSendS(&message, self);
            message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
            AaSysComMsgDestroy(&message);
        }
        // The explicit type converts the clock's own duration to nanoseconds in double; std::min
        // could not deduce one type from the two.
        best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
    }
    return best.count() / messages;
}

// Asks for id 0x2002 while the measured messages have 0x2001, so tracing is active but none of
// them match.
void traceAnotherId(u32 self)
{
    const SAaTraceMonCtrlReq request{
        .mode = EAaTraceMode_Both, .type = EMonitorType_Raw, .ids = {0x2002}, .format = EAaTraceFormat_Log};
    void* message = AaSysComMsgCreate(AATRACE_MON_CTRL_REQ_MSG, sizeof request,
                                      AaSysComSicadGet(AATRACE_CONTROLLER_CPID, AASYSCOM_NODE_LOCAL));
    std::memcpy(AaSysComMsgGetPayload(message), &request, sizeof request);
    AaSysComMsgSendS(&message, self);
    // The answer comes to the queue that the measurement uses. If it stayed there, the next round
    // would receive it in place of its own message.
    message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    AaSysComMsgDestroy(&message);
}

} // namespace

int main()
{
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    const u32 self = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    AaTraceExitEe();
    const double without = nanoseconds(self);
    AaTraceInitEe();
    const double idle = nanoseconds(self);
    traceAnotherId(self);
    // The third measurement runs while the arguments are evaluated, thus after the trace request
    // has been answered.
    std::printf("without %.0f ns, idle %.0f ns, another id traced %.0f ns\n", without, idle,
                nanoseconds(self));
    qoxApplicationStop();
}
