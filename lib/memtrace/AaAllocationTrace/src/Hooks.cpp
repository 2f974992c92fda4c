// The traced variants. A record is removed before its memory is given back, and added after the memory was
// got: in between another thread may have the same address.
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

constinit std::atomic<Status> statusFlag{Status::Disabled};
constinit decltype(qox_malloc) qox_malloc{__libc_malloc};
constinit decltype(qox_calloc) qox_calloc{__libc_calloc};
constinit decltype(qox_realloc) qox_realloc{__libc_realloc};
constinit decltype(qox_free) qox_free{__libc_free};

namespace {

constinit std::atomic<AllocationTracer*> recorder{nullptr};
alignas(64) constinit std::atomic<u32> visitors{0};
// What the thread allocates while it records or forks is not recorded.
constinit thread_local bool isInside = false;

// A thread's stay in the tracer, which lives until the last one has left. Keeps errno.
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

    AllocationTracer* tracer = nullptr; // none: nothing is to be recorded

private:
    const bool isOutermost_ = !isInside;
    const int errno_ = errno;
};

// Inline, so that it costs the backtrace no frame.
[[gnu::always_inline]] inline void* trace(PoolType type, void* pointer, size_t size)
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

void removeTrace(PoolType type, void* pointer)
{
    if (pointer == nullptr)
        return;
    if (const Visit visit; visit.tracer)
        visit.tracer->removeElement(type, pointer);
}

void* traced_malloc(size_t size) noexcept
{
    return trace(PoolType::Glibc, __libc_malloc(size), size);
}

void* traced_calloc(size_t count, size_t size) noexcept
{
    return trace(PoolType::Glibc, __libc_calloc(count, size), count * size);
}

void* traced_realloc(void* old, size_t size) noexcept
{
    removeTrace(PoolType::Glibc, old);
    void* const pointer = __libc_realloc(old, size);
    return size != 0 ? trace(PoolType::Glibc, pointer, size) : pointer;
}

void traced_free(void* pointer) noexcept
{
    removeTrace(PoolType::Glibc, pointer);
    __libc_free(pointer);
}

void forwardOnly(Status status)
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
    trace(PoolType::Mmap, address, length);
}

void removeMmapTrace(void* address) noexcept
{
    removeTrace(PoolType::Mmap, address);
}

void startRecording(AllocationTracer& tracer)
{
    qox_free = traced_free;
    qox_realloc = traced_realloc;
    qox_calloc = traced_calloc;
    qox_malloc = traced_malloc;
    statusFlag = Status::Enabled;
    recorder = &tracer; // last: no block is recorded whose free could still go unseen
}

void stopRecording(Status status)
{
    forwardOnly(status);
    while (visitors != 0) // sleeps, because a visitor may have a lower priority
        std::this_thread::sleep_for(std::chrono::microseconds(100));
}

void hooksBeforeFork()
{
    isInside = true; // other fork handlers run in the child before ours
}

void hooksInParent()
{
    isInside = false;
}

void hooksInChild()
{
    forwardOnly(Status::Disabled);
    visitors = 0;
    isInside = false;
}

} // namespace aaallocationtrace
