// The traced versions of the heap functions. They remove a record before they free the memory, and add one
// after they have allocated it, because another thread may get the same address in between.
#include "Hooks.h"
#include "AaBacktrace.h"
#include "Tracer.h"

#include <cerrno>
#include <thread>

AA_API void* __libc_malloc(size_t) noexcept;
AA_API void* __libc_calloc(size_t, size_t) noexcept;
AA_API void* __libc_realloc(void*, size_t) noexcept;
AA_API void __libc_free(void*) noexcept;

namespace aaallocationtrace {

constinit std::atomic<EAaAllocationTraceFlag> statusFlag{EAaAllocationTraceFlag_Disabled};
constinit decltype(qox_malloc) qox_malloc{__libc_malloc};
constinit decltype(qox_calloc) qox_calloc{__libc_calloc};
constinit decltype(qox_realloc) qox_realloc{__libc_realloc};
constinit decltype(qox_free) qox_free{__libc_free};

namespace {

constinit std::atomic<AllocationTracer*> recorder{nullptr};
alignas(64) constinit std::atomic<u32> visitors{0};
// Set while the thread records or forks: its allocations are not recorded then.
constinit thread_local bool isInside = false;

// Keeps the tracer alive while this thread uses it. Preserves errno.
class Visit {
public:
    Visit()
    {
        if (!isOutermost_)
            return;
        isInside = true;
        ++visitors;
        tracer = recorder;
    }
    ~Visit()
    {
        if (isOutermost_) {
            visitors.fetch_sub(1, std::memory_order_release);
            isInside = false;
        }
        errno = errno_;
    }

    AllocationTracer* tracer = nullptr; // NULL: record nothing

private:
    const bool isOutermost_ = !isInside;
    const int errno_ = errno;
};

// Inline, so that it adds no frame to the backtrace.
[[gnu::always_inline]] inline void* trace(EPoolType type, void* pointer, size_t size)
{
    if (pointer == nullptr)
        return nullptr;
    if (const Visit visit; visit.tracer) {
        void* frames[maxCallStackDepth];
        const int depth = aaBacktrace(frames, int(visit.tracer->config().callStackDepth));
        visit.tracer->addElement(type, pointer, size, {frames, size_t(depth)});
    }
    return pointer;
}

void removeTrace(EPoolType type, void* pointer)
{
    if (pointer == nullptr)
        return;
    if (const Visit visit; visit.tracer)
        visit.tracer->removeElement(type, pointer);
}

void* traced_malloc(size_t size) noexcept
{
    return trace(EPoolType_Glibc, __libc_malloc(size), size);
}

void* traced_calloc(size_t count, size_t size) noexcept
{
    return trace(EPoolType_Glibc, __libc_calloc(count, size), count * size);
}

void* traced_realloc(void* old, size_t size) noexcept
{
    removeTrace(EPoolType_Glibc, old);
    void* const pointer = __libc_realloc(old, size);
    return size != 0 ? trace(EPoolType_Glibc, pointer, size) : pointer;
}

void traced_free(void* pointer) noexcept
{
    removeTrace(EPoolType_Glibc, pointer);
    __libc_free(pointer);
}

void forwardOnly(EAaAllocationTraceFlag status)
{
    statusFlag = status;
    recorder = nullptr;
    qox_malloc = __libc_malloc;
    qox_calloc = __libc_calloc;
    qox_realloc = __libc_realloc;
    qox_free = __libc_free;
}

} // namespace

void mmapTrace(void* address, size_t length) noexcept
{
    trace(EPoolType_Mmap, address, length);
}

void removeMmapTrace(void* address) noexcept
{
    removeTrace(EPoolType_Mmap, address);
}

void startRecording(AllocationTracer& tracer)
{
    qox_free = traced_free;
    qox_realloc = traced_realloc;
    qox_calloc = traced_calloc;
    qox_malloc = traced_malloc;
    statusFlag = EAaAllocationTraceFlag_Enabled;
    recorder = &tracer; // last: the free of every recorded block must be seen
}

void stopRecording(EAaAllocationTraceFlag status)
{
    forwardOnly(status);
    while (visitors != 0) // sleep, because a visitor may have a lower priority
        std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void hooksBeforeFork()
{
    isInside = true; // in the child, other fork handlers run before ours
}

void hooksInParent()
{
    isInside = false;
}

void hooksInChild()
{
    forwardOnly(EAaAllocationTraceFlag_Disabled);
    visitors = 0;
    isInside = false;
}

} // namespace aaallocationtrace
