// The platform's own start-up checkpoints.
#include "AaReport.h"
#include "Status.h"
#include <cerrno>
#include <cstdio>
#include <cstring>

namespace {

// The record's attributes follow it. There are no gaps between records.
struct Record {
    u64 n1;
    u32 n2;
    u32 unused;
    u64 cpuMs;
    u32 id;
    u32 attributes;
};
static_assert(sizeof(Record) == 32);
constexpr u32 maximumAttributes = 10;

} // namespace

static i32 insert_VYR_CheckpointsToContainer(const void* records, size_t count,
                                             std::vector<SAaPEXOCheckpoint>& checkpoints,
                                             SAaPEXOSystemInfo& info)
{
    auto* at = static_cast<const u8*>(records);
    for (size_t i = 0; i < count; ++i) {
        Record record;
        std::memcpy(&record, at, sizeof record);
        u32 attributes = record.attributes & 0xFFFF;
        if (attributes > maximumAttributes) {
            char text[75];
            std::snprintf(text, sizeof text, "ID = %u, invalid attributes count = %u, max = %u", record.id,
                          attributes, maximumAttributes);
            aaReport(aaCodeStartup, text);
            checkpoints.clear();
            info.lines.clear();
            return -ERANGE;
        }
        char line[128];
        std::snprintf(line, sizeof line, "ID = %u, bcn_n1 = 0x%llx, bcn_n2 = 0x%x, cpu_ms = %llu", record.id,
                      (unsigned long long)record.n1, record.n2, (unsigned long long)record.cpuMs);
        info.lines.emplace_back(line);
        SAaPEXOCheckpoint checkpoint{record.id, {record.cpuMs, record.n1 << 24 | (record.n2 & 0xFFFFFF)}, {}};
        checkpoint.attributes.resize(attributes);
        if (attributes)
            std::memcpy(checkpoint.attributes.data(), at + sizeof record, attributes * sizeof(u32));
        checkpoints.push_back(std::move(checkpoint));
        at += sizeof record + attributes * sizeof(u32);
    }
    return 0;
}

EAaPEXORet AaPEXO_system_checkpoints_time_get(std::vector<SAaPEXOCheckpoint>& checkpoints,
                                              SAaPEXOSystemInfo& info)
{
    void* records = nullptr;
    size_t count = 0;
    if (i32 status = pexo_system_startup_time_get(&records, &count))
        return converted(status);
    if (count == 0)
        return converted(0);
    if (!records) {
        info.text += "Invalid pointer, count = " + std::to_string(count);
        return converted(-1001);
    }
    i32 status = insert_VYR_CheckpointsToContainer(records, count, checkpoints, info);
    i32 freed = pexo_system_startup_time_free(records, count);
    return converted(status ? status : freed);
}
