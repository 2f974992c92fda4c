// Blocks of the process heap until pooled memory is there.
#include "AaMem.h"
#include <cstdlib>

#define WEAK __attribute__((weak))

WEAK void* AaMemAlloc(u32, u32 size) {
    auto* block =
        size ? static_cast<SAaMemBlockHeader*>(std::calloc(1, sizeof(SAaMemBlockHeader) + size)) : nullptr;
    if (!block)
        return nullptr;
    block->size = size;
    block->refCount = 1;
    return block + 1;
}
WEAK void* AaMemAllocSafe(u32 pool, u32 size) {
    return AaMemAlloc(pool, size);
}
WEAK void* AaMemMalloc(u32 size) {
    return AaMemAlloc(0, size);
}
WEAK void* AaMemRef(void* payload) {
    __atomic_add_fetch(&(static_cast<SAaMemBlockHeader*>(payload) - 1)->refCount, 1, __ATOMIC_RELAXED);
    return payload;
}
extern "C" WEAK void AaMemUnRef(void** pointer) {
    auto* block = *pointer ? static_cast<SAaMemBlockHeader*>(*pointer) - 1 : nullptr;
    if (block && __atomic_sub_fetch(&block->refCount, 1, __ATOMIC_ACQ_REL) == 0)
        std::free(block);
    *pointer = nullptr;
}
WEAK u32 AaMemCeInit(void) {
    return 0;
}
WEAK u32 AaMemEeInit(void) {
    return 0;
}
