// Load measurements by the calling process. Each reads /proc/stat once; no messages or timers are needed.
#include "AaProcFile.h"
#include "CpuTicks.h"
#include "SupervisionMgr.h"
#include <bitset>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace {
// Counters that grow from system start. A load comes from the difference between two samples,
// never from one alone.
struct Sample {
    CpuTicks node{};
    CpuTicks cores[AAPRO_MAX_CORES]{};
    std::bitset<AAPRO_MAX_CORES> isOn;
};

// If the file can't be read, sample keeps what the caller passed in.
void readSample(Sample& sample)
{
    char text[16384];
    if (aaReadProcFile("/proc/stat", text) <= 0) {
        print.err("%s: Out of data.", "getProcData");
        return;
    }
    if (parseCpuTicks(text, sample.node) < 8) {
        print.err("%s: Not enough data.", "getProcData");
        return;
    }
    // Searching from text + 1 steps past the "cpu" that begins the node's own line.
    const char* at = strstr(text + 1, "cpu"); // the first core that is on
    if (!at) {
        print.err("%s: Missing core usage data", "getProcData");
        return;
    }
    // A core that is switched off has no line.
    sample.isOn.reset();
    // Goes from one "cpu" to the next and takes the number from the text, so gaps are allowed:
    // with core 2 off, cpu3 follows cpu1. Cores from 32 up are skipped.
    for (u32 core; at && sscanf(at, "cpu%u", &core) == 1; at = strstr(at + 1, "cpu"))
        if (core < AAPRO_MAX_CORES) {
            parseCpuTicks(at, sample.cores[core]);
            sample.isOn.set(core);
        }
}

// The constructor takes the first baseline, and each measure() replaces it with its own sample, so
// successive results cover adjoining periods.
class CpuLoadMeasurement {
public:
    explicit CpuLoadMeasurement(TAaProMeasurementIdType id) : id_(id) { readSample(previous_); }
    TAaProMeasurementIdType id() const { return id_; }

    SAaProCpuLoadLogData measure()
    {
        // Starting from the previous sample means that a failed read compares equal counters
        // instead of zeros.
        Sample now = previous_;
        readSample(now);
        // The core count starts at 1 and grows with the highest core that is on: with cores 0 and
        // 3 on, it ends as 4.
        SAaProCpuLoadLogData data{id_, busyPercent(now.node, previous_.node), 1, {}};
        for (u32 core = 0; core < AAPRO_MAX_CORES; ++core) {
            if (now.isOn[core])
                data.numberOfCores = core + 1;
            if (now.isOn[core] && previous_.isOn[core]) // its idle time may restart when it is switched on
                data.coreLoad[core] = busyPercent(now.cores[core], previous_.cores[core]);
        }
        previous_ = now;
        return data;
    }

private:
    const TAaProMeasurementIdType id_;
    Sample previous_;
};

// Held during the whole of each call below, so that no measurement is destroyed while another
// thread is using it.
std::mutex lock;
SupervisionMgr<CpuLoadMeasurement>& measurements()
{
    // Never deleted, so it can still be used while static objects are destroyed at exit.
    static auto* const all = new SupervisionMgr<CpuLoadMeasurement>;
    return *all;
}
} // namespace

TAaProMeasurementIdType AaProCpuLoadLogInit(void)
{
    std::lock_guard<std::mutex> held(lock);
    if (const CpuLoadMeasurement* measurement = measurements().create())
        return measurement->id();
    print.err("AaProCpuLoadLogInitImpl(void): create() returned null pointer.");
    return 0;
}

SAaProCpuLoadLogData AaProCpuLoadLogGetData(TAaProMeasurementIdType id)
{
    std::lock_guard<std::mutex> held(lock);
    if (CpuLoadMeasurement* measurement = measurements().find(id))
        return measurement->measure();
    print.wrn("AaProCpuLoadLogGetDataImpl(): find() returned null pointer.");
    // All fields are 0, and the measurementId of 0 tells the caller that the id is unknown.
    return {};
}

void AaProCpuLoadLogTerminate(TAaProMeasurementIdType id)
{
    std::lock_guard<std::mutex> held(lock);
    if (measurements().find(id))
        measurements().destroy(id);
    else
        print.wrn("AaProCpuLoadLogTerminateImpl(): find() returned null pointer.");
}
