/*
 * Writes markers into the kernel's trace and copies the trace buffers to files. The descriptor and
 * the two copy functions sit in aaCpuKernelTrace, and the flush and the file copy call through it,
 * so either step can be replaced. AaCpuKernelTraceMarkerOpen must succeed before
 * AaCpuKernelTraceMark can write.
 */
#include "KernelTrace.h"

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <fcntl.h>
#include <mutex>
#include <unistd.h>

#define TRACING "/sys/kernel/debug/tracing"

AaCpuKernelTrace aaCpuKernelTrace = {-1, AaCpuCopyFile, AaCpuCopyData};

i32 AaCpuKernelTraceMarkerOpen(void)
{
    static const char* const path = TRACING "/trace_marker";
    static std::once_flag once;
    // The open is tried once per process. After a failure the marker stays negative, so later
    // calls return -1 without a new try.
    std::call_once(once, [] {
        aaCpuKernelTrace.marker = open(path, O_WRONLY | O_CLOEXEC);
        if (aaCpuKernelTrace.marker < 0)
            fprintf(stderr, "%s: cannot open file: %s (errno: %s)\n", "AaCpuKernelTraceMarkerOpen", path,
                    strerror(errno));
    });
    if (aaCpuKernelTrace.marker >= 0)
        return 0;
    fprintf(stderr, "%s: failed to initialize kernel tracer\n", __func__);
    return -1;
}

i32 AaCpuKernelTraceMark(const char* format, ...)
{
    if (aaCpuKernelTrace.marker < 0)
        return -1;
    va_list arguments;
    va_start(arguments, format);
    const int result = vdprintf(aaCpuKernelTrace.marker, format, arguments);
    va_end(arguments);
    // vdprintf returns the number of bytes written, which becomes 0 here; a negative result is
    // passed on.
    return result > 0 ? 0 : result;
}

// Copies in chunks of up to 8192 bytes: 100,000 bytes take 12 full chunks and one of 1,696.
// Returns -2 for a null stream and -1 for a failed write. Both streams stay open for the caller.
i32 AaCpuCopyData(FILE* source, FILE* target)
{
    if (source == nullptr || target == nullptr)
        return -2;
    char chunk[8192];
    size_t count;
    while ((count = fread(chunk, 1, sizeof chunk, source)) > 0) {
        size_t written = fwrite(chunk, 1, count, target);
        // Data still in the stream's buffer does not count as written.
        if (written == count && fflush(target) != 0)
            written = 0;
        if (written != count) {
            const int error = errno;
            fprintf(stderr, "%s: bytes written %zd different than bytes read %zd, errno is %u, %s\n",
                    __func__, ssize_t(written), ssize_t(count), unsigned(error), strerror(error));
            return -1;
        }
    }
    return 0;
}

static void reportFile(const char* what, const char* path)
{
    // Must be read before anything else runs, so call this function directly after the failed
    // operation.
    const int error = errno;
    fprintf(stderr, "%s: failed to %s file %s, errno is %u, %s\n", "AaCpuCopyFile", what, path,
            unsigned(error), strerror(error));
}

i32 AaCpuCopyFile(const char* source, const char* target)
{
    if (source == nullptr || target == nullptr)
        return -1;
    FILE* from = fopen(source, "re");
    if (from == nullptr) {
        reportFile("open source", source);
        return -1;
    }
    // Opened after the source, so that a missing source does not truncate an existing target.
    FILE* to = fopen(target, "we");
    if (to == nullptr) {
        reportFile("open target", target);
        if (fclose(from) == 0)
            return -1;
        reportFile("close source", source);
        return -2;
    }
    i32 result = aaCpuKernelTrace.copyData(from, to);
    if (result != 0)
        fprintf(stderr, "%s: failed to copy data from %s to %s, reason %d\n", __func__, source, target,
                result);
    fclose(from);
    // Closing can still fail to store data, so it turns a success into -1. An earlier copy error
    // keeps its own code.
    if (fclose(to) != 0 && result == 0)
        result = -1;
    return result;
}

// snprintf returns the length that the whole text needs. With 4095 bytes, 4094 characters still
// fit beside the terminator, and a result of 4095 means that the path was cut. The array is taken
// by reference so that sizeof gives its real size.
static bool formatPath(char (&path)[4095], const char* which, u32 core, const char* format, auto... arguments)
{
    const int length = snprintf(path, sizeof path, format, arguments...);
    if (length >= 1 && size_t(length) < sizeof path)
        return true;
    fprintf(stderr, "%s: failed to format %s file for core %u trace file, reason is %d\n",
            "AaCpuKernelTraceFlushCoreSpecificsToFiles", which, core, length);
    return false;
}

i32 AaCpuKernelTraceFlushCoreSpecificsToFiles(const char* folder)
{
    if (folder == nullptr)
        return -1;
    char source[4095], target[4095];
    // The first core that fails ends the loop, so a machine with four cores stops at core 4. This
    // is not an error for the caller: the result comes from the global trace below, which is
    // copied in either case.
    for (u32 core = 0; core < 16; ++core) {
        if (!formatPath(source, "source", core, TRACING "/per_cpu/cpu%i/trace", int(core)) ||
            !formatPath(target, "target", core, "%s/ftrace_core_%i.txt", folder, int(core)) ||
            aaCpuKernelTrace.copyFile(source, target) != 0)
            break;
    }
    const int length = snprintf(target, sizeof target, "%s/ftrace_all.txt", folder);
    if (length < 1 || size_t(length) >= sizeof target) {
        fprintf(stderr, "%s: failed to format destination file for global trace file, reason is %d\n",
                __func__, length);
        return -1;
    }
    return aaCpuKernelTrace.copyFile(TRACING "/trace", target);
}
