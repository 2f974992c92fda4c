/* Samples where the threads of this process spend their time, one thread after the other, and writes a report
   for each. The calls return after the whole run: 10 s a thread, unless R&D parameters set another time.

   A signal interrupts the thread: number 10, or that of the tag "qox.service.aacpuprofiler.signal.id".
   Reports in the default folder become part of the next snapshot. */
#ifndef AA_CPU_PROFILER_H
#define AA_CPU_PROFILER_H

#include "AaBase.h"

#define AACPUPROFILER_OK 0
#define AACPUPROFILER_NO_SUCH_THREAD 1
#define AACPUPROFILER_THREAD_ENDED 2
#define AACPUPROFILER_NO_REPORT 3

/* Thread id 0 means all threads. Without an output path, reports go to "/ram/cpuProfilerSnapshot/". The tag
   "qox.service.aacpuprofiler.log.path" replaces both. */
AA_API int AaCpuProfilerCollectTrace(int threadId, const char* outputPath);

/* Only the start-up service calls these. */
AA_API void AaCpuProfilerCeStartup(void);
AA_API i32 AaCpuProfilerAddShellCommands(void);

#ifdef __cplusplus
namespace aaCpuProfiler {
/* With thread id 0, only threads whose name contains substr are sampled. */
__attribute__((visibility("default"))) int AaCpuProfiler(int threadId, const char* substr,
                                                         const char* outputPath);
/* Prints to the shell. */
__attribute__((visibility("default"))) void AaCpuProfilerListThreads();
} // namespace aaCpuProfiler
#endif

#endif
