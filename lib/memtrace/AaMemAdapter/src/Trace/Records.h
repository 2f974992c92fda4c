// The trace records, in slots of memory that was set aside at the start, listed from the newest to the
// oldest. A block names its record in a field of its own. All of it is used under the trace lock.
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

// A block of pooled memory by its header, or one of the wrapper by its trace slot.
struct Block {
    void* start;
    Mode mode;

    bool isPooled() const { return mode == Mode::AaMem; }
    SAaMemBlockHeader* header() const { return static_cast<SAaMemBlockHeader*>(start); }
    u8* user() const
    {
        return static_cast<u8*>(start) + (isPooled() ? sizeof(SAaMemBlockHeader) : sizeof(u64));
    }
    // Atomic: a free looks at it before it takes the lock.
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
    i32 lineOrState; // an EAaMemAdapterQuarantineState once the block is freed
    i32 poolId;
    u32 time;
    u32 eu; // its place in the EU table
    // The frames follow.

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

// A record as it can be used without the lock.
struct RecordCopy {
    Record record;
    Origin origin;
};

class Records {
public:
    // The place of a walk that lets go of the lock in between; it moves on when its record is released.
    struct Cursor {
        Record* record = nullptr;
        Cursor* next = nullptr;
    };

    // Forgets all before. Without memory no record is to be had.
    void setUp(Mode mode, std::span<u8> memory, u32 depth);
    Mode mode() const { return mode_; }
    u32 depth() const { return depth_; }
    u32 recordSize() const;
    u32 recordCount() const; // in the memory that was set aside

    bool isFull() const { return !firstFree_ && unused_.size() < slotSize(); }
    size_t extend(); // the bytes added; 0 without memory
    u32 extensionCount() const { return u32(extensions_.size()); }

    Record& add(void* block, u64 size, const Origin& origin); // unless it is full
    void release(Record& record);
    void setOrigin(Record& record, const Origin& origin);

    // None for an untraced block, also when its field is damaged or was written by another process.
    Record* of(void* block) const;
    Block blockOf(const Record& record) const { return {record.block, mode_}; }
    RecordCopy copy(const Record& record) const;
    Record* newest() const { return newest_; }
    Record* oldest() const { return oldest_; }

    void attach(Cursor& cursor); // at the newest record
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
    std::span<u8> memory_, unused_; // slots are cut off as they are needed, so that idle pages stay untouched
    std::vector<std::unique_ptr<u8[]>> extensions_;
    std::map<uintptr_t, size_t, std::greater<>> areas_; // start and size
    Record *newest_ = nullptr, *oldest_ = nullptr, *firstFree_ = nullptr;
    Cursor* cursors_ = nullptr;
    std::vector<EuEntry> eus_;
};

} // namespace aamemadapter
