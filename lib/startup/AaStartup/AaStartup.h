/* Starts and stops all services of the library, in the node's daemon (CE) and in each application (EE). */
#ifndef AA_STARTUP_H
#define AA_STARTUP_H

#include "AaStartupMode.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* A process calls these functions in this order:
     CE: AaConfigCeEarlyStartup, QoxEarlyConfiguration, QoxCePreConfiguration, AaStartupCeStartup,
         QoxCePostConfiguration
     EE: AaConfigEarlyStartup, QoxEarlyConfiguration, QoxEePreConfiguration, AaStartupEeStartup,
         QoxEePostConfiguration; at its end AaStartupEeShutdown, QoxEeShutdown
   For an application, "QoxApplication.h" does this. A signal stops the CE. */
AA_API u32 AaStartupCeStartup(void);
AA_API u32 AaStartupEeStartup(void);
AA_API u32 AaStartupEeStartupWithoutNotification(void); /* the daemon is not notified of the application */
AA_API u32 AaStartupEarlyStartup(void);                 /* does nothing */
AA_API u32 AaStartupEeEarlyStartup(void);               /* does nothing */
AA_API u32 AaStartupCeShutdown(void);                   /* only releases the test plug-in */
AA_API u32 AaStartupEeShutdown(void);

AA_API void QoxEarlyConfiguration(void);
AA_API void QoxCePreConfiguration(void);
AA_API void QoxCePostConfiguration(void);
AA_API void QoxCeShutdown(void);
AA_API void QoxEePreConfiguration(void);
AA_API void QoxEePostConfiguration(void);
AA_API void QoxEeShutdown(void);

/* Registers a function that is called before the application's services stop. The function registered last is
   called first. Returns 0 registered, 1 not in a started application, 2 NULL, 3 more than 32. */
typedef void (*TAaStartupAtEeShutdownFunction)(void);
AA_API u32 AaStartupAtEeShutdown(TAaStartupAtEeShutdownFunction function);
/* After this call, SIGINT and SIGTERM only call the registered functions; the services and the process go on.
   Returns 0, or 1 in the CE or after such a signal. */
AA_API u32 AaStartupDisableQOXShutdownInSignalHandler(void);
AA_API i32 AaStartupGetEeShutdownSignalTriggered(void); /* 1 after SIGINT or SIGTERM */

/* Records how long a start-up phase took: 0 early configuration, 1 services, 2 post start-up. */
AA_API void AaStartupPrintStartupTime(u64 ticks, u32 phase);
/* Sets the calling EU's core mask to the value of a u32 tag. Returns the previous mask, or 0 if nothing was
   changed. */
AA_API u32 AaStartupSetCpuAffinityMaskFromTag(const char* tagName);
/* Loads the test plug-in libQOX_SCT.so. *handle is NULL if there is none. */
AA_API void AaStartupTryRegisterTbtsQoxTest(void** handle);
/* Makes a non-fatal report if the application was built for another release of the library. */
AA_API void AaStartupVerifyAppVersionString(const char* appVersionString, const char* appName);
AA_API void AaStartupNotifySystemReady(void);
/* Observer of the tag that makes this node the master. */
AA_API void AaStartupConfigListener(const char* name, const void* value, u32 length);

/* "@(#)'<release> so <build date>'" */
AA_API const char* QOX_LIB_VERSION_STRING;
AA_API void* handle_libQOX_SCT;

/* Starts the applications of an application definition file ("AaStartupAppDef.h"). Returns 1, or 0 if the
   file is missing or damaged, a tag was not set in time, or the node stops. */
AA_API u32 AaStartupFromFile(const char* fileName);

#endif
