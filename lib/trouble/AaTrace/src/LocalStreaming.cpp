// The EU that passes indications to the log collector while the collector wants them.
#include "AaLogCollector.h"
#include "AaServiceEu.h"
#include "Controller.h"
#include "Trace.h"

namespace aaTrace {

namespace {
constexpr char name[] = "AaTraceCollectorTask";

void AaTraceCollectorTask();
constinit AaServiceEu
    streamer({name, {AATRACE_LOG_COLLECTOR_CPID}, 2048, 14, EAaProEuSchedulingPolicy_RealTime},
             AaTraceCollectorTask);
constinit std::atomic<bool> localStreamingEnabled{false};

void AaTraceCollectorTask()
{
    print.inf("%s: AaTraceCollectorTask task started", name);
    const auto store = [](AaMessage& indication) {
        if (localStreamingEnabled)
            AaLogCollectorTraceWrite(indication.get());
    };
    AaServer server(print, name, {{AATRACE_MON_IND_MSG, 0, store}, streamer.stopRow(server)});
    server.onUnknown = [](AaMessage& m) {
        print.wrn("%s: Unknown message received 0x%x from 0x%x", name, m.id(), m.sender());
    };
    server.run();
}

void answer(const AaMessage& request, TAaSysComMsgId id, u32 status, const char* handler)
{
    if (!request.replyWith(id, status).send())
        print.inf("%s: failed to create response message", handler);
}
} // namespace

bool AaTraceLocalStreamingInitCe()
{
    u32 error;
    const AaServiceEu::Start result = streamer.start(&error);
    if (result == AaServiceEu::Start::NoEu)
        print.err("%s: Creating AaTraceCollectorTask failed, errcode %d", __func__, error);
    else if (result == AaServiceEu::Start::NoCpid)
        print.err("%s: Failed to reserve AaTrace Log Collector CPID: 0x%x", name, AATRACE_LOG_COLLECTOR_CPID);
    return result == AaServiceEu::Start::Running;
}

void AaTraceLocalStreamingExitCe()
{
    localStreamingEnabled = false;
    streamer.stop();
}

void AaTraceStartRamdiskMsgHandler(AaMessage& request)
{
    print.dbg("%s: received AATRACE_START_RAMDISK_REQ_MSG from 0x%x", __func__, request.sender());
    const bool wasOn = localStreamingEnabled.exchange(true);
    if (wasOn)
        print.wrn("%s: Local message tracer already started, ignoring request from 0x%x", __func__,
                  request.sender());
    else
        print.inf("%s: Local message tracer started", __func__);
    print.dbg("%s: sending AATRACE_START_RAMDISK_RESP_MSG to 0x%x", __func__, request.sender());
    answer(request, AATRACE_START_RAMDISK_RESP_MSG, wasOn, __func__);
}

void AaTraceStopRamdiskMsgHandler(AaMessage& request)
{
    print.dbg("%s: received AATRACE_STOP_RAMDISK_REQ_MSG from 0x%x", __func__, request.sender());
    const bool wasOff = !localStreamingEnabled.exchange(false);
    if (wasOff)
        print.wrn("%s: Local message tracer not running, ignoring request from 0x%x", __func__,
                  request.sender());
    else
        print.inf("%s: Local message tracer stopped", __func__);
    print.dbg("%s: sending AATRACE_STOP_RAMDISK_RESP_MSG with status %d to 0x%x", __func__, wasOff,
              request.sender());
    answer(request, AATRACE_STOP_RAMDISK_RESP_MSG, wasOff, __func__);
}

} // namespace aaTrace
