/* Printing, log domains and feature ring buffers. A print never fails towards its caller and may be made from
   any thread, at any time: before any other service is up, in a signal handler, at exit. */
#ifndef AA_SYSLOG_H
#define AA_SYSLOG_H

#include "AaBase.h"
#include <stdarg.h>
#ifndef __cplusplus
#include <stdbool.h>
#endif

typedef enum EAaSysLogSeverityLevel {
    EAaSysLogSeverityLevel_Dbg = 1, /* kept only while the feature's R&D parameter is not 0 */
    EAaSysLogSeverityLevel_Inf = 2,
    EAaSysLogSeverityLevel_Wrn = 3,
    EAaSysLogSeverityLevel_Err = 4,
    EAaSysLogSeverityLevel_Vip = 5,
    EAaSysLogSeverityLevel_Off = 6 /* as a filter level only: nothing passes */
} EAaSysLogSeverityLevel;

typedef enum EAaSysLogSystemSeverity {
    EAaSysLogSystemSeverity_Inf = 0,
    EAaSysLogSystemSeverity_Err = 1
} EAaSysLogSystemSeverity;

/* Log domains: 0 is "DEFAULT", 11 the system's own, 12 collects while a snapshot is taken. */
#define AASYSLOG_DOMAIN_COUNT 33
#define AASYSLOG_DOMAIN_DEFAULT 0
#define AASYSLOG_DOMAIN_SYSTEM 11
#define AASYSLOG_DOMAIN_SNAPSHOT 12
#define AASYSLOG_MAX_DOMAIN_NAME_LENGTH 30 /* with its NUL */

/* Prints under a feature id: the key of the feature's own R&D parameter, whose domain and name begin the
 * text. */
AA_API void AaSysLogPrintE(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);
AA_API void AaSysLogVPrintE(u32 severity, u32 featureId, const char* format, va_list arguments)
    AA_PRINTF(3, 0);
/* The same, giving up after timeout ms when the log is locked. */
AA_API void AaSysLogPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format, ...)
    AA_PRINTF(4, 5);
AA_API void AaSysLogVPrintETmo(u32 severity, u32 featureId, u32 timeout, const char* format,
                               va_list arguments) AA_PRINTF(4, 0);
/* For code that runs inside a print: kept up to five levels deep, where other prints are dropped. */
AA_API void AaSysLogPrintInternal(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);
/* Kept when severity >= the low half of the feature's R&D value; priority replaces the severity's own (1 to
 * 3). */
AA_API void AaSysLogPrintL(u32 severity, u32 featureId, u32 priority, const char* format, ...)
    AA_PRINTF(4, 5);
AA_API void AaSysLogVPrintL(u32 severity, u32 featureId, u32 priority, const char* format, va_list arguments)
    AA_PRINTF(4, 0);
/* A debug print is kept when the feature's R&D value is not 0 and not above level. */
AA_API void AaSysLogPrintF(u32 severity, u32 featureId, u32 level, const char* format, ...) AA_PRINTF(4, 5);
/* A debug print is kept when the feature's R&D value has a bit of mask. */
AA_API void AaSysLogPrintM(u32 severity, u32 featureId, u32 mask, const char* format, ...) AA_PRINTF(4, 5);
/* Also to the Linux system log, as ident. */
AA_API void AaSysLogPrintS(u32 severity, u32 featureId, const char* ident, const char* format, ...)
    AA_PRINTF(4, 5);

/* Prints without a feature. */
AA_API void AaSysLogPrint(u32 severity, const char* format, ...) AA_PRINTF(2, 3);
AA_API void AaSysLogVPrint(u32 severity, const char* format, va_list arguments) AA_PRINTF(2, 0);
AA_API void AaSysLogPrintD(u32 severity, i32 line, const char* file, const char* format, ...) AA_PRINTF(4, 5);
/* The text, then size bytes from address in hexadecimal, 16 to a print. */
AA_API void AaSysLogPrintHD(u32 severity, const void* address, u32 size, const char* format, ...)
    AA_PRINTF(4, 5);
/* The text with up to two hexadecimal values; count -1 prints value2 alone. Nothing is formatted. */
AA_API void AaSysLogPrintPmax2(u32 severity, const char* text, i32 count, u32 value1, u32 value2);
/* A ready text of length bytes. */
AA_API void AaSysLogPrintP0(u32 severity, const char* text, u32 length);
AA_API void AaSysLogPrintP0LinuxListener(u32 severity, u32 featureId, const char* text, u32 length);
AA_API void AaSysLogPrintLinuxListener(u32 severity, u32 logDomain, u32 featureId, const char* domainName,
                                       const char* text, u32 length);

/* Through a message to the logging service, never through the log's memory. */
AA_API void AaSysLogPrintI(u32 severity, const char* format, ...) AA_PRINTF(2, 3);
/* One line of the feature's SYSTEM log on the master node; severity is an EAaSysLogSystemSeverity.
   While the message pool is down to its reserve, the line goes to the process's own log instead. */
AA_API void AaSysLogSystemPrint(u32 severity, u32 featureId, const char* format, ...) AA_PRINTF(3, 4);

