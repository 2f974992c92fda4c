// A ring of records over a CBipBuffer. It may lie in a mapped file and outlive every process. Therefore all
// its content is checked before use, and a writer may be killed at any point.
//
// Layout: the header (80 bytes, words in host order, with the byte ring's header at 52), then the data area.
// A record consists of the links to the next and previous record (offsets in the data area), its total size,
// the payload and a trailer word; it may start at any address. Released records stay readable until they are
// overwritten: after a restart, the protected functions also find records older than the oldest unread one.
#include "AaWire.h"
#include "CBipBuffer.h"

#include <cstddef>

namespace {
struct Ring {
    u32 records;
    u32 flag; // 0; other values mark another program's memory
    u32 mode;
    u32 threshold[3];
    u32 refused;
    u32 zero;
    u32 skipped;
    u32 newest;
    u32 cursor;
    u32 finished; // record that was committed on behalf of its writer, or noOffset
    u32 finishedResult;
    CBipBuffer bytes;

    u8* data() { return reinterpret_cast<u8*>(this + 1); }
    const u8* data() const { return reinterpret_cast<const u8*>(this + 1); }
    u32 size() const { return bytes.dataSize; }
};
static_assert(offsetof(Ring, newest) == 36 && offsetof(Ring, bytes) == 52 && sizeof(Ring) == 80);

constexpr u32 noOffset = 0xFFFFFFFF;
constexpr u32 reservedMark = 0xD1BADABA;
constexpr u32 trailerMark = 0xDEC0DE0F;
constexpr u32 nextAt = 0, previousAt = 4, totalAt = 8, payloadAt = 12, frameSize = 16;

Ring* ringOf(void* memory)
{
    return static_cast<Ring*>(memory);
}
u32 field(const Ring* r, u32 record, u32 offset)
{
    return aaLoad<u32>(r->data() + record + offset);
}
void setField(Ring* r, u32 record, u32 offset, u32 value)
{
    aaStore(r->data() + record + offset, value);
}
u32 total(const Ring* r, u32 record)
{
    return field(r, record, totalAt);
}

u32 validate(const Ring* r, u32 record)
{
    const u32 size = r->size();
    if (record >= size)
        return 1;
    if (size - record < frameSize || total(r, record) < 13 || total(r, record) > size - record)
        return 2;
    return field(r, record, total(r, record) - 4) == trailerMark ? 0 : 3;
}

u8* show(Ring* r, u32 record, u32* size)
{
    r->cursor = record;
    *size = total(r, record) - frameSize;
    return r->data() + record + payloadAt;
}

u8* nothing(u32* size)
{
    *size = 0;
    return nullptr;
}

u32 crossedUp(const Ring* r, u32 before, u32 after)
{
    auto crossed = [&](u32 i) { return before < r->threshold[i] && r->threshold[i] <= after; };
    return crossed(2) ? 4 : crossed(1) ? 1 : crossed(0) ? 2 : 0;
}

u32 crossedDown(const Ring* r, u32 before, u32 after)
{
    auto crossed = [&](u32 i) { return after <= r->threshold[i] && r->threshold[i] < before; };
    return crossed(0) ? 2 : crossed(1) ? 1 : crossed(2) ? 4 : 0;
}

// Whether the newest record is still intact: the new record at start does not overlap it.
bool newestStands(const Ring* r, u32 start, u32 size)
{
    if (r->records > 0)
        return true;
    return validate(r, r->newest) == 0 &&
           (r->newest + total(r, r->newest) <= start || start + size <= r->newest);
}

u32 commit(Ring* r, u32 record)
{
    const u32 size = total(r, record);
    const u32 before = CBipBuffer_HowMuchData(&r->bytes);
    if (newestStands(r, record, size))
        setField(r, r->newest, nextAt, record);
    setField(r, record, previousAt, r->newest);
    r->newest = record;
    CBipBuffer_Commit(&r->bytes, size);
    ++r->records;
    return crossedUp(r, before, CBipBuffer_HowMuchData(&r->bytes));
}

// Whether the open reservation holds a complete record frame.
bool reservationStands(const Ring* r)
{
    return validate(r, r->bytes.startReserved) == 0 && total(r, r->bytes.startReserved) == r->bytes.reserved;
}
} // namespace

