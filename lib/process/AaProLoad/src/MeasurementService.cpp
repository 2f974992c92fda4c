// Returns the node's load in answer to messages.
#include "AaProLoad.h"
#include "AaProLoadServices.h"
#include "AaProPrint.h"
#include "AaProcFile.h"
#include "AaServiceEu.h"
#include "CpuTicks.h"
#include <array>
#include <cerrno>

namespace {
constexpr char service[] = "AaProCpuLoadMeasurementService";

// Measures between two readings of the counters. start() takes the baseline, and an answered
// request reports the load since the baseline and then moves it, so consecutive answers cover
// adjacent periods.
class Measurement {
public:
    void start()
    {
        // A failed first reading leaves running_ false, so start can simply be requested again.
        if (running_)
            print.err("%s: Measurement already started. s_stateMeasurementRunning = %d",
                      "AaProCpuLoadMeasurementStart", 1);
        else
            running_ = read(baseline_);
    }
    void stop()
    {
        if (!running_)
            print.err("%s: Service not started. s_stateMeasurementRunning = %d",
                      "AaProCpuLoadMeasurementStop", 0);
        running_ = false;
    }
    void answer(TAaSysComSicad client)
    {
        static constexpr char step[] = "AaProCpuLoadMeasurementServiceHandleReqMsg";
        // Without a baseline there is nothing to compare with, so the client gets no response at
        // all.
        if (!running_) {
            print.err("%s: Service not started. s_stateMeasurementRunning = %d", step, 0);
            return;
        }
        print.dbg("%s: Measurement request received.", step);
        // The load is the first word and the other four are zero. If the counters can't be read,
        // the client still gets an answer, with a load of 0.
        const std::array<u32, 5> words{load()};
        if (!AaMessage::with(AAPRO_CPULOAD_MEASUREMENT_RESP_MSG, words, client)
                 .send(AaSysComSicadGet(AAPRO_CPULOAD_MEASUREMENT_CPID, AaSysComGetOwnNid())))
            print.err("%s: respMsg == 0.", step);
    }

private:
    static bool read(CpuTicks& ticks)
    {
        static constexpr char step[] = "AaProProCpuLoadReadClock";
        char text[512];
        // sscanf leaves the counters it doesn't find untouched, so they must start at zero.
        ticks = {};
        if (aaReadProcFile("/proc/stat", text) <= 0) {
            print.err("%s: Could not open file. fopen(/proc/stat) returned error, errno = %d", step, errno);
            return false;
        }
        const int count = parseCpuTicks(text, ticks);
        // Otherwise total() would count it twice. With 50 user ticks, 20 of them guest, and 50
        // idle, the total would be 120 and the load 58 instead of 50 percent.
        ticks.guest = 0; // already included in the user time
        // Idle is the fourth counter, and no load can be computed without it.
        if (count < 4)
            print.err("%s: Not enough data. num = %d", step, count);
        return count >= 4;
    }
    u32 load()
    {
        CpuTicks now;
        if (!read(now))
            return 0;
        // The baseline moves only after a successful reading. After a failed one the next answer
        // covers the longer period.
        const u32 result = busyPercent(now, baseline_);
        baseline_ = now;
        return result;
    }

    bool running_ = false;
    CpuTicks baseline_{};
};

void serve()
{
    print.inf("%s started.", service);
    // The handlers below hold a reference to this object, so it must live until run() returns.
    Measurement measurement;
    AaServer server(
        print, service,
        {
            {AAPRO_CPULOAD_MEASUREMENT_START_MSG, 0, [&](AaMessage&) { measurement.start(); }},
            {AAPRO_CPULOAD_MEASUREMENT_STOP_MSG, 0, [&](AaMessage&) { measurement.stop(); }},
            {AAPRO_CPULOAD_MEASUREMENT_REQ_MSG, 0, [&](AaMessage& m) { measurement.answer(m.sender()); }},
        });
    server.onUnknown = [](AaMessage& message) {
        print.inf("%s: Received unknown message with id 0x%x. Discarding.", service, message.id());
    };
    server.run();
}

constinit AaServiceEu measurementEu({service, {AAPRO_CPULOAD_MEASUREMENT_CPID}, 4096, 12}, serve);
} // namespace

void AaProCpuLoadMeasurementInit()
{
    if (measurementEu.start() == AaServiceEu::Start::NoCpid)
        print.err("%s: Registering service to SysCom not successful, CpuLoadMeasurementService not started!",
                  service);
}

// Does nothing, because the EU ends with the daemon.
void AaProCpuLoadMeasurementExit() {}
