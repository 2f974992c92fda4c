/* Prints, log domains and feature ring buffers. Every thread may print at any time: before any other service
   is up, in a signal handler, at exit. The print calls report no errors to the caller. */
#ifndef AA_SYSLOG_H
#define AA_SYSLOG_H

#include "AaBase.h"
#include <stdarg.h>
#ifndef __cplusplus
#include <stdbool.h>
#endif

typedef enum EAaSysLogSeverityLevel {
    EAaSysLogSeverityLevel_Dbg = 1, /* with a feature id: kept while its R&D value is not 0 */
    EAaSysLogSeverityLevel_Inf = 2,
    EAaSysLogSeverityLevel_Wrn = 3,
    EAaSysLogSeverityLevel_Err = 4,
    EAaSysLogSeverityLevel_Vip = 5,
    EAaSysLogSeverityLevel_Off = 6 /* for filters only: no print passes */
} EAaSysLogSeverityLevel;

typedef enum EAaSysLogSystemSeverity {
    EAaSysLogSystemSeverity_Inf = 0,
    EAaSysLogSystemSeverity_Err = 1
} EAaSysLogSystemSeverity;

/* Log domains: 0 is "DEFAULT", 11 belongs to the system, 12 (if configured) takes the prints of a snapshot's
   time. */
#define AASYSLOG_DOMAIN_COUNT 33
#define AASYSLOG_DOMAIN_DEFAULT 0
#define AASYSLOG_DOMAIN_SYSTEM 11
#define AASYSLOG_DOMAIN_SNAPSHOT 12
#define AASYSLOG_MAX_DOMAIN_NAME_LENGTH 30 /* with its NUL */

/* Prints with a feature id: the key of the feature's R&D parameter. The text begins with this parameter's
   domain and name. */
AA_API void AaSysLogPrintE(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);
AA_API void AaSysLogVPrintE(u32 severity, u32 featureId, const char* format, va_list arguments)
    AA_PRINTF(3, 0);
/* The same, but the print is dropped if the log stays locked for timeout ms. */
AA_API void AaSysLogPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format, ...)
    AA_PRINTF(4, 5);
AA_API void AaSysLogVPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format,
                               va_list arguments) AA_PRINTF(4, 0);
/* For code that a print itself calls, where all other prints are dropped. Works up to five levels deep. */
AA_API void AaSysLogPrintInternal(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);
/* Keeps the print when severity >= the low half of the feature's R&D value. priority replaces the one that
   belongs to the severity: a log that fills up refuses priority 1 first, then 2, at last 3. */
AA_API void AaSysLogPrintL(u32 severity, u32 featureId, u32 priority, const char* format, ...)
    AA_PRINTF(4, 5);
AA_API void AaSysLogVPrintL(u32 severity, u32 featureId, u32 priority, const char* format, va_list arguments)
    AA_PRINTF(4, 0);
/* A debug print is kept when the feature's R&D value is not 0 and not above level. */
AA_API void AaSysLogPrintF(u32 severity, u32 featureId, u32 level, const char* format, ...) AA_PRINTF(4, 5);
/* A debug print is kept when the feature's R&D value has a bit of mask. */
AA_API void AaSysLogPrintM(u32 severity, u32 featureId, u32 mask, const char* format, ...) AA_PRINTF(4, 5);
/* Also writes the print to the Linux system log, under the name ident. */
AA_API void AaSysLogPrintS(u32 severity, u32 featureId, const char* ident, const char* format, ...)
    AA_PRINTF(4, 5);

/* Prints without a feature id. */
AA_API void AaSysLogPrint(u32 severity, const char* format, ...) AA_PRINTF(2, 3);
AA_API void AaSysLogVPrint(u32 severity, const char* format, va_list arguments) AA_PRINTF(2, 0);
AA_API void AaSysLogPrintD(u32 severity, i32 line, const char* file, const char* format, ...) AA_PRINTF(4, 5);
/* Prints the text, then size bytes from address in hexadecimal, 16 bytes in each print. */
AA_API void AaSysLogPrintHD(u32 severity, const void* address, u32 size, const char* format, ...)
    AA_PRINTF(4, 5);
/* Prints text, which is no format string, and up to two hexadecimal values; count -1 prints only value2. */
AA_API void AaSysLogPrintPmax2(u32 severity, const char* text, i32 count, u32 value1, u32 value2);
/* Prints length bytes of text as they are. Drops a text that exceeds the print length (normally 512). */
AA_API void AaSysLogPrintP0(u32 severity, const char* text, u32 length);
/* For lines of programs without this library. The first adds the names of the feature's domain and parameter;
   the second uses domainName instead, and prints into logDomain. */
AA_API void AaSysLogPrintP0LinuxListener(u32 severity, u32 featureId, const char* text, u32 length);
AA_API void AaSysLogPrintLinuxListener(u32 severity, u32 logDomain, u32 featureId, const char* domainName,
                                       const char* text, u32 length);

/* Sends the print to the logging service as a message, without using the log's memory. */
AA_API void AaSysLogPrintI(u32 severity, const char* format, ...) AA_PRINTF(2, 3);
/* Writes a line into the feature's SYSTEM log on the master node; severity is an EAaSysLogSystemSeverity.
   While only the reserve of the message pool is left, the line goes into the process's own log instead. */
AA_API void AaSysLogSystemPrint(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);

AA_API u32 AaSysLogGetInputLevel(void);
AA_API u32 AaSysLogGetLogUtilization(void); /* percent of the current domain's log; 0 if there is none yet */
AA_API i32 AaSysLogGetLogDomainUtilization(u32 logDomain); /* -1: no such log */
/* The node's log drops all prints until the second call, but no longer than two minutes. */
AA_API void AaSysLogFreezeRuntimeLog(void);
AA_API void AaSysLogUnfreezeRuntimeLog(void);
AA_API char* AaSysLogGetLogFolder(void); /* volume path of the log folder; the caller calls free */

