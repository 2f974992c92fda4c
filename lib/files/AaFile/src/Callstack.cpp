/*
 * Logs the return addresses on the calling thread's stack as one line, innermost first. Text
 * beyond 255 characters is cut.
 */
#include "AaFile.h"
#include "AaSysLog.h"
#include <cstdio>
#include <execinfo.h>
#include <iterator>

void AaFilePrintCallstack(u32 severity, u32 featureId, const char* functionName)
{
    void* frames[21];
    const int count = backtrace(frames, std::size(frames));
    char line[256];
    size_t length = size_t(snprintf(line, sizeof line, "%s() [EXIT]: callstack = ", functionName));
    // Frame 0 is this function. snprintf returns the untruncated length, so length may pass the
    // buffer's end; the loop then stops before the subtraction wraps.
    for (int i = 1; i < count && length < sizeof line; ++i)
        length += size_t(snprintf(line + length, sizeof line - length, "[%lX]<-",
                                  reinterpret_cast<unsigned long>(frames[i])));
    AaSysLogPrintE(severity, featureId, "%s", line);
}
