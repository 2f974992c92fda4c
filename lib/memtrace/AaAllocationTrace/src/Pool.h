// A fixed number of records, found by address through hash chains. Adding and removing take constant time,
// however full the pool is, and allocate nothing. A full pool moves its records to a raw file.
//
// With its lock held, only the C library is called.
#pragma once
#include "Config.h"
#include "RawFile.h"
#include <mutex>

namespace aaallocationtrace {

class Pool {
public:
    // Returns false if there is no memory.
    bool configure(const Config& config, u32 capacity, EPoolType type, u32 id, RawFolder& folder);

    void addElement(void* pointer, size_t size, std::span<void* const> frames);
    // Returns whether there was a record. In a heap profile, the record stays until the next dump.
    bool removeElement(void* pointer);
    void dump();
    // Returns the number of records that could not be written since the last call.
    u32 getLostTraces() { return lostTraces_.exchange(0); }

private:
    using Index = u32; // the index of a slot plus 1
    struct Slot {
        void* pointer; // NULL: the slot is free
        size_t size;
        Index next; // the next slot in its chain, or in the free list
        u32 depth;
    };

    Index& chainOf(void* pointer) { return chains_[uintptr_t(pointer) / 16 % capacity_]; }
    void moveInto(RawFile& file);

    std::mutex mutex_;
    RawFolder* folder_ = nullptr;
    std::unique_ptr<Slot[]> slots_;
    std::unique_ptr<Index[]> chains_;
    std::unique_ptr<void*[]> frames_;
    std::unique_ptr<SSingleTraceTimeInfo[]> times_; // NULL if times are not kept
    u32 capacity_ = 0, depth_ = 0, id_ = 0;
    u32 usedCount_ = 0, touchedCount_ = 0; // slots from touchedCount_ on are free but not in the free list
    Index firstFree_ = 0;
    std::atomic<u32> lostTraces_{0};
    EPoolType type_ = EPoolType_Glibc;
    bool keepsFreed_ = false;
};

} // namespace aaallocationtrace
