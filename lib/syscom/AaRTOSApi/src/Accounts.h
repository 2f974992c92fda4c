// The side of the accounts that the pool uses.
#pragma once
#include "AaRTOSAccounts.h"
#include "Lists.h"

namespace AaRtos {

// Message::home, from its lowest bit: the shelf; whether the end of the block tells what the message takes of
// the pool of payloads; the account, 0 for none.
constexpr u32 payloadBit = shelfCount, accountShift = 7, accountCount = 1 << (16 - accountShift);
static_assert(payloadBit << 1 == 1 << accountShift);

extern Account* rtos_accounts;

inline bool isCharged(const Message& message)
{
    return message.home >> accountShift != 0;
}
// For a message that is freed: its node has taken it.
void returnCharge(Message& message);

} // namespace AaRtos