i32 CBipoBuffer_Construct(void* ring, u32 size, u32 flag, u32 mode, u32 percent1, u32 percent2, u32 percent3)
{
    if (ring == nullptr || size <= sizeof(Ring) || flag >= 2 || mode >= 3 || percent1 > 100 ||
        percent2 > 100 || percent3 > 100)
        return -1;
    Ring* r = ringOf(ring);
    memset(ring, 0, sizeof(Ring));
    CBipBuffer_Construct(&r->bytes, size - u32(offsetof(Ring, bytes)));
    const u32 percents[3] = {percent1, percent2, percent3};
    for (u32 i = 0; i < 3; ++i)
        r->threshold[i] = percent2 == 0 ? size + 1 : u32(float(percents[i]) * float(size) / 100.0f);
    r->finished = noOffset;
    return 0;
}

void CBipoBuffer_Destroy(void* ring)
{
    memset(ring, 0, sizeof(Ring) + 4);
}

u8* CBipoBuffer_PutReserve(void* ring, u32 size)
{
    Ring* r = ringOf(ring);
    if (r->bytes.reserved != 0) {
        if (r->finished != noOffset)
            return nullptr;
        if (reservationStands(r)) {
            const u32 record = r->bytes.startReserved;
            r->finishedResult = commit(r, record);
            r->finished = record;
        } else {
            CBipBuffer_Commit(&r->bytes, 0);
        }
    }
    u8* record = size <= noOffset - frameSize ? CBipBuffer_Reserve(&r->bytes, size + frameSize) : nullptr;
    if (record == nullptr) {
        ++r->refused;
        return nullptr;
    }
    aaStore(record + totalAt, size + frameSize);
    aaStore(record + nextAt, reservedMark);
    aaStore(record + previousAt, reservedMark);
    aaStore(record + size + payloadAt, trailerMark);
    return record + payloadAt;
}

u32 CBipoBuffer_PutCommit(void* ring, void* payload)
{
    Ring* r = ringOf(ring);
    if (payload == nullptr) {
        CBipBuffer_Commit(&r->bytes, 0);
        return 0;
    }
    const u32 record = u32(static_cast<u8*>(payload) - r->data() - payloadAt);
    if (validate(r, record) != 0)
        return 3;
    if (record == r->finished) {
        r->finished = noOffset;
        return r->finishedResult;
    }
    return r->bytes.reserved != 0 && record == r->bytes.startReserved && reservationStands(r)
               ? commit(r, record)
               : 3;
}

u8* CBipoBuffer_GetReserve(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    if (r->records == 0 || r->finished != noOffset)
        return nothing(size);
    *size = total(r, r->bytes.startA) - frameSize;
    return r->data() + r->bytes.startA + payloadAt;
}

u32 CBipoBuffer_GetCommit(void* ring, void* payload)
{
    Ring* r = ringOf(ring);
    if (payload == nullptr || r->records == 0)
        return 0;
    const u32 before = CBipBuffer_HowMuchData(&r->bytes);
    CBipBuffer_Decommit(&r->bytes, total(r, r->bytes.startA));
    --r->records;
    return crossedDown(r, before, CBipBuffer_HowMuchData(&r->bytes));
}

// Counts the intact records from start up to the first damaged one. Returns their size in bytes.
static u32 countRecords(const Ring* r, u32 start, u32 size, u32* records)
{
    u32 done = 0;
    while (done < size && validate(r, start + done) == 0 && total(r, start + done) <= size - done) {
        done += total(r, start + done);
        ++*records;
    }
    return done;
}

void CBipoBuffer_Recover(void* ring)
{
    Ring* r = ringOf(ring);
    CBipBuffer& b = r->bytes;
    CBipBuffer_Commit(&b, 0);
    r->finished = noOffset;
    r->records = 0;
    if (u64(b.startB) + b.sizeB > b.startA)
        b.startB = b.sizeB = 0; // region B was just becoming region A
    b.sizeA = countRecords(r, b.startA, b.sizeA, &r->records);
    b.sizeB = countRecords(r, b.startB, b.sizeB, &r->records);
    if (b.sizeA == 0)
        CBipBuffer_Decommit(&b, 0);
    if (r->records == 0)
        return;
    // A writer may have died after it linked a record and before it committed it: link the existing records
    // again.
    u32 previous = noOffset;
    for (u32 i = 0, record = b.startA; i < r->records; ++i) {
        if (previous != noOffset) {
            setField(r, previous, nextAt, record);
            setField(r, record, previousAt, previous);
        }
        previous = record;
        record += total(r, record);
        if (record == b.startA + b.sizeA)
            record = b.startB;
    }
    r->newest = previous;
}

