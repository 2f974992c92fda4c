/*
 * Keeps records in a fixed array of slots that are linked by 1-based indexes, so that 0 can end a
 * hash chain or the free list. A new record takes a slot from the free list or else the next
 * untouched one. A removed record leaves its chain and, outside a heap profile, gives its slot
 * back. When the pool is full or dumped, its records go to a raw file under the lock; xz runs
 * after the unlocking.
 */
#include "Pool.h"

namespace aaallocationtrace {

bool Pool::configure(const Config& config, u32 capacity, EPoolType type, u32 id, RawFolder& folder)
{
    folder_ = &folder;
    capacity_ = capacity;
    depth_ = type == EPoolType_UnmatchedFree ? 0 : config.callStackDepth;
    id_ = id;
    type_ = type;
    keepsFreed_ = config.mode == modeHeapProfile;
    slots_.reset(new (std::nothrow) Slot[capacity]);
    chains_.reset(new (std::nothrow) Index[capacity]{});
    // With a depth of 0 this array has no elements, but its pointer is still not NULL, so the
    // check below holds.
    frames_.reset(new (std::nothrow) void*[size_t(capacity) * depth_]);
    if (config.allocationTimestampEnabled)
        times_.reset(new (std::nothrow) SSingleTraceTimeInfo[capacity]);
    return slots_ && chains_ && frames_ && (times_ || !config.allocationTimestampEnabled);
}

void Pool::addElement(void* pointer, size_t size, std::span<void* const> frames)
{
    std::optional<RawFile> overflow;
    std::unique_lock lock(mutex_);
    if (usedCount_ == capacity_)
        moveInto(overflow.emplace(*folder_, type_, id_));
    // The first record gets index 1 and slots_[0]. Once it is removed, firstFree_ is 1 and the
    // next record takes that slot again.
    const Index index = firstFree_ ? std::exchange(firstFree_, slots_[firstFree_ - 1].next) : ++touchedCount_;
    const u32 depth = std::min(u32(frames.size()), depth_);
    // The record becomes the head of its chain, so of two records with the same address the newer
    // one is found first.
    slots_[index - 1] = {pointer, size, std::exchange(chainOf(pointer), index), depth};
    std::copy_n(frames.begin(), depth, frames_.get() + size_t(index - 1) * depth_);
    if (times_)
        times_[index - 1] = {time(nullptr), 0};
    ++usedCount_;
    lock.unlock();
    if (overflow)
        overflow->compress(); // without the lock, so that other threads don't wait
}

bool Pool::removeElement(void* pointer)
{
    const std::lock_guard lock(mutex_);
    Index* link = &chainOf(pointer);
    while (*link && slots_[*link - 1].pointer != pointer)
        link = &slots_[*link - 1].next;
    if (!*link)
        return false;
    const Index index = std::exchange(*link, slots_[*link - 1].next);
    if (!keepsFreed_) {
        // This also clears the pointer, by which moveInto() recognizes a free slot.
        slots_[index - 1] = {.next = std::exchange(firstFree_, index)};
        --usedCount_;
    } else if (times_) {
        // usedCount_ still includes the record, because its slot is not reused before the next
        // dump.
        times_[index - 1].deallocationTime = time(nullptr);
    }
    return true;
}

void Pool::dump()
{
    std::unique_lock lock(mutex_);
    if (usedCount_ == 0)
        return;
    RawFile file(*folder_, type_, id_);
    moveInto(file);
    lock.unlock();
    file.compress();
}

void Pool::moveInto(RawFile& file)
{
    for (size_t i = 0; i < touchedCount_; ++i)
        if (const Slot& slot = slots_[i]; slot.pointer)
            file.add(times_ ? times_[i] : SSingleTraceTimeInfo{}, slot.pointer, slot.size,
                     {frames_.get() + i * depth_, slot.depth});
    if (!file.finish())
        lostTraces_ += usedCount_;
    std::fill_n(chains_.get(), capacity_, 0);
    usedCount_ = touchedCount_ = firstFree_ = 0;
}

} // namespace aaallocationtrace
