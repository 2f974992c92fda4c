// The pools of a traced process. Heap blocks are distributed by address over the first pools. Two more pools
// follow: one for mappings, one for frees without a record.
#pragma once
#include "Pool.h"

namespace aaallocationtrace {

class AllocationTracer {
public:
    EAaAllocationTraceRet configure(const Config& config);
    const Config& config() const { return config_; }

    // For any thread. type is Glibc or Mmap.
    void addElement(EPoolType type, void* pointer, size_t size, std::span<void* const> frames)
    {
        poolOf(type, pointer).addElement(pointer, size, frames);
    }
    void removeElement(EPoolType type, void* pointer)
    {
        if (!poolOf(type, pointer).removeElement(pointer))
            pools_[config_.poolCount - 1].addElement(pointer, 0, {});
    }

    // Call these only while no thread records.
    EAaAllocationTraceRet dumpTraces(bool decoded);
    EAaAllocationTraceRet removeReport() const;
    const std::string& zipPath() const { return zipPath_; }

private:
    u32 glibcPoolCount() const { return config_.poolCount - Config::extraPools; }
    Pool& poolOf(EPoolType type, void* pointer)
    {
        return pools_[type == EPoolType_Mmap ? glibcPoolCount() : uintptr_t(pointer) % glibcPoolCount()];
    }
    bool configurePools(u32 capacity);
    void dumpRawPoolsToFile();

    Config config_;
    RawFolder folder_;
    std::unique_ptr<Pool[]> pools_;
    std::string zipPath_;
};

} // namespace aaallocationtrace