i32 CBipoBuffer_Validate(void* ring, u32 size)
{
    Ring* r = ringOf(ring);
    CBipBuffer& b = r->bytes;
    if (r->flag >= 2 || r->mode >= 3)
        return -1;
    if (size < sizeof(Ring) || b.dataSize != size - sizeof(Ring))
        return -2;
    const u64 end = b.dataSize;
    if (u64(b.sizeA) + b.sizeB > end || u64(b.startA) + b.sizeA > end || r->newest >= end ||
        r->cursor >= end || (b.sizeB != 0 && u64(b.startB) + b.sizeB > b.startA))
        return -1;
    if (u64(b.startReserved) + b.reserved > end)
        CBipBuffer_Commit(&b, 0);
    return 0;
}

u32 CBipoBuffer_ValidateObject(const void* ring, u32 offset)
{
    return validate(static_cast<const Ring*>(ring), offset);
}

u8* CBipoBuffer_GetFirst(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    return r->records != 0 ? show(r, r->bytes.startA, size) : nothing(size);
}

u8* CBipoBuffer_GetLast(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    return r->records != 0 ? show(r, r->newest, size) : nothing(size);
}

u8* CBipoBuffer_GetNext(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    return r->records != 0 && r->cursor != r->newest ? show(r, field(r, r->cursor, nextAt), size)
                                                     : nothing(size);
}

u8* CBipoBuffer_GetPrevious(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    return r->records != 0 && r->cursor != r->bytes.startA ? show(r, field(r, r->cursor, previousAt), size)
                                                           : nothing(size);
}

u8* CBipoBuffer_GetLastProtected(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    return validate(r, r->newest) == 0 ? show(r, r->newest, size) : nothing(size);
}

u8* CBipoBuffer_GetNextProtected(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    const u32 from = r->cursor;
    if (validate(r, from) != 0 || from == r->newest)
        return nothing(size);
    const u32 next = field(r, from, nextAt);
    return next != from && validate(r, next) == 0 && field(r, next, previousAt) == from ? show(r, next, size)
                                                                                        : nothing(size);
}

// Whether the record lies, in the order of writing, between the end of the newest record and the cursor.
static bool isOlder(const Ring* r, u32 record)
{
    const bool behindNewest = record >= r->newest + total(r, r->newest);
    const bool beforeCursor = record + total(r, record) <= r->cursor;
    return r->cursor > r->newest ? behindNewest && beforeCursor : behindNewest || beforeCursor;
}

static bool isCandidate(const Ring* r, u32 record)
{
    return validate(r, record) == 0 && isOlder(r, record) && validate(r, field(r, record, previousAt)) == 0;
}

// Searches backwards, from offset from to offset to, for an intact older record. Records begin after a
// trailer or at the start of the data area.
static u32 findOlder(const Ring* r, u32 from, u32 to)
{
    for (u32 at = from;; --at) {
        const bool begins = at >= 4 ? aaLoad<u32>(r->data() + at - 4) == trailerMark : at == 0;
        if (begins && isCandidate(r, at))
            return at;
        if (at <= to)
            return noOffset;
    }
}

u8* CBipoBuffer_GetPreviousProtected(void* ring, u32* size)
{
    Ring* r = ringOf(ring);
    const u32 cursor = r->cursor;
    if (validate(r, cursor) != 0 || validate(r, r->newest) != 0)
        return nothing(size);
    const u32 linked = field(r, cursor, previousAt);
    if (linked != cursor && validate(r, linked) == 0 && isOlder(r, linked) &&
        field(r, linked, nextAt) == cursor)
        return show(r, linked, size);

    const u32 newestEnd = r->newest + total(r, r->newest);
    u32 found = findOlder(r, cursor, cursor > r->newest ? newestEnd : 0);
    if (found == noOffset && cursor <= r->newest)
        found = findOlder(r, r->size(), newestEnd);
    if (found == noOffset)
        return nothing(size);
    const u32 end = found + total(r, found);
    r->skipped += cursor >= end ? cursor - end : r->size() - end + cursor;
    setField(r, cursor, previousAt, found);
    setField(r, found, nextAt, cursor);
    return show(r, found, size);
}
