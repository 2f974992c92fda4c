// Reports, and the process heap as pool 0.
#include "HeapPool.h"
#include "AaError.h"
#include "AaReport.h"
#include "Pools.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <unistd.h>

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

// Reads the requested numbers of a /proc file. Returns false if the file cannot be read.
struct ProcField {
    const char* name;
    u64* value;
};
static bool readFields(const char* path, std::initializer_list<ProcField> fields)
{
    FILE* file = fopen(path, "re");
    if (file == nullptr)
        return false;
    char line[256];
    while (fgets(line, sizeof line, file) != nullptr)
        for (const ProcField& field : fields)
            if (strncmp(line, field.name, strlen(field.name)) == 0)
                *field.value = strtoull(line + strlen(field.name), nullptr, 10);
    fclose(file);
    return true;
}

static u32 heapInfo(void*, SAaMemPoolInfo* info)
{
    u64 total = 0, swapTotal = 0, swapFree = 0, swapCached = 0, peak = 0, size = 0;
    if (!readFields("/proc/meminfo", {{"MemTotal:", &total},
                                      {"SwapTotal:", &swapTotal},
                                      {"SwapFree:", &swapFree},
                                      {"SwapCached:", &swapCached}}) ||
        !readFields("/proc/self/status", {{"VmPeak:", &peak}, {"VmSize:", &size}}))
        return EAaMemRet_NotSupported;
    info->currentSize = info->maximumSize = (total + swapTotal - swapFree - swapCached) * 1024;
    info->used = size * 1024;
    info->peakUsed = peak * 1024;
    return EAaMemRet_Ok;
}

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
    if (!aaMemPoolAttached(aaMemPool(AAMEM_POOL_BDM)))
        AaMemPoolAttach(&poolId, "sys.mem.bdm", &heapHandler);
}
