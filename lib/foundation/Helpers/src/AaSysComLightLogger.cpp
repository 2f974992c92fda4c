#include "AaSysComLightLogger.h"
#include "AaAssert.h"
#include "AaConfigRad.h"
#include "AaLightPrint.h"
#include "AaRadParameters.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/socket.h>

namespace Helpers::Common {

namespace {

enum State : u32 { Tracking = 1, Active = 2, NameSet = 4, CallbackSet = 8 };

// Sorted by flag, which is also the order of registration.
constexpr SFlagCacheInfo radFlags[] = {
    {Tracking, aaRadKey("AaSysCom"), "AaSysCom"},
    {Tracking, aaRadKey("AaSysComGw"), "AaSysComGw"},
    {Tracking, aaRadKey("AaSysComUser"), "AaSysComUser"},
    {Tracking, aaRadKey("AaSysComLink"), "AaSysComLink"},
    {Tracking, aaRadKey("AaSysComHop"), "AaSysComHop"},
    {Tracking, aaRadKey("AaSysComGwRoute"), "AaSysComGwRoute"},
    {Tracking, aaRadKey("AaSysComNotifList"), "AaSysComNotifList"},
    {Tracking, aaRadKey("AaSysComStats"), "AaSysComStats"},
    {Tracking, aaRadKey("AaRTOSApi"), "AaRTOSApi"},
    {Tracking, aaRadKey("AaSysComGwTcp"), "AaSysComGwTcp"},
    {Tracking, aaRadKey("AaSysComLMsgGW"), "LargeMsgGW"},
    {Tracking, aaRadKey("AaSysComUDSLinkHandler"), "AaSysComUDSLinkHandler"},
    {Tracking, aaRadKey("AaSysComSocketLinkHandler"), "AaSysComSocketLinkHandler"},
    {Tracking, aaRadKey("AaSysComKernelGw"), "AaSysComKernelGw"},
    {Tracking, aaRadKey("PrintAaSysComCommon"), "AaSysComCommon"},
};
constinit auto radCacheInfoTable = std::to_array(radFlags);

// Finds a flag's record without a search, because a debug line that is off must cost almost nothing. With
// this factor each flag gets a different place; if the flags change, find a new factor.
constexpr u32 place(u32 flag)
{
    return flag * 0xCD613E31u >> 26;
}

constexpr auto radCacheMap = [] {
    std::array<u8, 64> map{};
    for (u32 i = 0; i < std::size(radFlags); ++i)
        map[place(radFlags[i].flag)] = u8(i);
    return map;
}();
static_assert(std::ranges::all_of(radFlags, [](const SFlagCacheInfo& info) {
    return radFlags[radCacheMap[place(info.flag)]].flag == info.flag;
}));

std::atomic<bool> flagCacheInitialized{false};

u32 state(const SFlagCacheInfo& info)
{
    return __atomic_load_n(&info.state, __ATOMIC_RELAXED);
}
void setState(SFlagCacheInfo& info, u32 bits)
{
    __atomic_fetch_or(&info.state, bits, __ATOMIC_RELAXED);
}
void clearState(SFlagCacheInfo& info, u32 bits)
{
    __atomic_fetch_and(&info.state, ~bits, __ATOMIC_RELAXED);
}
void setActive(SFlagCacheInfo& info, bool on)
{
    on ? setState(info, Active) : clearState(info, Active);
}

// Inline versions for this library. Exported functions are never inlined, because another library could
// replace them.
inline SFlagCacheInfo* cached(u32 flag)
{
    SFlagCacheInfo& info = radCacheInfoTable[radCacheMap[place(flag)]];
    return info.flag == flag ? &info : nullptr;
}

inline bool active(u32 flag)
{
    const SFlagCacheInfo* info = cached(flag);
    return info && state(*info) & Active;
}

const char* onOff(bool on)
{
    return on ? "enabled" : "disabled";
}

// Formats the caller's text separately, so that a '%' in a name, or truncation, cannot damage its format.
struct Text {
    char text[2048];
    Text(const char* format, va_list arguments) AA_PRINTF(2, 0)
    {
        if (std::vsnprintf(text, sizeof text, format, arguments) < 0)
            text[0] = 0;
    }
};

} // namespace

SFlagCacheInfo* LightLogger::getFlagInfo(u32 flag)
{
    return cached(flag);
}

bool LightLogger::isFlagActive(u32 flag)
{
    return isFlagActive(getFlagInfo(flag));
}
const char* LightLogger::getFlagName(u32 flag)
{
    return getFlagName(getFlagInfo(flag));
}
const char* LightLogger::getFlagName(SFlagCacheInfo* info)
{
    return info ? info->name : nullptr;
}
bool LightLogger::isFlagActive(const SFlagCacheInfo* info)
{
    return info && state(*info) & Active;
}
bool LightLogger::isFlagNameSet(const SFlagCacheInfo* info)
{
    return info && state(*info) & NameSet;
}
bool LightLogger::isFlagCallbackSet(const SFlagCacheInfo* info)
{
    return info && state(*info) & CallbackSet;
}
bool LightLogger::isFlagTrackingSet(const SFlagCacheInfo* info)
{
    return info && state(*info) & Tracking;
}

void LightLogger::print(EAaSysLogSeverityLevel severity, u32 flag, const char* function, const char* format,
                        va_list arguments)
{
    if (severity >= EAaSysLogSeverityLevel_Off)
        return;
    Text text(format, arguments);
    if (flagCacheInitialized.load(std::memory_order_relaxed)) {
        const char* name = getFlagName(flag);
        AaSysLogPrint(severity, "QOX/%s, %s(): %s", name ? name : "QOX_HELPERS", function, text.text);
    } else {
        AaSysLogPrintE(severity, flag, "%s(): %s", function, text.text);
    }
}

void LightLogger::print(EAaSysLogSeverityLevel severity, u32 flag, const char* function,
                        const sockaddr_storage* address, const char* format, va_list arguments)
{
    if (severity >= EAaSysLogSeverityLevel_Off)
        return;
    char host[75];
    if (!getFormattedIpAddr(flag, host, sizeof host, address))
        std::strcpy(host, "- N/A -");
    Text text(format, arguments);
    if (flagCacheInitialized.load(std::memory_order_relaxed)) {
        const char* name = getFlagName(flag);
        AaSysLogPrint(severity, "QOX/%s, %s() (%s): %s", name ? name : "QOX_HELPERS", function, host,
                      text.text);
    } else {
        AaSysLogPrintE(severity, flag, "%s() (%s): %s", function, host, text.text);
    }
}

// The printing functions differ only in severity and condition.
#define FORWARD(severity, ...)                                                                               \
    va_list arguments;                                                                                       \
    va_start(arguments, format);                                                                             \
    print(severity, flag, function, __VA_ARGS__, arguments);                                                 \
    va_end(arguments)

void LightLogger::printDebug(u32 flag, const char* function, const char* format, ...)
{
    if (!active(flag) || !function || !format)
        return;
    FORWARD(Dbg, format);
}

void LightLogger::printInfo(u32 flag, const char* function, const char* format, ...)
{
    if (!function || !format)
        return;
    FORWARD(Inf, format);
}

void LightLogger::printWarning(u32 flag, const char* function, const char* format, ...)
{
    if (!function || !format)
        return;
    FORWARD(Wrn, format);
}

void LightLogger::printError(u32 flag, const char* function, const char* format, ...)
{
    if (!function || !format)
        return;
    FORWARD(Err, format);
}

void LightLogger::printDebug(u32 flag, const char* function, const sockaddr_storage* address,
                             const char* format, ...)
{
    if (!active(flag) || !function || !address || !format)
        return;
    FORWARD(Dbg, address, format);
}

void LightLogger::printInfo(u32 flag, const char* function, const sockaddr_storage* address,
                            const char* format, ...)
{
    if (!function || !address || !format)
        return;
    FORWARD(Inf, address, format);
}

void LightLogger::printWarning(u32 flag, const char* function, const sockaddr_storage* address,
                               const char* format, ...)
{
    if (!function || !address || !format)
        return;
    FORWARD(Wrn, address, format);
}

void LightLogger::printError(u32 flag, const char* function, const sockaddr_storage* address,
                             const char* format, ...)
{
    if (!function || !address || !format)
        return;
    FORWARD(Err, address, format);
}

bool LightLogger::getFormattedIpAddr(u32 flag, char* buffer, long size, const sockaddr_storage* address)
{
    char host[46];
    int result = getnameinfo(reinterpret_cast<const sockaddr*>(address), sizeof *address, host, sizeof host,
                             nullptr, 0, NI_NUMERICHOST);
    if (result != 0) {
        printWarning(flag, __func__, "getnameinfo() failed! %d %s", result, gai_strerror(result));
        return false;
    }
    char* zone = std::strchr(host, '%');
    if (zone)
        *zone = '@';
    if (address->ss_family == AF_INET) {
        auto& v4 = reinterpret_cast<const sockaddr_in&>(*address);
        std::snprintf(buffer, size_t(size), "<QOXMCU_65>%s</QOXMCU_65>:%d", host, ntohs(v4.sin_port));
        return true;
    }
    if (address->ss_family == AF_INET6) {
        auto& v6 = reinterpret_cast<const sockaddr_in6&>(*address);
        if (zone)
            std::snprintf(buffer, size_t(size), "[<QOXMCU_65>%s</QOXMCU_65>]:%d", host, ntohs(v6.sin6_port));
        else
            std::snprintf(buffer, size_t(size), "[<QOXMCU_65>%s</QOXMCU_65>@%d]:%d", host,
                          int(v6.sin6_scope_id), ntohs(v6.sin6_port));
        return true;
    }
    printWarning(flag, __func__, "Invalid family %d.", address->ss_family);
    return false;
}

bool LightLogger::validate()
{
    for (const SFlagCacheInfo& info : radCacheInfoTable)
        if (getFlagInfo(info.flag) != &info)
            AaErrorAssertion("it ->first == radCacheInfoTable[it ->second].flag", __FILE_NAME__, __LINE__);
    return true;
}

void LightLogger::clearCache(bool early)
{
    for (SFlagCacheInfo& info : radCacheInfoTable) {
        if (!early && state(info) & CallbackSet) {
            i32 status = AaConfigRadFlagUnregister(info.flag, radFlagUpdateCallback);
            if (status != 0)
                AaSysLogPrint(Wrn,
                              "QOX/Helpers, %s(): failed to unregister callback for 0x%x flag, status = %d",
                              __func__, info.flag, status);
        }
        clearState(info, ~u32(Tracking));
    }
}

void LightLogger::init(bool early)
{
    if (!flagCacheInitialized.exchange(true)) {
        validate();
        clearCache(early);
    }
    if (!early)
        for (const SFlagCacheInfo& info : radCacheInfoTable)
            registerFlag(info.flag);
}

bool LightLogger::registerFlag(u32 flag)
{
    SFlagCacheInfo* info = getFlagInfo(flag);
    if (!info) {
        AaSysLogPrint(Wrn, "QOX/Helpers, %s: could not get cache info for flag 0x%x!", __func__, flag);
        return false;
    }
    if (!isFlagNameSet(info)) {
        if (const char* name = AaConfigRadGetTagString(flag)) {
            std::snprintf(info->name, sizeof info->name, "%s", name);
            setState(*info, NameSet);
        } else {
            AaSysLogPrint(Inf, "QOX/Helpers, %s: could not get the name of 0x%x flag.", __func__, flag);
        }
    }
    if (isFlagTrackingSet(info) && !isFlagCallbackSet(info)) {
        i32 status = AaConfigRadFlagRegister(flag, radFlagUpdateCallback);
        if (status == 0)
            setState(*info, CallbackSet);
        else
            AaSysLogPrint(Wrn, "QOX/Helpers, %s(): failed to register callback for 0x%x flag, status = %d",
                          __func__, flag, status);
        // The value may change in between: repeat until it is the same before and after the state is set.
        for (bool on = AaConfigRadGetValue(flag) != 0, again = true; again;) {
            setActive(*info, on);
            bool now = AaConfigRadGetValue(flag) != 0;
            again = now != on;
            on = now;
        }
    }
    AaSysLogPrint(Dbg,
                  "QOX/Helpers, %s(): flag=0x%x name='%s' registered for caching with state='%s', callback "
                  "is set='%s'.",
                  __func__, flag, info->name, onOff(isFlagActive(info)), onOff(isFlagCallbackSet(info)));
    return true;
}

void LightLogger::radFlagUpdateCallback(u32 flag, u32 value)
{
    SFlagCacheInfo* info = getFlagInfo(flag);
    if (!info)
        return;
    AaSysLogPrint(Inf, "QOX/Helpers, %s(): state of flag=0x%x in cache is changed from '%s' to '%s'.",
                  __func__, flag, onOff(isFlagActive(info)), onOff(value != 0));
    setActive(*info, value != 0);
}

void printC(EAaSysLogSeverityLevel severity, u32 flag, const char* function, const char* format,
            va_list arguments)
{
    LightLogger::print(severity, flag, function, format, arguments);
}

void printC(EAaSysLogSeverityLevel severity, u32 flag, const char* function, const sockaddr_storage* address,
            const char* format, va_list arguments)
{
    LightLogger::print(severity, flag, function, address, format, arguments);
}

} // namespace Helpers::Common

