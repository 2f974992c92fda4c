// A preloaded heap wrapper for the tests of the memory adapter's malloc modes. The addresses of its blocks
// are a multiple of 16 plus 8, which distinguishes them from the C library's. Blocks whose size is a multiple
// of 16 may need that alignment, so the C library allocates them.
#include "AaMemAdapter.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <malloc.h>

AA_API void* __libc_malloc(size_t) noexcept;
AA_API void* __libc_calloc(size_t, size_t) noexcept;
AA_API void* __libc_realloc(void*, size_t) noexcept;
AA_API void __libc_free(void*) noexcept;

static constexpr size_t slotSize = 8, alignment = 16;

static void* blockOf(void* pointer)
{
    return uintptr_t(pointer) % alignment == slotSize ? static_cast<char*>(pointer) - slotSize : nullptr;
}

AA_API void* malloc(size_t size) noexcept
{
    if (size % alignment == 0 || size > SIZE_MAX - slotSize)
        return __libc_malloc(size);
    auto* block = static_cast<void**>(__libc_malloc(size + slotSize));
    if (!block)
        return nullptr;
    AaMemAdapter_AllocTracing_HandleMalloc(block, size);
    return block + 1;
}

AA_API void free(void* pointer) noexcept
{
    void* block = blockOf(pointer);
    __libc_free(block ? AaMemAdapter_AllocTracing_HandleFree(block) : pointer);
}

AA_API void* calloc(size_t count, size_t size) noexcept
{
    return __libc_calloc(count, size);
}

AA_API void* realloc(void* old, size_t size) noexcept
{
    void* block = blockOf(old);
    if (!block)
        return __libc_realloc(old, size);
    void* pointer = malloc(size);
    if (pointer) {
        memcpy(pointer, old, std::min(size, malloc_usable_size(block) - slotSize));
        free(old);
    }
    return pointer;
}
