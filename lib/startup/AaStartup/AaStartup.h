/* Brings every service of the library up and down, in the node's daemon (CE) and in each application (EE). */
#ifndef AA_STARTUP_H
#define AA_STARTUP_H

#include "AaStartupMode.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* Start code of a process. The configuration service's early step comes first (AaConfigCeEarlyStartup or
   AaConfigEarlyStartup), then the hooks and the entry point of the process's kind:
     CE: QoxEarlyConfiguration, QoxCePreConfiguration, AaStartupCeStartup, QoxCePostConfiguration
     EE: QoxEarlyConfiguration, QoxEePreConfiguration, AaStartupEeStartup, QoxEePostConfiguration
   and at the end of an EE: AaStartupEeShutdown, QoxEeShutdown. */
AA_API u32 AaStartupCeStartup(void);
AA_API u32 AaStartupEeStartup(void);
AA_API u32 AaStartupEeStartupWithoutNotification(void);
AA_API u32 AaStartupEarlyStartup(void);
AA_API u32 AaStartupEeEarlyStartup(void);
AA_API u32 AaStartupCeShutdown(void);
AA_API u32 AaStartupEeShutdown(void);

AA_API void QoxEarlyConfiguration(void);
AA_API void QoxCePreConfiguration(void);
AA_API void QoxCePostConfiguration(void);
AA_API void QoxCeShutdown(void);
AA_API void QoxEePreConfiguration(void);
AA_API void QoxEePostConfiguration(void);
AA_API void QoxEeShutdown(void);

/* Functions an application wants called before its services stop, the last registered first, at most 32.
   0 registered, 1 not in a started EE, 2 NULL, 3 too many, 4 failed. */
typedef void (*TAaStartupAtEeShutdownFunction)(void);
AA_API u32 AaStartupAtEeShutdown(TAaStartupAtEeShutdownFunction function);
/* A signal then calls the registered functions only and leaves the process running. 0 accepted, 1 refused. */
AA_API u32 AaStartupDisableQOXShutdownInSignalHandler(void);
AA_API i32 AaStartupGetEeShutdownSignalTriggered(void);

/* Records how long a start-up phase took: 0 early configuration, 1 services, 2 post start-up. */
AA_API void AaStartupPrintStartupTime(u64 ticks, u32 phase);
/* Gives the calling EU the core mask of a u32 tag. The previous mask, 0 when nothing was changed. */
AA_API u32 AaStartupSetCpuAffinityMaskFromTag(const char* tagName);
AA_API void AaStartupTryRegisterTbtsQoxTest(void** handle);
AA_API void AaStartupVerifyAppVersionString(const char* appVersionString, const char* appName);
AA_API void AaStartupNotifySystemReady(void);
AA_API void AaStartupConfigListener(const char* name, const void* value, u32 length);

/* "@(#)'<release> so <build date>'" */
AA_API const char* QOX_LIB_VERSION_STRING;
AA_API void* handle_libQOX_SCT;

/* Starts the applications of an application definition file. 1 when all were started. */
AA_API u32 AaStartupFromFile(const char* fileName);

#endif
