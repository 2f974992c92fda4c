// Keeps freed blocks in a ring, filled with a pattern that shows later writes. A damaged block moves to the
// permanent ring, if there is one, and is never returned. Call everything with the trace lock held.
#pragma once
#include "Trace/Aftermath.h"

namespace aamemadapter {

class Quarantine {
public:
    Quarantine() = default;           // a quarantine that takes no blocks
    static Quarantine fromSettings(); // also prints the settings

    bool takes(u64 size) const;
    // The record must already contain the origin of the free.
    void put(Records& records, Record& record, Aftermath& aftermath);
    // Ignores records that are not in quarantine.
    void check(Records& records, Record& record, Aftermath& aftermath);
    // Returns the waiting blocks of a pool, or all, to their allocator. The caller releases their records.
    void empty(Mode mode, i32 poolId, Aftermath& aftermath);

private:
    class Ring {
    public:
        bool allocate(u32 length);
        explicit operator bool() const { return length_ != 0; }
        // Returns the next entry to use: an empty one, or the oldest.
        void*& advance();
        std::span<void*> entries() { return {blocks_.get(), fill_}; }

    private:
        std::unique_ptr<void*[]> blocks_;
        u32 length_ = 0, fill_ = 0, next_ = 0;
    };

    void putInPermanentQuarantine(Records& records, Record& record, Aftermath& aftermath);

    Ring temporary_, permanent_;
    u64 minimumSize_ = 0, maximumSize_ = 0; // 0: no limit
};

} // namespace aamemadapter
