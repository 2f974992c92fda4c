/* Traces the heap blocks and mappings of a running process, each with its backtrace. A report is the archive
   "memory_allocation_trace_<program>.zip" in the dump directory; while one is there, no other is
   written, nor by another process of that program. A snapshot takes it along and removes it, unless tracing
   is disabled by then.

   The library defines malloc, calloc, realloc, free, mmap and munmap for this. Until tracing is enabled they
   only forward. The calls below may come from any thread and run one after the other. */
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
    EAaAllocationTraceStatus_Enable = 0, /* or resume */
    EAaAllocationTraceStatus_Stop = 1,   /* the records are kept; frees are not seen meanwhile */
    EAaAllocationTraceStatus_Disable = 2 /* writes a raw report first */
} EAaAllocationTraceStatus;

AA_API EAaAllocationTraceRet AaAllocationTraceSetStatus(u32 status);
/* Either report takes the records out of the tracer. The raw one has addresses, the decoded one has names and
   counts equal backtraces together. */
AA_API EAaAllocationTraceRet AaAllocationTraceDumpReport(void);
AA_API EAaAllocationTraceRet AaAllocationTraceDumpDecodedReport(void);

/* The report as a troubleshooting file: a snapshot stops tracing and takes a raw report along. */
AA_API int AllocationTracePrepareReport(const char* logicalName, const void* userData);
AA_API int AllocationTraceStoreReport(const char* logicalName, const void* userData);
AA_API int AllocationTraceDeleteReport(const char* logicalName, const void* userData);

/* Called by the start-up service only. */
AA_API i32 AaAllocationTraceAddShellCommands(void);

#endif
