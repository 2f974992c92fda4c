#include "Accounts.h"
#include "AaSysTime.h"

namespace AaRtos {

constexpr u32 chunk = 1 << 16;

Account& accountOf(u16 node)
{
    return rtos_accounts[node % accountCount];
}

bool isCharged(const void* message)
{
    return isCharged(*messageOf(message));
}

// The mark comes first, and goes last: so a death in between never leaves a charge that nobody gives back.
void charge(void* payload, u16 node, u32 payloadSize)
{
    Message& message = *messageOf(payload);
    if (isCharged(message)) // a gateway passes it on
        return;
    Account& account = accountOf(node);
    message.account = node % accountCount;
    message.chunks = u16((u64(payloadSize) + chunk - 1) / chunk);
    message.queuedAt = AaTicks64Get();
    message.home |= chargedHome;
    orderStores();
    if (account.bytes.fetch_add(message.mask + 1) <= 0)
        account.since = aaNow();
    if (message.chunks) [[unlikely]]
        account.chunks += i16(message.chunks);
}

static void giveBack(Message& message, bool isTaken)
{
    constexpr u64 longestWait = 2000;
    Account& account = rtos_accounts[message.account];
    const u64 ticks = AaTicks64Get() - message.queuedAt;
    if (isTaken) [[likely]]
        account.take(AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Milliseconds) < longestWait);
    else
        account.state = Account::Behind;
    account.bytes -= message.mask + 1;
    if (message.chunks) [[unlikely]]
        account.chunks -= i16(message.chunks);
    orderStores();
    message.home &= u16(~chargedHome);
}

void giveBack(Message& message)
{
    giveBack(message, true);
}

void giveUp(const void* payload)
{
    if (!RTOS_isMsgInPool(payload))
        return;
    Message* message = messageOf(payload);
    if (RTOS_ipcOrderOf(message) >= 0 && intact(message) && isCharged(*message))
        giveBack(*message, false);
}

} // namespace AaRtos
