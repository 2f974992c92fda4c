/* Error reports: writes an error with a call trace to the logs and calls the registered handlers. A fatal
   report ends the process. Works from the first static initialiser on and needs no memory. */
#ifndef AA_ERROR_H
#define AA_ERROR_H

#include "AaBase.h"

typedef enum EAaErrorFatality {
    EAaErrorFatality_NonFatal = 0,
    EAaErrorFatality_Fatal = 1,  /* the process is aborted */
    EAaErrorFatality_System = 2, /* a fatal signal; the operating system ends the process */
    EAaErrorFatality_Supervision = 3,
    EAaErrorFatality_NbrOf = 4
} EAaErrorFatality;

AA_API const char* const AAERROR_FATALITY_STR[EAaErrorFatality_NbrOf];

/* The first argument is always 0. Returns non-zero if the handler took care of the error. */
typedef i32 (*TAaErrorHandler)(u32 reserved, EAaErrorFatality fatality, i32 code, const void* extra,
                               u32 extraLength);

/* Returns the first non-zero result of a handler, or 0. A fatal report does not return. The library's own
   codes are 0x10000 + n, and 0 to 3 are internal. With code 1 the extra data is printed as text. */
AA_API i32 AaErrorExceptionRaise(u32 fatality, i32 code, const void* extra, u32 extraLength,
                                 const char* description, const char* file, i32 line);
AA_API void AaErrorFatalExceptionRaise(i32 code, const void* extra, u32 extraLength, const char* description,
                                       const char* file, i32 line) __attribute__((noreturn));
/* Makes a fatal report that contains the expression. The library's own code uses AA_ASSERT of
   "AaAssert.h". */
AA_API void AaErrorAssertion(const char* expression, const char* file, i32 line)
    __attribute__((noreturn, cold));

/* The handlers are called in the order EU, EE, CE. Each registration returns the handler that it replaces.
   NULL removes a handler. */
AA_API TAaErrorHandler AaErrorEuHandlerRegisterFor(TAaErrorHandler handler, u32 euId);
AA_API TAaErrorHandler AaErrorEuHandlerRegister(TAaErrorHandler handler);
AA_API TAaErrorHandler AaErrorEeHandlerRegister(TAaErrorHandler handler);
AA_API TAaErrorHandler AaErrorCeHandlerRegister(TAaErrorHandler handler);
AA_API void AaErrorRegisterWatchdogCallBack(void);

/* The error service's settings and state in this process, and the current step of a running report. */
typedef struct SAaErrorParameters SAaErrorParameters;
typedef struct SAaErrorExceptionTrace {
    u32 step;
    const char* function;
} SAaErrorExceptionTrace;
AA_API SAaErrorParameters* AaErrorGetParametersStructure(void);
AA_API i32 AaErrorGetContext(void); /* 0 in the CE process, 1 in an ordinary EE */
AA_API SAaErrorExceptionTrace* AaErrorGetExceptionTrace(void);
AA_API void AaError_Construct(SAaErrorParameters* parameters, i32 context);
AA_API void AaErrorUpdateParamtersStructure(SAaErrorParameters* parameters);

/* Core dumps of this EE and of the whole system. */
AA_API u32 AaErrorEeEnableCoreDump(void);
AA_API u32 AaErrorEeDisableCoreDump(void);
AA_API u32 AaErrorBtsEnableCoreDump(void);
AA_API u32 AaErrorBtsDisableCoreDump(void);
AA_API u32 AaErrorGetCoreSize(void); /* 0: core dumps are off */
AA_API u32 AaErrorIsCoreDumpEnabled(void);
AA_API u32 AaErrorSetEeDumpLimit(u32 enable);
AA_API void AaErrorSetCoreRlimit(void);
AA_API u32 AaErrorCreateDumpFilterFile(void);
/* Keeps a memory range out of core files. 0, or 1 on failure. */
AA_API u32 AaErrorEeCoreExcludePages(void* address, u32 length);

/* Published on the message broker when a core dump starts, is complete, or is found at start-up. */
#define AAERROR_CORE_DUMP_STARTED_IND_MSG 0x1197
#define AAERROR_CORE_DUMP_COMPLETED_IND_MSG 0x1198
#define AAERROR_DIAGN_LOG_DETECTED_IND_MSG 0x1255
typedef struct SAaErrorCoreDumpInfo {
    u32 nid;
    char name[256]; /* of the process */
    u32 pid;
    u32 signal;
    u32 time;
    char path[256]; /* native folder of the core file */
    u32 valid;      /* 0 if only nid is set */
} SAaErrorCoreDumpInfo;
AA_API u32 AaErrorPublishDumpMsg(u32 messageId, const SAaErrorCoreDumpInfo* info); /* 0 when published */
AA_API u32 AaErrorPublishEmptyDumpMsg(u32 nid, u32 messageId);                     /* 1 when published */
/* Publishes the cores in this node's core folder. The CE calls it at its start. */
AA_API void AaErrorReportDumps(SAaErrorParameters* parameters);
/* Like AaErrorReportDumps, but if which is 1, publishes the cores in the folders of all nodes. */
AA_API void AaErrorCoreDumpsReportDetection(SAaErrorParameters* parameters, u32 which);
/* Publishes the archives of other nodes' cores in a folder. */
AA_API void AaErrorUpCeCrashDumpsReportDetection(const char* directory);
/* Removes the cores ("dumps.tar") from troubleshooting snapshots. */
AA_API void AaErrorUnregisterFromAaTrbl(void);

/* Start and stop, called by the start-up service only. */
AA_API u32 AaErrorEeStartup(void);
AA_API u32 AaErrorInitSignalHandling(void);
AA_API u32 AaErrorCeStartup(void);
AA_API u32 AaErrorEeShutdown(void);
AA_API void AaErrorAddShellCommands(u32 enable);

#endif
