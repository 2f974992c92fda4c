// SysCom's prints, and the checks that print.
#pragma once
#include "AaLightPrint.h"
#include "AaSysComMsg.h"

constexpr AaLightPrint print{aaRadKey("AaSysCom")};
constexpr AaLightPrint userPrint{aaRadKey("AaSysComUser")};
constexpr AaLightPrint hopPrint{aaRadKey("AaSysComHop")};
constexpr AaLightPrint queuePrint{aaRadKey("AaSysComNotifList")};
constexpr AaLightPrint endianPrint{aaRadKey("AaSysComEndian4Divisible")};

inline bool sysComHasMessage(const void* message, const char* function)
{
    if (message) [[likely]]
        return true;
    print.wrn("%s: message is NULL", function);
    return false;
}

// False for the ids of gateway records, which are never treated as large messages.
inline bool sysComMayBeLarge(u16 id, const char* function)
{
    if (!aaSysComIsForeign(id))
        return true;
    print.err("%s(): message id 0x%04X is reserved, no large message can have it", function, id);
    return false;
}
