// A fixed number of records, found by their address through hash chains: adding and removing take constant
// time however full the pool is, and allocate nothing. A full pool empties itself into a raw file.
//
// Its lock is a leaf; only the C library is called under it.
#pragma once
#include "Config.h"
#include "RawFile.h"
#include <mutex>

namespace aaallocationtrace {

class Pool {
public:
    // False without memory.
    bool configure(const Config& config, u32 capacity, PoolType type, u32 id, RawFolder& folder);

    void addElement(void* pointer, size_t size, std::span<void* const> frames);
    // Whether there was a record. In a heap profile it keeps its slot until the next dump.
    bool removeElement(void* pointer);
    void dump();
    // Those that could not be written since the last call.
    u32 getLostTraces() { return lostTraces_.exchange(0); }

private:
    using Index = u32; // of a slot, plus 1
    struct Slot {
        void* pointer; // none: free
        size_t size;
        Index next; // in its chain, or among the free ones
        u32 depth;
    };

    Index& chainOf(void* pointer) { return chains_[uintptr_t(pointer) / 16 % capacity_]; }
    void moveInto(RawFile& file);

    std::mutex mutex_;
    RawFolder* folder_ = nullptr;
    std::unique_ptr<Slot[]> slots_;
    std::unique_ptr<Index[]> chains_;
    std::unique_ptr<void*[]> frames_;
    std::unique_ptr<Times[]> times_; // none when times are not kept
    u32 capacity_ = 0, depth_ = 0, id_ = 0;
    u32 usedCount_ = 0, touchedCount_ = 0; // slots from touchedCount_ on are free without being listed
    Index firstFree_ = 0;
    std::atomic<u32> lostTraces_{0};
    PoolType type_ = PoolType::Glibc;
    bool keepsFreed_ = false;
};

} // namespace aaallocationtrace
