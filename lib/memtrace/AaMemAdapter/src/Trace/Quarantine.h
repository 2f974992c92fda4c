// Freed blocks wait in a ring, filled with a pattern that a later write disturbs. A damaged one moves on to
// the permanent ring, if there is one, and is never given back. Used under the trace lock.
#pragma once
#include "Trace/Aftermath.h"

namespace aamemadapter {

class Quarantine {
public:
    Quarantine() = default;           // takes no block
    static Quarantine fromSettings(); // prints them

    bool takes(u64 size) const;
    // The record has the origin of the free already.
    void put(Records& records, Record& record, Aftermath& aftermath);
    // Any record may be given.
    void check(Records& records, Record& record, Aftermath& aftermath);
    // Hands back the waiting blocks of a pool, or all; their records are the caller's to release.
    void empty(Mode mode, i32 poolId, Aftermath& aftermath);

private:
    class Ring {
    public:
        bool allocate(u32 length);
        explicit operator bool() const { return length_ != 0; }
        // The entry whose turn it is: empty, or the oldest.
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
