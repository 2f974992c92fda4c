// Reads prints without taking them out, and converts storages of earlier versions. The caller holds the lock
// or owns the memory.
#include "AaSeverity.h"
#include "AaWire.h"
#include "CBipBuffer.h"
#include "CSyslogStorage.h"
#include "SelfPrint.h"
#include <cstring>

// Gives access to stored prints in place, and makes storages of versions 3 and 4 readable. A
// storage is first tested for direct use; if that fails, its header can be rebuilt and its ring
// copied into a new storage. The copied prints keep their old layout, and the magic number records
// this, so that each print is converted when it is read.
const void* CSyslogStorage::lastLog(u32* size)
{
    return CBipoBuffer_GetLastProtected(ring, size);
}
const void* CSyslogStorage::previousLog(u32* size)
{
    return CBipoBuffer_GetPreviousProtected(ring, size);
}

// Two empty objects count as different, so a missing print never matches another missing one.
bool CSyslogStorage::objectsEqual(const void* a, u32 aSize, const void* b, u32 bSize)
{
    return aSize == bSize && aSize != 0 && memcmp(a, b, aSize) == 0;
}

namespace {

constexpr u32 magic3 = 0x0DDC0DE3, magic4 = 0x0DDC0DE4;

struct OldObject { // of versions 3 and 4; the text follows
    u16 printNumber;
    u8 month, day, hour, minute;
    u16 second;
    u32 microsecond;
    u32 domainId;
    char eeName[8];
    u32 threadId;
    u16 severity;
    u16 length;
    u32 featureId;
};
// Old prints are copied byte for byte into this struct, so padding would shift the fields.
static_assert(sizeof(OldObject) == 36);

} // namespace

bool CSyslogStorage::isSoftwareCompatible(u32 size)
{
    if (size <= headerSize)
        return false;
    // This kind of version 4 already has the current print layout, so a new magic number is all it
    // needs. The storage itself is changed here.
    if (magic == magic4 && objectSize == currentObjectSize)
        magic = currentMagic;
    if (magic != currentMagic || objectSize != currentObjectSize ||
        CBipoBuffer_Validate(ring, size - ringOffset) != 0)
        return false;
    CBipoBuffer_Recover(ring); // the node may have gone down in the middle of a print
    return true;
}

// Up to the memset, a failure leaves this storage untouched; a failure of the last check leaves it
// overwritten. The old memory must not overlap it, because the header is cleared before the old
// one is copied.
bool CSyslogStorage::convertFrom(const void* old, u32 oldSize, u32 size)
{
    auto bytes = static_cast<const u8*>(old);
    if (oldSize < 124 + sizeof ring || size < headerSize)
        return false;
    u32 oldMagic = aaLoad<u32>(bytes);
    u32 oldObjectSize = aaLoad<u32>(bytes + 4);
    if (!(oldObjectSize == 40 && (oldMagic == magic3 || oldMagic == magic4)) &&
        !(oldObjectSize == currentObjectSize && oldMagic == magic4))
        return false;

    // The marker's place differs between old headers, so it is searched byte by byte; the ring
    // starts right after its four bytes.
    u32 at = 56;
    while (at < 124 && aaLoad<u32>(bytes + at) != markerValue)
        ++at;
    if (at == 124)
        return false;
    const u8* oldRing = bytes + at + 4;
    u32 ringRoom = oldSize - (at + 4);
    CBipBuffer inner;
    memcpy(&inner, oldRing + offsetof(RingHead, bytes), sizeof inner);
    // Added in 64 bits, because a damaged dataSize such as 0xFFFFFFFF would wrap to a small sum
    // and pass the checks below.
    u64 ringSize = u64(inner.dataSize) + sizeof ring;
    if (ringSize > ringRoom || ringSize > size - ringOffset)
        return false;

    memset(static_cast<void*>(this), 0, headerSize);
    // If the prints have the old layout, the old magic stays, and convertObject() goes by it.
    magic = oldObjectSize == currentObjectSize ? currentMagic : oldMagic;
    objectSize = oldObjectSize;
    memcpy(reinterpret_cast<u8*>(this) + 8, bytes + 8, 32);
    // At least one byte of the cleared name stays zero and ends the string.
    memcpy(domainName, bytes + 40, strnlen(reinterpret_cast<const char*>(bytes) + 40, sizeof domainName - 1));
    loadLevel = loadTakesAll;
    ringMarker = markerValue;
    memcpy(ring, oldRing, size_t(ringSize));
    return CBipoBuffer_Validate(ring, u32(ringSize)) == 0;
}

// Returns the object itself if its layout is current, otherwise the converted copy in buffer, with
// its new length in size. On nullptr, size is unchanged.
const void* CSyslogStorage::convertObject(const void* object, u32* size, void* buffer, u32 bufferSize) const
{
    if (magic == currentMagic)
        return object;
    OldObject old;
    if ((magic != magic3 && magic != magic4) || *size < sizeof old)
        return nullptr;
    memcpy(&old, object, sizeof old);
    // The length comes from the stored print, so it must fit the bytes that are really there. The
    // check above keeps this subtraction from wrapping.
    if (old.length > *size - sizeof old)
        return nullptr;
    u32 needed = old.length + currentObjectSize;
    if (needed > bufferSize) {
        selfPrint(Err, "%s(): Can not convert: neededSize=%u > bufferSize=%u", "CSyslogStorage_ConvertObject",
                  needed, bufferSize);
        return nullptr;
    }
    SSyslogStorageObject_5 head{};
    // Old prints have nothing for the first field of the time, so it becomes 0.
    head.time = {0, old.month, old.day, old.hour, old.minute, old.second, old.microsecond};
    head.domainId = old.domainId;
    memcpy(head.eeName, old.eeName, sizeof head.eeName);
    head.threadId = old.threadId;
    head.severity = old.severity;
    head.length = old.length;
    head.featureId = old.featureId;
    head.printNumber = old.printNumber;
    auto to = static_cast<u8*>(buffer);
    memcpy(to, &head, sizeof head);
    memcpy(to + sizeof head, static_cast<const u8*>(object) + sizeof old, old.length);
    to[sizeof head + old.length] = '\0';
    *size = u32(sizeof head) + old.length + 1;
    return buffer;
}
