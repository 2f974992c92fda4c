// Reports, and the process heap as pool 0.
#include "HeapPool.h"
#include "AaError.h"
#include "AaProcFile.h"
#include "AaReport.h"
#include "Pools.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>

// Turns the library's reports into error exceptions and supplies malloc and free as the operations
// of pool 0. A report is formatted into a local buffer, cut to 255 characters if longer, and
// raised as fatal or non-fatal. The heap's safe allocation differs from the plain one only in that
// a failure becomes such a fatal report.
void AaMemSysExceptionRaise(u32 fatal, const char* file, i32 line, const char* format, ...)
{
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    if (fatal)
        AaErrorFatalExceptionRaise(aaCodeMemInvalid, nullptr, 0, text, file, line);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeMemInvalid, nullptr, 0, text, file, line);
}

void* __real_malloc(size_t size)
{
    return malloc(size);
}
void __real_free(void* memory)
{
    free(memory);
}

static void* heapAllocSafe(void* opaque, u32 total, u32 callerId)
{
    void* block = aaMemHeapAlloc(opaque, total, callerId);
    if (__builtin_expect(block == nullptr, 0))
        AaMemSysExceptionRaise(1, nullptr, 0, "Allocation failed in BDM pool");
    return block;
}

static u32 heapInfo(void*, SAaMemPoolInfo* info)
{
    char node[4096], process[4096];
    if (aaReadProcFile("/proc/meminfo", node) <= 0 || aaReadProcFile("/proc/self/status", process) <= 0)
        return EAaMemRet_NotSupported;
    // The files count in kB. With 8000 of memory, 2000 of swap, 1500 of it free and 100 cached,
    // the result is 8400 kB, or 8601600 bytes.
    info->currentSize = info->maximumSize =
        (aaProcNumber(node, "MemTotal:") + aaProcNumber(node, "SwapTotal:") -
         aaProcNumber(node, "SwapFree:") - aaProcNumber(node, "SwapCached:")) *
        1024;
    info->used = aaProcNumber(process, "VmSize:") * 1024;
    info->peakUsed = aaProcNumber(process, "VmPeak:") * 1024;
    return EAaMemRet_Ok;
}

// There are no lock operations, because malloc and free already work from several threads.
static const SAaMemPoolHandler heapHandler = {.mode = 0,
                                              .kind = 3,
                                              .unsafeAlloc = aaMemHeapAlloc,
                                              .safeAlloc = heapAllocSafe,
                                              .free = aaMemHeapFree,
                                              .info = heapInfo,
                                              .validityCheck = aaMemHeapCheck};

void aaMemAttachHeapPool()
{
    u32 poolId = 0xFFFE;
    // A repeated call finds the pool attached and does nothing.
    if (!aaMemPoolAttached(aaMemPool(AAMEM_POOL_BDM)))
        AaMemPoolAttach(&poolId, "sys.mem.bdm", &heapHandler);
}
