// Lets minizip use a region of the caller's memory as a file.
#include "AaZip.h"
#include <algorithm>
#include <cinttypes>
#include <cstdio>
#include <cstring>
#include <minizip/zip.h>
#include <new>

namespace {

// Backs minizip's file callbacks with a fixed region of memory. openRegion reads the address and
// size out of the file name and allocates a MemoryFile, which the other callbacks receive as
// stream until closeRegion deletes it; the region itself stays the caller's. Reading, writing and
// seeking keep offset at or below size, which fitting relies on for its subtraction.
struct MemoryFile {
    char* base;
    u64 size;
    u64 limit; // the end of the written data
    u64 offset = 0;

    static MemoryFile& of(void* stream) { return *static_cast<MemoryFile*>(stream); }
    u64 fitting(u64 count) const { return std::min(count, size - offset); }
};

void* openRegion(void*, const char* name, int mode)
{
    void* base = nullptr;
    u64 size = 0;
    // Both parts are required: "0x1000" yields one conversion instead of two and is refused.
    if (!name || sscanf(name, "%p+%" SCNu64, &base, &size) != 2 || !base)
        return nullptr;
    return new (std::nothrow)
        MemoryFile{static_cast<char*>(base), size, mode & ZLIB_FILEFUNC_MODE_CREATE ? 0 : size};
}

uLong readRegion(void*, void* stream, void* buffer, uLong wanted)
{
    MemoryFile& file = MemoryFile::of(stream);
    const u64 count = file.fitting(wanted);
    std::memcpy(buffer, file.base + file.offset, count);
    file.offset += count;
    return count;
}

uLong writeRegion(void*, void* stream, const void* buffer, uLong wanted)
{
    MemoryFile& file = MemoryFile::of(stream);
    // A write past the end is cut short: with size 50 and offset 48, 7 bytes become 2, and the
    // lower count tells minizip of the failure.
    const u64 count = file.fitting(wanted);
    std::memcpy(file.base + file.offset, buffer, count);
    file.offset += count;
    file.limit = std::max(file.limit, file.offset);
    return count;
}

long seekRegion(void*, void* stream, uLong offset, int origin)
{
    MemoryFile& file = MemoryFile::of(stream);
    u64 position = offset;
    if (origin == ZLIB_FILEFUNC_SEEK_CUR)
        position += file.offset;
    else if (origin == ZLIB_FILEFUNC_SEEK_END)
        position += file.limit;
    else if (origin != ZLIB_FILEFUNC_SEEK_SET)
        return -1;
    if (position > file.size)
        return 1;
    // Clears the gap, which would otherwise keep old memory contents: from limit 10 to position
    // 14, bytes 10 to 13 become 0.
    if (position > file.limit)
        std::memset(file.base + file.limit, 0, position - file.limit);
    file.offset = position;
    return 0;
}

int closeRegion(void*, void* stream)
{
    delete &MemoryFile::of(stream);
    return 0;
}

} // namespace

void AaZipFillMemoryFunction(zlib_filefunc_def* callbacks)
{
    if (callbacks)
        *callbacks = {.zopen_file = openRegion,
                      .zread_file = readRegion,
                      .zwrite_file = writeRegion,
                      .ztell_file = [](void*, void* stream) { return long(MemoryFile::of(stream).offset); },
                      .zseek_file = seekRegion,
                      .zclose_file = closeRegion,
                      .zerror_file = [](void*, void*) { return 0; }};
}
