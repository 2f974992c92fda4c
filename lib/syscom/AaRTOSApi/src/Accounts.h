// The side of the accounts that the pool uses.
#pragma once
#include "AaRTOSAccounts.h"
#include "AaRTOSApi.h"
#include "Lists.h"

namespace AaRtos {

constexpr u32 accountCount = 4096;
extern Account* rtos_accounts;

// In Message::home: so a release looks at one word only.
constexpr u16 chargedHome = 0x8000;
inline bool isCharged(const Message& message)
{
    return message.home & chargedHome;
}
void giveBack(Message& message); // taken by its node

} // namespace AaRtos