/* Log domains. */
/* Returns 0 registered, 1 already registered, 2 quota exceeded, 3 too small, 4 invalid or failed. */
AA_API u32 AaSysLogRegisterDomainBuffer(u32 domainId, const char* domainName, u32 startupLogSize,
                                        u32 runtimeLogSize);
/* Returns 0 the process now prints into the domain, 1 not registered, 2 it already did. */
AA_API u32 AaSysLogSetLogDomain(u32 domainId);
AA_API u32 AaSysLogGetLogDomainId(void);
AA_API const char* AaSysLogGetLogDomainName(u32 domainId);
AA_API u32 AaSysLogGetStartupLogSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeLogSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeBinSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeType(u32 domainId); /* 1 plain, 2 with a compressed history */
AA_API u32 AaSysLogIsDomainRegisteredInCe(u32 domainId);
AA_API u32 AaSysLogIsDomainRegisteredInEe(u32 domainId);
AA_API u32 AaSysLogGetNumberOfRegisteredDomains(void);
AA_API i32 AaSysLogGetLogDomainLoadLevel(u32 domainId); /* 1 takes all prints, 2 no debug prints,
                                                           3 only errors and VIP, 4 none; -1: no such log */
AA_API u32 AaSysLogGetLogLoadLevel(void);               /* of the current domain; 0 if there is no log yet */
AA_API bool AaSysLogIsPrintAllowed(u32 severity, u32 priority);
AA_API void AaSysLogEnableEuNamePrinting(void);
AA_API void AaSysLogDisableEuNamePrinting(void);
AA_API u32 AaSysLogIsEuNamePrintingEnabled(void);

/* A device that gets the process's prints in the limited print mode. There is at most one. */
typedef struct SAaSysLogDevice {
    char name[128];
    u32 allDomains; /* this and the next two have no effect here; only the logging service uses them */
    u32 countsAsRemote;
    u32 domain;
    i32 (*open)(void* context); /* must be set, but is never called */
    i32 (*close)(void* context);
    i32 (*write)(void* context, u32 length,
                 const char* data); /* returns the bytes taken, -1 closed itself, -2 failed */
    void* context;
} SAaSysLogDevice;

/* Returns 0, -1 when a device is already registered, -2 when a function is missing. */
AA_API i32 AaSysLogSystemRegisterDevice(const SAaSysLogDevice* device);
AA_API i32 AaSysLogSystemUnregisterDevice(const char* name);
AA_API bool AaSysLogSystemIsRegisteredDevice(const char* name);

/* Registers a feature's SYSTEM log on the master node. Returns 0 done (or only sent, unless waitForResponse
   is 1), 1 the feature already has one, 2 invalid or failed, 4 no answer, 5 no master node yet. The "Unsafe"
   call neither waits for the answer nor checks for a master node. */
AA_API u32 AaSysLogRegisterSystemFeatureBuffer(u32 featureId, const char* fileName, u32 logSize, u32 logCount,
                                               u32 waitForResponse);
AA_API u32 AaSysLogRegisterSystemFeatureBufferUnsafe(u32 featureId, const char* fileName, u32 logSize,
                                                     u32 logCount);

/* A feature ring buffer keeps the latest prints of a feature up to severityLevel, even those that never reach
   the log. An ERR print calls onError, or moves the buffer into the log if onError is NULL. The calls return
   0 done, 1 the feature already has a buffer (when dumping: has none), 2 failed. A buffer has at least 512
   bytes. */
typedef void (*TAaSysLogErrorCallback)(void);
AA_API u32 AaSysLogRegisterRingBuffer(u32 featureId, u32 bufferSize, u32 severityLevel,
                                      TAaSysLogErrorCallback onError);
/* Returns 3 and registers nothing if registerIfFeatureFlagSet is 0 and the feature's R&D value is not 0. */
AA_API u32 AaSysLogRegisterRingBufferAndAddToSnapshot(u32 featureId, u32 bufferSize, u32 severityLevel,
                                                      u32 registerIfFeatureFlagSet,
                                                      u32 dumpFeatureBufferOnErr, const char* fileName);
AA_API void AaSysLogUnRegisterRingBuffer(u32 featureId);
AA_API u32 AaSysLogDumpRingBufferToFile(u32 featureId, const char* fileName);
AA_API u32 AaSysLogDumpRingBufferToLog(u32 featureId);

/* These choose where the process's prints go. The service's start and stop
   call them as needed, but never select limited mode. */
AA_API void AaSysLogChangeModeToNormal(void);
AA_API void AaSysLogChangeModeToLimited(void);
AA_API void AaSysLogChangeModeToUnbuffered(void);
AA_API void AaSysLogChangeModeToLinuxOutputMode(void);
AA_API void AaSysLogChangeModeToShutdown(void);

/* Start and stop. Only the start-up service calls these. */
AA_API void AaSysLogInitCeEarly(void);
AA_API void AaSysLogInitEeEarly(void);
AA_API void AaSysLogInitCe(void);
AA_API void AaSysLogInitEe(void);
AA_API void AaSysLogUninitCe(void);
AA_API void AaSysLogUninitEe(void);
AA_API void AaSysLogAddShellCommands(void);

/* Obsolete: these print an error and return 1. */
AA_API u32 AaSysLogConfigure(void);
AA_API u32 AaSysLogRegisterDevice(const void* device, i32 mode);
AA_API u32 AaSysLogUnregisterDevice(const void* device);
AA_API u32 AaSysLogSetOperationMode(i32 mode);

#endif
