// Until the helpers come: what the message service needs of them.
#include "AaGpuHelpers.h"
#include "AaGpuIdFifo.h"
#include "AaShm.h"
#include <cstdlib>
#include <sys/mman.h>

#define WEAK __attribute__((weak))

WEAK u32 UnmapShmObj(void* address, size_t size) {
    return munmap(address, size) == 0;
}
WEAK void AaGpuHelpersRandomStringBuild(char* buffer, u32 length) {
    for (u32 i = 0; i < length; ++i)
        buffer[i] = i + 1 < length ? char('a' + random() % 26) : '\0';
}
WEAK u32 AaGpuSharedMemPool_Init(AaGpuSharedMemPool* area, u32 areaSize, u32 elementSize) {
    area->capacity = (areaSize - sizeof *area) / (elementSize + 4);
    area->numFree = area->capacity;
    area->elementSize = elementSize;
    return 0;
}
static u32* element(AaGpuSharedMemPool* area, u32 index) {
    return reinterpret_cast<u32*>(reinterpret_cast<char*>(area + 1) + index * (area->elementSize + 4));
}
WEAK void* AaGpuSharedMemPool_Alloc(AaGpuSharedMemPool* area) {
    for (u32 i = 0; i < area->capacity; ++i)
        if (u32* inUse = element(area, i); !*inUse) {
            *inUse = 1;
            --area->numFree;
            return inUse + 1;
        }
    return nullptr;
}
WEAK void AaGpuSharedMemPool_Free(AaGpuSharedMemPool* area, void* payload) {
    static_cast<u32*>(payload)[-1] = 0;
    ++area->numFree;
}
