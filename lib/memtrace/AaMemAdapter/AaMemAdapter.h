/* Watches the memory of a process. It records each live block with a backtrace, keeps freed blocks in a
   quarantine to detect writes after free and double frees, and reports how full the pools are. It runs if the
   tag "qox.service.aamemadapter.enabled" is set. An R&D parameter, a tag or the command "mema" switches
   tracing on and off.

   Mode "aamem" traces pooled memory. The modes "malloc" and "mallocToFile" trace the heap blocks that a
   wrapper library, "libAaMemOsWrapper.so", reports. */
#ifndef AA_MEM_ADAPTER_H
#define AA_MEM_ADAPTER_H

#include "AaBase.h"

#define AAMEMADAPTER_ALL_POOLS (-1)
#define AAMEMADAPTER_DUMP_TYPE_ALLOCATIONS 2u /* 0 has the same effect */

typedef enum EAaMemAdapterRet {
    EAaMemAdapterRet_Ok = 0,
    EAaMemAdapterRet_Refused = 1, /* invalid argument, or the adapter doesn't run */
    EAaMemAdapterRet_NoData = 2,
    EAaMemAdapterRet_NoSuchPool = 3,
    EAaMemAdapterRet_NoMemory = 4
} EAaMemAdapterRet;

typedef enum EAaMemAdapterDumpSink {
    EAaMemAdapterDumpSink_SysLog = 0,
    EAaMemAdapterDumpSink_File = 1,
    EAaMemAdapterDumpSink_User = 2 /* the caller sets context and functions */
} EAaMemAdapterDumpSink;

/* The destination of a dump. Its functions are called without a lock; their results are ignored. */
typedef struct SAaMemAdapterDumpConfig SAaMemAdapterDumpConfig;
struct SAaMemAdapterDumpConfig {
    i32 kind; /* EAaMemAdapterDumpSink */
    char fileName[240];
    u32 append;
    void* context;
    int (*open)(SAaMemAdapterDumpConfig* sink, ...); /* a dump passes its type and its pool id */
    int (*close)(SAaMemAdapterDumpConfig* sink);
    int (*write)(SAaMemAdapterDumpConfig* sink, const char* format, ...)
        AA_PRINTF(2, 3); /* writes a line; text has no line end */
};

/* Sizes are in bytes, truncated to 32 bits. */
typedef struct SAaMemAdapterPoolStatus {
    u32 poolId;
    u32 totalSize;
    u32 maximumSize;
    u32 totalFree;
    u32 biggestBlock;
    u32 peakUsed;
    u32 biggestFree;
    u32 allocations;
    u32 requested;
} SAaMemAdapterPoolStatus;

/* These return an EAaMemAdapterRet. A dump lists the traced blocks, newest first. */
AA_API u32 AaMemAdapterDump(u32 dumpType, i32 poolId, SAaMemAdapterDumpConfig* config);
/* Only AAMEMADAPTER_ALL_POOLS returns an array. Release it with AaMemUnRef. */
AA_API u32 AaMemAdapterQuery(i32 poolId, SAaMemAdapterPoolStatus** statusArray, size_t* poolCount);
/* Sets *poolCount to the number of all attached pools. */
AA_API u32 AaMemAdapterOnePoolQuery(i32 poolId, SAaMemAdapterPoolStatus* status, size_t* poolCount);

/* Set the functions for the adapter's two own destinations: log and file. */
AA_API u32 AaMemAdapter_DumpSysLogInit(SAaMemAdapterDumpConfig* sink);
AA_API u32 AaMemAdapter_DumpFileInit(SAaMemAdapterDumpConfig* sink);

typedef enum EAaMemAdapterModeRet {
    EAaMemAdapterModeRet_Changed = 0,
    EAaMemAdapterModeRet_Unknown = 1,
    EAaMemAdapterModeRet_AlreadySet = 2,
    EAaMemAdapterModeRet_NoWrapper = 3
} EAaMemAdapterModeRet;

AA_API u32 AaMemAdapter_AllocTracing_IsEnabled(void);
/* For the mode in which tracing runs or last ran. */
AA_API u32 AaMemAdapter_AllocTracing_CurrentModeIsForAaMemPools(void);
AA_API void AaMemAdapter_AllocTracing_GetModeString(char* buffer, u32 length);
/* Sets the mode for the next start of tracing. Returns an EAaMemAdapterModeRet. fileName may be NULL. */
AA_API u32 AaMemAdapter_AllocTracing_SetModeFromString(const char* mode, const char* fileName);
/* Ends the start-up delay. From now on, tracing follows its settings. */
AA_API void AaMemAdapter_Control_RegisterNow(void);
/* Returns whether the traced blocks are validated periodically. */
AA_API u32 AaMemAdapter_RtTrace_IsEnabled(void);

/* For the wrapper library; any thread may call these at any time. The library allocates its blocks with
   __libc_malloc. A block starts with a trace slot of 8 bytes; the user's size bytes follow. The library frees
   the block that HandleFree returns, unless that is NULL. */
AA_API void AaMemAdapter_AllocTracing_HandleMalloc(void** traceSlot, size_t size);
AA_API void* AaMemAdapter_AllocTracing_HandleFree(void* blockStart);

/* Messages of the controller EU, which prints its CPID when it starts. Words are in host order. */
#define AAMEMADAPTER_DUMP_REQ_MSG 0x08D6   /* one byte or more; dumps pool 0 to the log; no answer */
#define AAMEMADAPTER_QUERY_REQ_MSG 0x0AF5  /* the pool id */
#define AAMEMADAPTER_QUERY_RESP_MSG 0x0B24 /* this header, count pool status records, 35 unused bytes */
typedef struct SAaMemAdapterQueryResp {
    u32 status; /* EAaMemAdapterRet_Ok or _NoData */
    u32 count;
} SAaMemAdapterQueryResp;
/* Messages between the adapter's EUs. */
#define AAMEMADAPTER_SHUTDOWN_REQ_MSG 0x08DD
#define AAMEMADAPTER_SHUTDOWN_RESP_MSG 0x08DE
#define AAMEMADAPTER_TIMEOUT_IND_MSG 0x08DF
#define AAMEMADAPTER_HEAP_TRACE_DELAY_TMO_MSG 0x0B89

/* Resets the command "mtrace" and its files. */
AA_API void AaMemAdapterShellMtraceCleanup(void);

/* Start and stop; only the start-up service calls these. */
AA_API u32 AaMemAdapterCeInit(void);
AA_API u32 AaMemAdapterEeInit(void);
AA_API u32 AaMemAdapterEeUninit(void);
AA_API i32 AaMemAdapterAddShellCommands(void);

#endif