using Helpers::Common::LightLogger;

// The address may be NULL here.
#define FORWARD_FLAT(severity, flag)                                                                         \
    va_list arguments;                                                                                       \
    va_start(arguments, format);                                                                             \
    if (address)                                                                                             \
        LightLogger::print(severity, flag, function, address, format, arguments);                            \
    else                                                                                                     \
        LightLogger::print(severity, flag, function, format, arguments);                                     \
    va_end(arguments)

void LightLoggerLogDebug(u32 flag, const char* function, const sockaddr_storage* address, const char* format,
                         ...)
{
    if (Helpers::Common::flagCacheInitialized.load(std::memory_order_relaxed) &&
        !Helpers::Common::active(flag))
        return;
    FORWARD_FLAT(Dbg, flag);
}

void LightLoggerLogInfo(u32 flag, const char* function, const sockaddr_storage* address, const char* format,
                        ...)
{
    FORWARD_FLAT(Inf, flag);
}

void LightLoggerLogWarning(u32 flag, const char* function, const sockaddr_storage* address,
                           const char* format, ...)
{
    FORWARD_FLAT(Wrn, flag);
}

void LightLoggerLogError(u32 flag, const char* function, const sockaddr_storage* address, const char* format,
                         ...)
{
    FORWARD_FLAT(Err, flag);
}

