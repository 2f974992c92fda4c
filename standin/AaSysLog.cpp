// Log domains, print modes and start-up of the logging service until they are there. Printing itself works.
#include "AaSysLog.h"
#include <cstdlib>
#include <cstring>

#define WEAK __attribute__((weak))

WEAK void AaSysLogPrintS(EAaSysLogSeverityLevel severity, u32 featureId, const char*, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AaSysLogVPrintE(severity, featureId, format, arguments);
    va_end(arguments);
}
WEAK void AaSysLogPrintP0LinuxListener(EAaSysLogSeverityLevel, u32, const char*, u32) {}
WEAK void AaSysLogPrintLinuxListener(EAaSysLogSeverityLevel, u32, u32, const char*, const char*, u32) {}
WEAK void AaSysLogPrintI(EAaSysLogSeverityLevel, const char*, ...) {}
WEAK void AaSysLogSystemPrint(EAaSysLogSystemSeverity, u32, const char*, ...) {}
WEAK u32 AaSysLogGetInputLevel(void) { return EAaSysLogSeverityLevel_Dbg; }
WEAK u32 AaSysLogGetLogUtilization(void) { return 0; }
WEAK i32 AaSysLogGetLogDomainUtilization(u32) { return -1; }
WEAK void AaSysLogFreezeRuntimeLog(void) {}
WEAK void AaSysLogUnfreezeRuntimeLog(void) {}
WEAK char* AaSysLogGetLogFolder(void) { return strdup("/ram/aasyslog/"); }
WEAK u32 AaSysLogRegisterDomainBuffer(u32, const char*, u32, u32) { return 4; }
WEAK u32 AaSysLogSetLogDomain(u32) { return 1; }
WEAK u32 AaSysLogGetLogDomainId(void) { return AASYSLOG_DOMAIN_COUNT; }
WEAK const char* AaSysLogGetLogDomainName(u32) { return ""; }
WEAK u32 AaSysLogGetStartupLogSize(u32) { return 0; }
WEAK u32 AaSysLogGetRuntimeLogSize(u32) { return 0; }
WEAK u32 AaSysLogGetRuntimeBinSize(u32) { return 0; }
WEAK u32 AaSysLogGetRuntimeType(u32) { return 0; }
WEAK u32 AaSysLogIsDomainRegisteredInCe(u32) { return 0; }
WEAK u32 AaSysLogIsDomainRegisteredInEe(u32) { return 0; }
WEAK u32 AaSysLogGetNumberOfRegisteredDomains(void) { return 1; }
WEAK i32 AaSysLogGetLogDomainLoadLevel(u32) { return -1; }
WEAK i32 AaSysLogGetLogLoadLevel(void) { return 1; }
WEAK bool AaSysLogIsPrintAllowed(u32, u32) { return false; }
WEAK void AaSysLogEnableEuNamePrinting(void) {}
WEAK void AaSysLogDisableEuNamePrinting(void) {}
WEAK u32 AaSysLogIsEuNamePrintingEnabled(void) { return 0; }
WEAK i32 AaSysLogSystemRegisterDevice(const SAaSysLogDevice*) { return -2; }
WEAK i32 AaSysLogSystemUnregisterDevice(const char*) { return -1; }
WEAK bool AaSysLogSystemIsRegisteredDevice(const char*) { return false; }
WEAK u32 AaSysLogRegisterSystemFeatureBuffer(u32, const char*, u32, u32, u32) { return 5; }
WEAK u32 AaSysLogRegisterSystemFeatureBufferUnsafe(u32, const char*, u32, u32) { return 4; }
WEAK void AaSysLogChangeModeToNormal(void) {}
WEAK void AaSysLogChangeModeToLimited(void) {}
WEAK void AaSysLogChangeModeToUnbuffered(void) {}
WEAK void AaSysLogChangeModeToLinuxOutputMode(void) {}
WEAK void AaSysLogChangeModeToShutdown(void) {}
WEAK void AaSysLogInitCeEarly(void) {}
WEAK void AaSysLogInitEeEarly(void) {}
WEAK void AaSysLogInitCe(void) {}
WEAK void AaSysLogInitEe(void) {}
WEAK void AaSysLogUninitCe(void) {}
WEAK void AaSysLogUninitEe(void) {}
WEAK void AaSysLogAddShellCommands(void) {}
WEAK u32 AaSysLogConfigure(void) { return 1; }
WEAK u32 AaSysLogRegisterDevice(const void*, i32) { return 1; }
WEAK u32 AaSysLogUnregisterDevice(const void*) { return 1; }
WEAK u32 AaSysLogSetOperationMode(i32) { return 1; }
