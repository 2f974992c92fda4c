/* Log lines of the message transport and the message service. Each process keeps a table of the R&D flags
   that switch debug lines, so a debug line that is off costs only a few nanoseconds. */
#ifndef AA_SYSCOM_LIGHT_LOGGER_H
#define AA_SYSCOM_LIGHT_LOGGER_H

#include "AaBase.h"
#include "AaSysLog.h"
#include <stdbool.h>

struct sockaddr_storage;

/* If there is an address, the line contains it, marked as personal data. Until the table is initialised, the
   logging service filters the debug lines. */
AA_API void LightLoggerLogDebug(u32 flag, const char* function, const struct sockaddr_storage* address,
                                const char* format, ...) AA_PRINTF(4, 5);
AA_API void LightLoggerLogInfo(u32 flag, const char* function, const struct sockaddr_storage* address,
                               const char* format, ...) AA_PRINTF(4, 5);
AA_API void LightLoggerLogWarning(u32 flag, const char* function, const struct sockaddr_storage* address,
                                  const char* format, ...) AA_PRINTF(4, 5);
AA_API void LightLoggerLogError(u32 flag, const char* function, const struct sockaddr_storage* address,
                                const char* format, ...) AA_PRINTF(4, 5);
AA_API bool LightLoggerIsFlagActive(u32 flag);
/* EarlyRegister switches the line format on. Register also follows the flags' values from now on. */
AA_API void LightLoggerEarlyRegister(void);
AA_API void LightLoggerRegister(void);

#ifdef __cplusplus
#include <cstdarg>

struct SFlagCacheInfo {
    u32 state; // 1 tracking, 2 active, 4 name set, 8 callback set; changed atomically
    u32 flag;
    char name[34];
};

namespace Helpers::Common {

class AA_CLASS LightLogger {
public:
    static void printDebug(u32 flag, const char* function, const char* format, ...) AA_PRINTF(3, 4);
    static void printInfo(u32 flag, const char* function, const char* format, ...) AA_PRINTF(3, 4);
    static void printWarning(u32 flag, const char* function, const char* format, ...) AA_PRINTF(3, 4);
    static void printError(u32 flag, const char* function, const char* format, ...) AA_PRINTF(3, 4);
    static void printDebug(u32 flag, const char* function, const sockaddr_storage* address,
                           const char* format, ...) AA_PRINTF(4, 5);
    static void printInfo(u32 flag, const char* function, const sockaddr_storage* address, const char* format,
                          ...) AA_PRINTF(4, 5);
    static void printWarning(u32 flag, const char* function, const sockaddr_storage* address,
                             const char* format, ...) AA_PRINTF(4, 5);
    static void printError(u32 flag, const char* function, const sockaddr_storage* address,
                           const char* format, ...) AA_PRINTF(4, 5);
    static void print(EAaSysLogSeverityLevel severity, u32 flag, const char* function, const char* format,
                      va_list arguments) AA_PRINTF(4, 0);
    static void print(EAaSysLogSeverityLevel severity, u32 flag, const char* function,
                      const sockaddr_storage* address, const char* format, va_list arguments) AA_PRINTF(5, 0);
    static bool getFormattedIpAddr(u32 flag, char* buffer, long size, const sockaddr_storage* address);

    static bool isFlagActive(u32 flag);
    static SFlagCacheInfo* getFlagInfo(u32 flag); // NULL if the flag is not in the table
    static const char* getFlagName(u32 flag);
    static const char* getFlagName(SFlagCacheInfo* info);
    static bool isFlagActive(const SFlagCacheInfo* info);
    static bool isFlagNameSet(const SFlagCacheInfo* info);
    static bool isFlagCallbackSet(const SFlagCacheInfo* info);
    static bool isFlagTrackingSet(const SFlagCacheInfo* info);

    static bool registerFlag(u32 flag);
    static void radFlagUpdateCallback(u32 flag, u32 value);
    static void clearCache(bool early);
    static bool validate();
    static void init(bool early);
};

AA_CLASS void printC(EAaSysLogSeverityLevel severity, u32 flag, const char* function, const char* format,
                     va_list arguments) AA_PRINTF(4, 0);
AA_CLASS void printC(EAaSysLogSeverityLevel severity, u32 flag, const char* function,
                     const sockaddr_storage* address, const char* format, va_list arguments) AA_PRINTF(5, 0);

} // namespace Helpers::Common
#endif

#endif
