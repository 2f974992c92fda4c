// The trace records, in memory that was allocated at the start, linked from the newest to the oldest. Each
// block has a field that refers to its record. Call everything with the trace lock held.
#pragma once
#include "AaMem.h"
#include "Settings.h"
#include "Trace/Origin.h"
#include <map>
#include <memory>
#include <vector>

namespace aamemadapter {

enum EAaMemAdapterQuarantineState : i32 {
    EAaMemAdapterQuarantineState_Temporary = -9996,
    EAaMemAdapterQuarantineState_TemporaryCorrupted = -9997,
    EAaMemAdapterQuarantineState_Permanent = -9998,
    EAaMemAdapterQuarantineState_PermanentCorrupted = -9999
};

// A block: start is the header of a pooled block, or the trace slot of a wrapper's block.
struct Block {
    void* start;
    Mode mode;

    bool isPooled() const { return mode == Mode::AaMem; }
    SAaMemBlockHeader* header() const { return static_cast<SAaMemBlockHeader*>(start); }
    u8* user() const
    {
        return static_cast<u8*>(start) + (isPooled() ? sizeof(SAaMemBlockHeader) : sizeof(u64));
    }
    // Atomic, because a free reads it before it takes the lock.
    std::atomic_ref<u64> traceField() const
    {
        return std::atomic_ref(isPooled() ? header()->reserved : *static_cast<u64*>(start));
    }
};

struct Record {
    void* block;
    Record *newer, *older;
    u64 size;
    const char* file;
    i32 lineOrState; // an EAaMemAdapterQuarantineState after the free
    i32 poolId;
    u32 time;
    u32 eu; // index in the EU table
    // The frames follow in memory.

    bool isPermanent() const
    {
        return lineOrState == EAaMemAdapterQuarantineState_Permanent ||
               lineOrState == EAaMemAdapterQuarantineState_PermanentCorrupted;
    }
    bool isQuarantined() const
    {
        return lineOrState <= EAaMemAdapterQuarantineState_Temporary &&
               lineOrState >= EAaMemAdapterQuarantineState_PermanentCorrupted;
    }
};

// A copy of a record that can be used without the lock.
struct RecordCopy {
    Record record;
    Origin origin;
};

class Records {
public:
    // The position of a walk that releases the lock in between. If its record is released, it moves on.
    struct Cursor {
        Record* record = nullptr;
        Cursor* next = nullptr;
    };

    // Deletes all records. Without memory, there can be none.
    void setUp(Mode mode, std::span<u8> memory, u32 depth);
    Mode mode() const { return mode_; }
    u32 depth() const { return depth_; }
    u32 recordSize() const;
    u32 recordCount() const; // in the memory allocated at the start

    bool isFull() const { return !firstFree_ && unused_.size() < slotSize(); }
    size_t extend(); // returns the added bytes; 0: no memory
    u32 extensionCount() const { return u32(extensions_.size()); }

    Record& add(void* block, u64 size, const Origin& origin); // call it only if isFull() is false
    void release(Record& record);
    void setOrigin(Record& record, const Origin& origin);

    // Returns NULL for an untraced block, also if its field is damaged or was written by another process.
    Record* of(void* block) const;
    Block blockOf(const Record& record) const { return {record.block, mode_}; }
    RecordCopy copy(const Record& record) const;
    Record* newest() const { return newest_; }
    Record* oldest() const { return oldest_; }

    void attach(Cursor& cursor); // starts at the newest record
    void detach(Cursor& cursor);

private:
    struct EuEntry {
        EuInfo info;
        u64 references;
    };
    static constexpr u32 unknownEu = ~0u;

    size_t slotSize() const;
    u32 keptFrames() const { return std::min(depth_, mostFrames); }
    u32 addEu(const EuInfo& eu);
    void removeEu(u32 place);

    Mode mode_ = Mode::Off;
    u32 depth_ = 0;
    std::span<u8> memory_, unused_; // slots are taken when needed, so that unused pages stay untouched
    std::vector<std::unique_ptr<u8[]>> extensions_;
    std::map<uintptr_t, size_t, std::greater<>> areas_; // start and size
    Record *newest_ = nullptr, *oldest_ = nullptr, *firstFree_ = nullptr;
    Cursor* cursors_ = nullptr;
    std::vector<EuEntry> eus_;
};

} // namespace aamemadapter