AA_API u32 AaSysLogGetInputLevel(void);
AA_API u32 AaSysLogGetLogUtilization(void); /* percent of the current domain's log; 0 before there is one */
AA_API i32 AaSysLogGetLogDomainUtilization(u32 logDomain); /* -1: no such log */
AA_API void AaSysLogFreezeRuntimeLog(void);
AA_API void AaSysLogUnfreezeRuntimeLog(void);
AA_API char* AaSysLogGetLogFolder(void); /* volume path of the log folder; the caller calls free */

/* Log domains. */
/* 0 registered, 1 was registered before, 2 quota exceeded, 3 too small, 4 invalid or reserved id. */
AA_API u32 AaSysLogRegisterDomainBuffer(u32 domainId, const char* domainName, u32 startupLogSize,
                                        u32 runtimeLogSize);
/* 0 the process now prints into the domain, 1 not registered, 2 it did so already. */
AA_API u32 AaSysLogSetLogDomain(u32 domainId);
AA_API u32 AaSysLogGetLogDomainId(void);
AA_API const char* AaSysLogGetLogDomainName(u32 domainId);
AA_API u32 AaSysLogGetStartupLogSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeLogSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeBinSize(u32 domainId);
AA_API u32 AaSysLogGetRuntimeType(u32 domainId);
AA_API u32 AaSysLogIsDomainRegisteredInCe(u32 domainId);
AA_API u32 AaSysLogIsDomainRegisteredInEe(u32 domainId);
AA_API u32 AaSysLogGetNumberOfRegisteredDomains(void);
AA_API i32 AaSysLogGetLogDomainLoadLevel(u32 domainId); /* 1 to 4, -1: no such log */
AA_API u32 AaSysLogGetLogLoadLevel(void);               /* 0 before there is a log */
AA_API bool AaSysLogIsPrintAllowed(u32 severity, u32 priority);
AA_API void AaSysLogEnableEuNamePrinting(void);
AA_API void AaSysLogDisableEuNamePrinting(void);
AA_API u32 AaSysLogIsEuNamePrintingEnabled(void);

/* The one output device of the limited print mode. */
typedef struct SAaSysLogDevice {
    char name[128];
    u32 allDomains;
    u32 countsAsRemote;
    u32 domain;                 /* the one it takes when allDomains is 0 */
    i32 (*open)(void* context); /* has to be there, and is not called */
    i32 (*close)(void* context);
    i32 (*write)(void* context, u32 length,
                 const char* data); /* bytes taken, -1 closed itself, -2 device failed */
    void* context;
} SAaSysLogDevice;

/* 0, -1 when there is one already, -2 when a function is missing. */
AA_API i32 AaSysLogSystemRegisterDevice(const SAaSysLogDevice* device);
AA_API i32 AaSysLogSystemUnregisterDevice(const char* name);
AA_API bool AaSysLogSystemIsRegisteredDevice(const char* name);

/* SYSTEM log of a feature on the master node: 0 done (or sent, without waiting), 2 invalid, 4 no answer, 5 no
   master node yet, else the master's status. Unsafe neither waits nor asks for the master node. */
AA_API u32 AaSysLogRegisterSystemFeatureBuffer(u32 featureId, const char* fileName, u32 logSize, u32 logCount,
                                               u32 waitForResponse);
AA_API u32 AaSysLogRegisterSystemFeatureBufferUnsafe(u32 featureId, const char* fileName, u32 logSize,
                                                     u32 logCount);

/* Feature ring buffers: the latest prints of a feature, also those that never reach the log. An ERR print
   calls onError, or copies the buffer into the log when that is NULL. 0 done, 1 the feature has one (a dump:
   has none), 2 failed. A buffer has at least 512 bytes. */
typedef void (*TAaSysLogErrorCallback)(void);
AA_API u32 AaSysLogRegisterRingBuffer(u32 featureId, u32 bufferSize, u32 severityLevel,
                                      TAaSysLogErrorCallback onError);
AA_API u32 AaSysLogRegisterRingBufferAndAddToSnapshot(u32 featureId, u32 bufferSize, u32 severityLevel,
                                                      u32 registerIfFeatureFlagSet,
                                                      u32 dumpFeatureBufferOnErr, const char* fileName);
AA_API void AaSysLogUnRegisterRingBuffer(u32 featureId);
AA_API u32 AaSysLogDumpRingBufferToFile(u32 featureId, const char* fileName);
AA_API u32 AaSysLogDumpRingBufferToLog(u32 featureId);

/* Where the process's prints go. Start and stop choose; limited mode is entered by this call only. */
AA_API void AaSysLogChangeModeToNormal(void);
AA_API void AaSysLogChangeModeToLimited(void);
AA_API void AaSysLogChangeModeToUnbuffered(void);
AA_API void AaSysLogChangeModeToLinuxOutputMode(void);
AA_API void AaSysLogChangeModeToShutdown(void);

/* Start and stop, called by the start-up service only. */
AA_API void AaSysLogInitCeEarly(void);
AA_API void AaSysLogInitEeEarly(void);
AA_API void AaSysLogInitCe(void);
AA_API void AaSysLogInitEe(void);
AA_API void AaSysLogUninitCe(void);
AA_API void AaSysLogUninitEe(void);
AA_API void AaSysLogAddShellCommands(void);

/* Obsolete: they print an error and return 1. */
AA_API u32 AaSysLogConfigure(void);
AA_API u32 AaSysLogRegisterDevice(const void* device, i32 mode);
AA_API u32 AaSysLogUnregisterDevice(const void* device);
AA_API u32 AaSysLogSetOperationMode(i32 mode);

#endif
