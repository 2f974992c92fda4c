/* Traces the heap blocks and mappings of a running process, each with its backtrace. A report is the archive
   "memory_allocation_trace_<program>.zip" in the dump directory. While it exists, no process of this program
   writes another. A snapshot takes and removes it, unless tracing was disabled before.

   For this, the library defines malloc, calloc, realloc, free, mmap and munmap. Until tracing is enabled,
   they only call the C library. The calls below may come from any thread; they run one after the other. */
#ifndef AA_ALLOCATION_TRACE_H
#define AA_ALLOCATION_TRACE_H

#include "AaBase.h"

typedef enum EAaAllocationTraceRet {
    EAaAllocationTraceRet_Ok = 0,
    EAaAllocationTraceRet_Error = 1,
    EAaAllocationTraceRet_NoMem = 2,
    EAaAllocationTraceRet_NotEnabled = 3,
    EAaAllocationTraceRet_AlreadyRunning = 4,
    EAaAllocationTraceRet_ConfError = 5,
    EAaAllocationTraceRet_WrongParams = 6,
    EAaAllocationTraceRet_AlreadyDumped = 7
} EAaAllocationTraceRet;

typedef enum EAaAllocationTraceStatus {
    EAaAllocationTraceStatus_Enable = 0, /* also resumes tracing */
    EAaAllocationTraceStatus_Stop = 1,   /* keeps the records, but misses later frees */
    EAaAllocationTraceStatus_Disable = 2 /* writes a raw report first */
} EAaAllocationTraceStatus;

AA_API EAaAllocationTraceRet AaAllocationTraceSetStatus(u32 status);
/* Both write all records to a report and remove them from the tracer. The raw report contains addresses. The
   decoded one contains names, and counts equal backtraces together. */
AA_API EAaAllocationTraceRet AaAllocationTraceDumpReport(void);
AA_API EAaAllocationTraceRet AaAllocationTraceDumpDecodedReport(void);

/* The callbacks of the report's file for snapshots. A snapshot stops tracing and takes a raw report. */
AA_API int AllocationTracePrepareReport(const char* logicalName, const void* userData);
AA_API int AllocationTraceStoreReport(const char* logicalName, const void* userData);
AA_API int AllocationTraceDeleteReport(const char* logicalName, const void* userData);

/* Only the start-up service calls this. */
AA_API i32 AaAllocationTraceAddShellCommands(void);

#endif
