// Load measurements by the calling process. Each reads /proc/stat once; no messages or timers are needed.
#include "AaProcFile.h"
#include "CpuTicks.h"
#include "SupervisionMgr.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <unistd.h>

namespace {
struct Sample {
    CpuTicks node{};
    CpuTicks cores[AAPRO_MAX_CORES]{};
};

void readSample(Sample& sample, u32 coreCount)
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
    const char* at = strstr(text, "cpu0");
    if (!at) {
        print.err("%s: Missing core usage data", "getProcData");
        return;
    }
    // A core that is switched off has no line.
    for (u32 core; at && sscanf(at, "cpu%u", &core) == 1; at = strstr(at + 1, "cpu"))
        if (core < coreCount)
            parseCpuTicks(at, sample.cores[core]);
}

class CpuLoadMeasurement {
public:
    explicit CpuLoadMeasurement(TAaProMeasurementIdType id)
        : id_(id), coreCount_(std::clamp<u32>(u32(sysconf(_SC_NPROCESSORS_ONLN)), 1, AAPRO_MAX_CORES))
    {
        readSample(previous_, coreCount_);
    }
    TAaProMeasurementIdType id() const { return id_; }

    SAaProCpuLoadLogData measure()
    {
        Sample now = previous_;
        readSample(now, coreCount_);
        SAaProCpuLoadLogData data{id_, busyPercent(now.node, previous_.node), coreCount_, {}};
        for (u32 core = 0; core < coreCount_; ++core)
            data.coreLoad[core] = busyPercent(now.cores[core], previous_.cores[core]);
        previous_ = now;
        return data;
    }

private:
    const TAaProMeasurementIdType id_;
    const u32 coreCount_;
    Sample previous_;
};

std::mutex lock;
SupervisionMgr<CpuLoadMeasurement>& measurements()
{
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
