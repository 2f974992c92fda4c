#include "MessageRing.h"
#include "AaSysComMsg.h"

namespace aaTrace {

namespace {
// Returns the size of the entry at the start of the bytes, or 0 when it is incomplete.
u32 entrySize(const u8* bytes, u32 size)
{
    constexpr u32 head = sizeof(SAaTraceRecordHeader);
    if (size < head + aaSysComHeaderSize)
        return 0;
    const u32 length = aaLoadBig<u32>(bytes + offsetof(SAaTraceRecordHeader, length));
    return length == aaMsg::length(bytes + head) && head + length <= size ? head + length : 0;
}
} // namespace

bool MessageRing::add(const void* message, const SAaTraceTimestamp& time, u32 frame)
{
    const u32 length = aaMsg::length(message), size = sizeof(SAaTraceRecordHeader) + length;
    if (size > bytes_->dataSize)
        return false;
    u8* place;
    while (!(place = CBipBuffer_Reserve(bytes_, size))) {
        const std::span<u8> entry = oldest();
        if (entry.empty())
            return false;
        drop(entry);
    }
    SAaTraceRecordHeader header{.time = time};
    aaStoreBig(header.frame, frame);
    aaStoreBig(header.length, length);
    aaStore(place, header);
    std::memcpy(place + sizeof header, message, length);
    CBipBuffer_Commit(bytes_, size);
    return true;
}

std::span<u8> MessageRing::oldest() const
{
    u32 size;
    u8* const bytes = CBipBuffer_Get(bytes_, &size);
    return {bytes, entrySize(bytes, size)};
}

bool MessageRing::holdsWholeEntries(u32 start, u32 size) const
{
    if (u64(start) + size > bytes_->dataSize)
        return false;
    const u8* next = reinterpret_cast<const u8*>(bytes_ + 1) + start;
    for (u32 entry; (entry = entrySize(next, size)); size -= entry)
        next += entry;
    return size == 0;
}

void MessageRing::repair()
{
    CBipBuffer_Commit(bytes_, 0);
    const CBipBuffer& b = *bytes_;
    if ((b.sizeB && (!b.sizeA || u64(b.startB) + b.sizeB > b.startA)) ||
        !holdsWholeEntries(b.startA, b.sizeA) || !holdsWholeEntries(b.startB, b.sizeB))
        *bytes_ = {.dataSize = b.dataSize};
}

} // namespace aaTrace
