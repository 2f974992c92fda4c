/* Watches the memory of a process: keeps a record with a backtrace of each live block, holds freed blocks in
   a quarantine to catch writes after free and double frees, and tells how full the pools are. It runs where
   the tag "qox.service.aamemadapter.enabled" is set; tracing is switched by R&D parameter, tag or the command
   "mema".

   Mode "aamem" traces pooled memory. The modes "malloc" and "mallocToFile" trace the heap blocks that a
   wrapper library, "libAaMemOsWrapper.so", hands over. */
#ifndef AA_MEM_ADAPTER_H
#define AA_MEM_ADAPTER_H

#include "AaBase.h"

#define AAMEMADAPTER_ALL_POOLS (-1)
#define AAMEMADAPTER_DUMP_TYPE_ALLOCATIONS 2u /* 0 gives the same */

typedef enum EAaMemAdapterRet {
    EAaMemAdapterRet_Ok = 0,
    EAaMemAdapterRet_Refused = 1, /* a bad argument, or the adapter does not run */
    EAaMemAdapterRet_NoData = 2,
    EAaMemAdapterRet_NoSuchPool = 3,
    EAaMemAdapterRet_NoMemory = 4
} EAaMemAdapterRet;

typedef enum EAaMemAdapterDumpSink {
    EAaMemAdapterDumpSink_SysLog = 0,
    EAaMemAdapterDumpSink_File = 1,
    EAaMemAdapterDumpSink_User = 2 /* the caller fills in context and functions */
} EAaMemAdapterDumpSink;

/* Where a dump goes. The functions are called without a lock of the adapter; their results are not used. */
typedef struct SAaMemAdapterDumpConfig SAaMemAdapterDumpConfig;
struct SAaMemAdapterDumpConfig {
    i32 kind; /* EAaMemAdapterDumpSink */
    char fileName[240];
    u32 append;
    void* context;
    int (*open)(SAaMemAdapterDumpConfig* sink, ...); /* a dump passes its type and pool id */
    int (*close)(SAaMemAdapterDumpConfig* sink);
    int (*write)(SAaMemAdapterDumpConfig* sink, const char* format, ...)
        AA_PRINTF(2, 3); /* a line, without end */
};

/* Sizes in bytes, cut to 32 bits. */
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

/* These answer an EAaMemAdapterRet. A dump lists the traced blocks, the newest first. */
AA_API u32 AaMemAdapterDump(u32 dumpType, i32 poolId, SAaMemAdapterDumpConfig* config);
/* Only AAMEMADAPTER_ALL_POOLS gives an array; it is released with AaMemUnRef. */
AA_API u32 AaMemAdapterQuery(i32 poolId, SAaMemAdapterPoolStatus** statusArray, size_t* poolCount);
/* *poolCount is the number of all attached pools. */
AA_API u32 AaMemAdapterOnePoolQuery(i32 poolId, SAaMemAdapterPoolStatus* status, size_t* poolCount);

/* Fill in the functions of the two sinks that the adapter has. */
AA_API u32 AaMemAdapter_DumpSysLogInit(SAaMemAdapterDumpConfig* sink);
AA_API u32 AaMemAdapter_DumpFileInit(SAaMemAdapterDumpConfig* sink);

typedef enum EAaMemAdapterModeRet {
    EAaMemAdapterModeRet_Changed = 0,
    EAaMemAdapterModeRet_Unknown = 1,
    EAaMemAdapterModeRet_AlreadySet = 2,
    EAaMemAdapterModeRet_NoWrapper = 3
} EAaMemAdapterModeRet;

AA_API u32 AaMemAdapter_AllocTracing_IsEnabled(void);
/* Of the mode in which tracing runs, or ran last. */
AA_API u32 AaMemAdapter_AllocTracing_CurrentModeIsForAaMemPools(void);
AA_API void AaMemAdapter_AllocTracing_GetModeString(char* buffer, u32 length);
/* For the next time that tracing is switched on; an EAaMemAdapterModeRet. fileName may be NULL. */
AA_API u32 AaMemAdapter_AllocTracing_SetModeFromString(const char* mode, const char* fileName);
/* Ends the start-up delay: from now on tracing follows its settings. */
AA_API void AaMemAdapter_Control_RegisterNow(void);
/* Whether the traced blocks are validated periodically. */
AA_API u32 AaMemAdapter_RtTrace_IsEnabled(void);

/* For the wrapper library, from any thread and at any time. Its blocks come from __libc_malloc and begin with
   a trace slot of 8 bytes; the user's size bytes follow. It frees what HandleFree answers, unless that is
   NULL. */
AA_API void AaMemAdapter_AllocTracing_HandleMalloc(void** traceSlot, size_t size);
AA_API void* AaMemAdapter_AllocTracing_HandleFree(void* blockStart);

/* Messages of the controller EU, whose CPID is printed at its start. Words in host order. */
#define AAMEMADAPTER_DUMP_REQ_MSG 0x08D6   /* pool 0 goes to the log, whatever the payload says; no answer */
#define AAMEMADAPTER_QUERY_REQ_MSG 0x0AF5  /* the pool id */
#define AAMEMADAPTER_QUERY_RESP_MSG 0x0B24 /* this head, count pool status records, 35 spare bytes */
typedef struct SAaMemAdapterQueryResp {
    u32 status; /* EAaMemAdapterRet_Ok or _NoData */
    u32 count;
} SAaMemAdapterQueryResp;
/* Messages among the adapter's EUs. */
#define AAMEMADAPTER_SHUTDOWN_REQ_MSG 0x08DD
#define AAMEMADAPTER_SHUTDOWN_RESP_MSG 0x08DE
#define AAMEMADAPTER_TIMEOUT_IND_MSG 0x08DF
#define AAMEMADAPTER_HEAP_TRACE_DELAY_TMO_MSG 0x0B89

/* Makes the command "mtrace" forget its state and its files. */
AA_API void AaMemAdapterShellMtraceCleanup(void);

/* Start and stop, called by the start-up service only. */
AA_API u32 AaMemAdapterCeInit(void);
AA_API u32 AaMemAdapterEeInit(void);
AA_API u32 AaMemAdapterEeUninit(void);
AA_API i32 AaMemAdapterAddShellCommands(void);

#endif
