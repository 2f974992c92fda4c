#include "AaRTOSApi.h"
#include "AaSysTime.h"
#include "Buffers.h"

namespace AaRtos {

namespace {

Account& accountIn(const Message& message)
{
    return rtos_tables->accounts[message.home / shelfCount];
}

void clearCharge(Message& message)
{
    Account& account = accountIn(message);
    account.bytes -= message.mask + 1;
    if (message.largePayload != 0) [[unlikely]]
        account.payloads -= i32(message.largePayload);
    orderStores(); // a death in between leaves the account too low
    message.home %= shelfCount;
}

// Assigns an account to the node. Returns false if another node still needs it: messages wait for that node,
// or it took one within the last minute. If a message for the former node is charged at the same time, its
// charge is still returned.
bool takeOver(Account& account, u32 node)
{
    u32 owner = account.owner;
    const i32 bytes = account.bytes, payloads = account.payloads;
    if (owner != 0 && owner != node && (bytes > 0 || account.tookWithin(60 * aaSecond)))
        return false;
    if (owner == node || !account.owner.compare_exchange_strong(owner, node))
        return owner == node; // by another thread
    account.bytes -= bytes;   // killed processes may have left it too low
    account.payloads -= payloads;
    account.since = aaNow();
    return true;
}

} // namespace

Account& accountOf(u16 node)
{
    constexpr u32 count = accountCount - 1, named = 1 << 16;
    const auto place = [node](u32 i) -> Account& { return rtos_tables->accounts[1 + (node + i) % count]; };
    for (u32 i = 0, owner; i < count && (owner = place(i).owner.load(std::memory_order_relaxed)) != 0; ++i)
        if (owner == (named | node)) [[likely]]
            return place(i);
    for (u32 i = 0; i < count; ++i)
        if (takeOver(place(i), named | node))
            return place(i);
    return place(0); // more nodes than accounts: some share one
}

bool isChargedTo(const void* message, const Account& account)
{
    return isCharged(*messageOf(message)) && &accountIn(*messageOf(message)) == &account;
}

void charge(void* sent, Account& account, u32 largePayload)
{
    Message& message = *messageOf(sent);
    uncharge(sent);
    message.queuedAt = AaTicks64Get();
    message.largePayload = largePayload;
    orderStores();
    message.home |= u16((&account - rtos_tables->accounts) * shelfCount);
    orderStores(); // a death in between leaves the account too low
    if (largePayload != 0) [[unlikely]]
        account.payloads += i32(largePayload);
    if (account.bytes.fetch_add(message.mask + 1) <= 0 && account.takes)
        account.since = aaNow();
}

void returnCharge(Message& message)
{
    constexpr u64 late = 2000; // ms; waiting for such a node would delay messages to other nodes
    const u64 ticks = AaTicks64Get() - message.queuedAt;
    Account& account = accountIn(message);
    AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Milliseconds) < late ? account.take()
                                                                              : account.giveUp();
    clearCharge(message);
}

void uncharge(void* message)
{
    if (isCharged(*messageOf(message)))
        clearCharge(*messageOf(message));
}

void giveUp(const void* sent)
{
    if (!RTOS_isMsgInPool(sent))
        return;
    Message& message = *messageOf(sent);
    if (RTOS_ipcOrderOf(&message) < 0 || !intact(&message) || !isCharged(message))
        return;
    accountIn(message).giveUp();
    clearCharge(message);
}

} // namespace AaRtos
