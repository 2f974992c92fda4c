/*
 * Manages fixed-size slots for trace records and finds the record of a block. add takes a released
 * slot if there is one, otherwise the next piece of unused memory, then links the record as the
 * newest and stores its address in the block. release undoes this and puts the slot into a free
 * list. EUs are kept once in a table with reference counts, to which the records refer by index.
 */
#include "Trace/Records.h"

#include <cstring>

namespace aamemadapter {
namespace {
// These sizes determine how many records fit a trace pool of the configured size: each pool is charged with a
// head, and each record with its links.
constexpr size_t poolHead = 56, slotLinks = 16;
constexpr u32 pooledRecordWords = 5, heapRecordWords = 7;
// The frames start right behind the Record and fill the rest of the slot. A larger Record would
// push the last ones into the next slot.
static_assert(sizeof(Record) <= slotLinks + pooledRecordWords * sizeof(u64));

constexpr size_t fibNumbers[] = {17711, 10946, 6765, 4181, 2584, 1597, 987, 610, 377, 233, 144, 89};
constexpr size_t allocatorOverhead = 80;
} // namespace

void Records::setUp(Mode mode, std::span<u8> memory, u32 depth)
{
    mode_ = mode;
    depth_ = depth;
    memory_ = memory;
    unused_ = memory.first(recordCount() * slotSize());
    extensions_.clear();
    areas_ = {{uintptr_t(unused_.data()), unused_.size()}};
    newest_ = oldest_ = firstFree_ = nullptr;
    eus_.clear();
}

u32 Records::recordSize() const
{
    return (depth_ + (mode_ == Mode::AaMem ? pooledRecordWords : heapRecordWords)) * sizeof(u64);
}

size_t Records::slotSize() const
{
    return slotLinks + recordSize();
}

u32 Records::recordCount() const
{
    // With 1200320 bytes, depth 6 and mode AaMem, a slot has 16 + 11 * 8 = 104 bytes, so (1200320
    // - 56) / 104 = 11541 records fit.
    return memory_.size() > poolHead ? u32((memory_.size() - poolHead) / slotSize()) : 0;
}

size_t Records::extend()
{
    if (memory_.empty())
        return 0;
    for (const size_t number : fibNumbers) {
        const size_t size = 16 * number - allocatorOverhead;
        try {
            u8* const area = extensions_.emplace_back(std::make_unique_for_overwrite<u8[]>(size)).get();
            // Just whole slots count: of 1344 bytes with 104-byte slots, 1248 are entered. Call
            // extend when isFull() is true, because unused_ is replaced and slots left in it would
            // be lost.
            areas_[uintptr_t(area)] = size - size % slotSize();
            unused_ = {area, size};
            return size;
        } catch (const std::bad_alloc&) { // try a smaller one
        }
    }
    return 0;
}

Record& Records::add(void* block, u64 size, const Origin& origin)
{
    void* slot = firstFree_;
    if (slot) {
        firstFree_ = firstFree_->older;
    } else {
        slot = unused_.data();
        unused_ = unused_.subspan(slotSize());
    }
    // unknownEu makes setOrigin skip the removal of an earlier EU, which a new record doesn't
    // have.
    auto* record = new (slot)
        Record{.block = block, .older = newest_, .size = size, .time = origin.time, .eu = unknownEu};
    (newest_ ? newest_->newer : oldest_) = record;
    newest_ = record;
    setOrigin(*record, origin);
    blockOf(*record).traceField() = uintptr_t(record);
    return *record;
}

void Records::setOrigin(Record& record, const Origin& origin)
{
    removeEu(std::exchange(record.eu, addEu(origin.eu)));
    memcpy(static_cast<void*>(&record + 1), origin.frames.data(), keptFrames() * sizeof(u64));
}

void Records::release(Record& record)
{
    // A walk that stands on this record continues with the next older one, as it would have done
    // anyway.
    for (Cursor* cursor = cursors_; cursor; cursor = cursor->next)
        if (cursor->record == &record)
            cursor->record = record.older;
    (record.newer ? record.newer->older : newest_) = record.older;
    (record.older ? record.older->newer : oldest_) = record.newer;
    removeEu(record.eu);
    blockOf(record).traceField() = 0; // from now on, the owner frees the block without the lock
    // Clearing block makes of() reject an old reference to this slot. In the free list, older is
    // the link.
    record = {.older = std::exchange(firstFree_, &record)};
}

Record* Records::of(void* block) const
{
    // The field may contain any value, so it is followed only after it proves to be the start of a
    // slot in use. The map is sorted downwards, so lower_bound finds the last area that starts at
    // or before the address. With 104-byte slots, offset 208 passes and 210 doesn't. Finally the
    // record must name the same block.
    const uintptr_t address = Block{block, mode_}.traceField();
    const auto area = areas_.lower_bound(address);
    if (area == areas_.end())
        return nullptr;
    const size_t offset = address - area->first;
    // For an address below unused_ the difference wraps to a huge number, so one comparison covers
    // both ends.
    const bool isUnused = address - uintptr_t(unused_.data()) < unused_.size();
    if (offset >= area->second || offset % slotSize() != 0 || isUnused)
        return nullptr;
    auto* record = reinterpret_cast<Record*>(address);
    return record->block == block ? record : nullptr;
}

RecordCopy Records::copy(const Record& record) const
{
    RecordCopy copy{record, {record.eu != unknownEu ? eus_[record.eu].info : EuInfo{}, record.time}};
    memcpy(copy.origin.frames.data(), &record + 1, keptFrames() * sizeof(u64));
    return copy;
}

void Records::attach(Cursor& cursor)
{
    cursor = {newest_, std::exchange(cursors_, &cursor)};
}

void Records::detach(Cursor& cursor)
{
    Cursor** link = &cursors_;
    // The cursor must be attached, because this loop has no other end.
    while (*link != &cursor)
        link = &(*link)->next;
    *link = cursor.next;
}

u32 Records::addEu(const EuInfo& eu)
{
    // Prefers the entry of the same EU, then one without references, then a new one. Entries are
    // not erased while records exist, so stored indexes stay valid. Without memory the record is
    // kept, but its EU is unknown.
    auto entry = std::ranges::find(eus_, eu, &EuEntry::info);
    if (entry == eus_.end())
        entry = std::ranges::find(eus_, 0u, &EuEntry::references);
    try {
        if (entry == eus_.end())
            entry = eus_.insert(entry, EuEntry{});
    } catch (const std::bad_alloc&) {
        return unknownEu;
    }
    *entry = {eu, entry->references + 1};
    return u32(entry - eus_.begin());
}

void Records::removeEu(u32 place)
{
    if (place != unknownEu)
        --eus_[place].references;
}

} // namespace aamemadapter
