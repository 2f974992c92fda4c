/*
 * Delays the return of freed blocks and finds writes to them by comparing their bytes with a fill
 * pattern. put fills a block and stores it in the temporary ring; once the ring is full, the block
 * that it displaces is checked and handed to the Aftermath. A record's lineOrState says which ring
 * its block is in and whether damage was already reported. The rings hold plain block addresses,
 * so a block can outlive its record there.
 */
#include "Trace/Quarantine.h"

#include <cstring>

namespace aamemadapter {
namespace {

constexpr u8 pattern = 0xAA;
constexpr char setUpStep[] = "AaMemAdapter_TracePool_InitQuarantineBehavior";

void prepare(const Records& records, Record& record, EAaMemAdapterQuarantineState state)
{
    // Covers the whole user area, so the old content is lost. The state replaces the source line
    // of the allocation.
    memset(records.blockOf(record).user(), pattern, record.size);
    record.lineOrState = state;
}

bool isCorrupt(const Records& records, const Record& record)
{
    const u8* bytes = records.blockOf(record).user();
    // If the first byte is right and each byte equals the next one, the whole block is right,
    // without a second buffer to compare with. For AA AA 00 AA, the three-byte comparison fails at
    // the second byte. Size 0 is excluded first, because size - 1 would wrap.
    return record.size != 0 && (*bytes != pattern || memcmp(bytes, bytes + 1, record.size - 1) != 0);
}

u64 readLimit(const char* which, u32 key)
{
    const u64 limit = AaConfigRadGetValue(key);
    if (limit)
        print.inf("%s: %s limit for quarantine block size is %lu", setUpStep, which, limit);
    else
        print.inf("%s: %s limit for quarantine block size is disabled", setUpStep, which);
    return limit;
}

} // namespace

bool Quarantine::Ring::allocate(u32 length)
{
    blocks_.reset(new (std::nothrow) void*[length]);
    length_ = blocks_ ? length : 0;
    return bool(blocks_);
}

void*& Quarantine::Ring::advance()
{
    // A new entry is cleared because the array starts uninitialized and put takes the old value
    // for a block. A ring of length 3 gives entries 0, 1, 2 and then 0 again, which by then holds
    // the oldest block. The length must not be 0.
    if (fill_ < length_)
        return blocks_[fill_++] = nullptr;
    return blocks_[std::exchange(next_, (next_ + 1) % length_)];
}

Quarantine Quarantine::fromSettings()
{
    const auto setUp = [](Ring& ring, const char* name, u32 key) {
        const u32 length = AaConfigRadGetValue(key);
        if (length == 0)
            print.inf("%s: %s table behavior disabled", setUpStep, name);
        else if (ring.allocate(length))
            print.inf("%s: %s table allocated for %u elements", setUpStep, name, length);
        else
            print.err("%s: %s table allocation for %u elements failed!", setUpStep, name, length);
        return length == 0 || ring;
    };
    Quarantine quarantine;
    // setUp accepts length 0, so the second test is needed to end here when the quarantine is
    // switched off. If the permanent ring is wanted but can't be allocated, there is no quarantine
    // at all.
    if (!setUp(quarantine.temporary_, "Quarantine", quarantineLengthKey) || !quarantine.temporary_)
        return {};
    quarantine.minimumSize_ = readLimit("Minimal", aaRadKey("AaMemAdapterQuarantineListBlockSizeMin"));
    quarantine.maximumSize_ = readLimit("Maximal", aaRadKey("AaMemAdapterQuarantineListBlockSizeMax"));
    if (!setUp(quarantine.permanent_, "Permanent Quarantine",
               aaRadKey("AaMemAdapterPermanentQuarantineListLength")))
        return {};
    return quarantine;
}

bool Quarantine::takes(u64 size) const
{
    return temporary_ && size >= minimumSize_ && (maximumSize_ == 0 || size <= maximumSize_);
}

void Quarantine::put(Records& records, Record& record, Aftermath& aftermath)
{
    // A second free of a waiting block. The record already has the origin of this free, so that is
    // what the report shows. The block keeps its place in the ring.
    if (record.isQuarantined())
        return aftermath.report(record.isPermanent() ? "Freeing of block under permanent quarantine!"
                                                     : "Freeing of block under quarantine!",
                                false, records.blockOf(record), records.copy(record));
    prepare(records, record, EAaMemAdapterQuarantineState_Temporary);
    void* const oldest = std::exchange(temporary_.advance(), record.block);
    if (!oldest)
        return;
    // The record may be gone, because heapBlockAllocated reuses the oldest one when memory is
    // short. Such a block is returned unchecked. If the check moves the block to the permanent
    // ring, it must not be handed back.
    if (Record* leaving = records.of(oldest)) {
        check(records, *leaving, aftermath);
        if (leaving->isPermanent())
            return;
        records.release(*leaving);
    }
    aftermath.handBack({oldest, records.mode()});
}

void Quarantine::check(Records& records, Record& record, Aftermath& aftermath)
{
    const bool isTemporary = record.lineOrState == EAaMemAdapterQuarantineState_Temporary;
    // The two corrupted states are skipped as well, so the same damage isn't reported again at the
    // next check.
    if ((!isTemporary && record.lineOrState != EAaMemAdapterQuarantineState_Permanent) ||
        !isCorrupt(records, record))
        return;
    aftermath.report(isTemporary ? "Quarantine violation!" : "Permanent Quarantine violation!", true,
                     records.blockOf(record), records.copy(record));
    record.lineOrState = isTemporary ? EAaMemAdapterQuarantineState_TemporaryCorrupted
                                     : EAaMemAdapterQuarantineState_PermanentCorrupted;
    if (isTemporary && permanent_)
        putInPermanentQuarantine(records, record, aftermath);
}

void Quarantine::putInPermanentQuarantine(Records& records, Record& record, Aftermath& aftermath)
{
    // Without this, the temporary ring would later hand the block back. The empty entry stays in
    // place, and put accepts it as a free one.
    std::ranges::replace(temporary_.entries(), record.block, static_cast<void*>(nullptr));
    prepare(records, record, EAaMemAdapterQuarantineState_Permanent);
    // A block that drops out of the full permanent ring is checked once more, but not handed back.
    // It can't come back here, because check moves just temporary blocks.
    if (void* oldest = std::exchange(permanent_.advance(), record.block))
        if (Record* dropped = records.of(oldest))
            check(records, *dropped, aftermath);
}

void Quarantine::empty(Mode mode, i32 poolId, Aftermath& aftermath)
{
    for (Ring* ring : {&temporary_, &permanent_}) {
        for (void*& entry : ring->entries()) {
            // The pool is read from the block's header, which a heap block doesn't have. So in
            // other modes than AaMem, pass AAMEMADAPTER_ALL_POOLS.
            const Block block{entry, mode};
            if (!entry || (poolId != AAMEMADAPTER_ALL_POOLS && i32(block.header()->poolId) != poolId))
                continue;
            entry = nullptr;
            // Blocks in the permanent ring are just forgotten and stay allocated.
            if (ring == &temporary_)
                aftermath.handBack(block);
        }
    }
}

} // namespace aamemadapter
