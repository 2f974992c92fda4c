// One CPU load supervision. It measures once per interval, reports when the load exceeds the level, and lists
// the busiest threads during an overload.
#pragma once
#include "Protocol.h"
#include "SupervisionMgr.h"
#include "Tasks.h"

class CpuLoadSupervision {
public:
    CpuLoadSupervision(TAaProMeasurementIdType id, const SAaProCeCpuloadSupervisionRegisterReqMsg& request,
                       AaSysComClient client)
        : client(client), m_id(id), m_request(request)
    {
    }
    const AaSysComClient client;
    TAaProMeasurementIdType id() const { return m_id; }
    void start();
    void stop();
    void snapshot(); // does nothing within half an interval of the last one
    void log() const { log(m_state); }

private:
    struct Sample {
        CpuTicks ticks{};
        CpuLoad::TaskCpuMap tasks; // empty if only interrupts are supervised
    };
    struct TaskLoad {
        CpuLoad::TaskCpu task;
        u64 user, system;
    };
    struct Shares { // percent of the interval
        float user, nice, system, irq, softirq, iowait;
    };

    void read(Sample& sample);
    void calculateAndCheckLoad();
    float normalSystemShare(float systemShare);
    void checkLevel(float load);
    void indicate(EAaProOverloadStatus status) const;
    void log(Supervision::State state) const;
    void logTasks() const;

    const TAaProMeasurementIdType m_id;
    const SAaProCeCpuloadSupervisionRegisterReqMsg m_request;
    Supervision::State m_state = Supervision::IDLE;
    TAaSysTimerId m_timerId = 0, m_logTimerId = 0;
    u64 m_lastSnapshotTime = 0;
    i32 m_currentNormalCpuLoad = 0, m_currentBackgroundLoad = 0, m_currentIrqCpuLoad = 0;
    Shares m_shares{};
    float m_loadAverage[3]{};
    Sample m_previous, m_current;
    std::vector<TaskLoad> m_taskCpuLoad;
};