bool LightLoggerIsFlagActive(u32 flag)
{
    return LightLogger::isFlagActive(flag);
}
void LightLoggerEarlyRegister()
{
    LightLogger::init(true);
}
void LightLoggerRegister()
{
    LightLogger::init(false);
}

bool AaLightPrint::isOn() const
{
    if (Helpers::Common::flagCacheInitialized.load(std::memory_order_relaxed))
        if (const SFlagCacheInfo* info = Helpers::Common::cached(featureId))
            return Helpers::Common::state(*info) & Helpers::Common::Active;
    return AaConfigRadGetValue(featureId) != 0;
}

void AaFunctionPrint::dbg(const char* format, ...) const
{
    if (!AaLightPrint{featureId}.isOn())
        return;
    FORWARD_FLAT(Dbg, featureId);
}

void AaFunctionPrint::inf(const char* format, ...) const
{
    FORWARD_FLAT(Inf, featureId);
}

void AaFunctionPrint::wrn(const char* format, ...) const
{
    FORWARD_FLAT(Wrn, featureId);
}

void AaFunctionPrint::err(const char* format, ...) const
{
    FORWARD_FLAT(Err, featureId);
}

void AaFunctionPrint::operator()(EAaSysLogSeverityLevel severity, const char* format, ...) const
{
    if (severity == Dbg && !AaLightPrint{featureId}.isOn())
        return;
    FORWARD_FLAT(severity, featureId);
}
