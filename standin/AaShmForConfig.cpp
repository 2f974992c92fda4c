#include "AaGpuHelpers.h"
#include "AaMem.h"
#include "AaShm.h"
#include <cstdio>
#include <sys/mman.h>

#define WEAK __attribute__((weak))

WEAK char* GetShmObjName(const char* name)
{
    auto* full = static_cast<char*>(AaMemAlloc(0, 256));
    if (full)
        std::snprintf(full, 256, "/QOX-%s-%u-%s", name, AaGpuHelpersSharedObjectGetUid(),
                      AaGpuHelpersSharedObjectGetCeName());
    return full;
}
WEAK u32 UnmapShmObj(void* address, size_t size) { return munmap(address, size) == 0; }
WEAK void AaGpuHelpersHexdumpBuild(u8** cursor, u32* remaining, char* line, u32 size, u32, u32, u32)
{
    for (u32 at = 0; *remaining && at + 3 < size; ++*cursor, --*remaining, at += 2)
        std::snprintf(line + at, size - at, "%02X", **cursor);
}
