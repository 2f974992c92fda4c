// One memory supervision. Every minute it updates the smoothed memory use of the node and reports when that
// exceeds the level.
#pragma once
#include "Protocol.h"
#include "SupervisionMgr.h"

namespace Mem {
struct NodeMem { // kilobytes
    u64 memTotal, memFree, buffers, cached, sRecl;
    u64 tmpfs, udev; // files in memory, which count as used

    u64 available() const;
};
// Returns false if some values cannot be read. The others are still set.
bool readNode(NodeMem& node);
} // namespace Mem

class MemorySupervision {
public:
    MemorySupervision(TAaProMeasurementIdType id, const SAaProCeMemorySupervisionRegisterReqMsg& request,
                      AaSysComClient client = {})
        : client(client), m_id(id), m_request(request)
    {
    }
    const AaSysComClient client;
    TAaProMeasurementIdType id() const { return m_id; }
    void start();
    void stop();
    void snapshot();
    void evaluate(const Mem::NodeMem& node);

    u32 usage() const { return m_memoryUsage; }

private:
    void indicate(EAaProOverloadStatus status, u32 usage) const;
    void log() const;

    const TAaProMeasurementIdType m_id;
    const SAaProCeMemorySupervisionRegisterReqMsg m_request;
    Supervision::State m_state = Supervision::IDLE;
    TAaSysTimerId m_timerId = 0;
    u32 m_memoryUsage = 0;                // smoothed, percent
    u32 m_memoryOverloadCoefficient = 60; // weight of the newest value, in percent
    Mem::NodeMem m_nodeMem{};
};
