// Defines malloc and the related functions for the whole process. Link this object only into the shared
// library and never instrument it: in a test program, it would mix its heap with that of a sanitizer.
#include "AaAssert.h"
#include "Hooks.h"

#include <cstdlib>
#include <dlfcn.h>
#include <sys/mman.h>

using namespace aaallocationtrace;

namespace {
constexpr auto relaxed = std::memory_order_relaxed;

template <class Function>
Function nextDefinition(Function& known, const char* name)
{
    Function function = __atomic_load_n(&known, __ATOMIC_RELAXED);
    if (function == nullptr) [[unlikely]] {
        function = reinterpret_cast<Function>(dlsym(RTLD_NEXT, name));
        __atomic_store_n(&known, function, __ATOMIC_RELAXED);
    }
    return function;
}
} // namespace

AA_API void* malloc(size_t size) noexcept
{
    return qox_malloc.load(relaxed)(size);
}

AA_API void* calloc(size_t count, size_t size) noexcept
{
    return qox_calloc.load(relaxed)(count, size);
}

AA_API void* realloc(void* pointer, size_t size) noexcept
{
    return qox_realloc.load(relaxed)(pointer, size);
}

AA_API void free(void* pointer) noexcept
{
    qox_free.load(relaxed)(pointer);
}

AA_API void* mmap(void* address, size_t length, int protection, int flags, int fd, off_t offset) noexcept
{
    static void* (*known)(void*, size_t, int, int, int, off_t) noexcept;
    const auto __libc_mmap = nextDefinition(known, "mmap");
    AA_ASSERT(nullptr != __libc_mmap);
    void* const mapping = __libc_mmap(address, length, protection, flags, fd, offset);
    if (mapping != MAP_FAILED && statusFlag.load(relaxed) == EAaAllocationTraceFlag_Enabled)
        mmapTrace(mapping, length);
    return mapping;
}

// Programs built for large files call this one.
static_assert(sizeof(off_t) == sizeof(off64_t));
AA_API void* mmap64(void*, size_t, int, int, int, off64_t) noexcept __attribute__((alias("mmap")));

AA_API int munmap(void* address, size_t length) noexcept
{
    static int (*known)(void*, size_t) noexcept;
    const auto __libc_munmap = nextDefinition(known, "munmap");
    AA_ASSERT(nullptr != __libc_munmap);
    if (address != nullptr && statusFlag.load(relaxed) == EAaAllocationTraceFlag_Enabled)
        removeMmapTrace(address);
    return __libc_munmap(address, length);
}
