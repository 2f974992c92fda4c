#include "AaRTOSApi.h"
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
    --account.messages;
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
    const i32 messages = account.messages, bytes = account.bytes, payloads = account.payloads;
    if (owner != 0 && owner != node && (bytes > 0 || account.tookWithin(60 * aaSecond)))
        return false;
    if (owner == node || !account.owner.compare_exchange_strong(owner, node))
        return owner == node;     // by another thread
    account.messages -= messages; // killed processes may have left it too low
    account.bytes -= bytes;
    account.payloads -= payloads;
    account.since = aaNow();
    return true;
}

constexpr u32 placeCount = accountCount - 1, named = 1 << 16;

Account& placeOf(u16 node, u32 i)
{
    return rtos_tables->accounts[1 + (node + i) % placeCount];
}

} // namespace

Account* findAccount(u16 node)
{
    for (u32 i = 0, owner;
         i < placeCount && (owner = placeOf(node, i).owner.load(std::memory_order_relaxed)) != 0; ++i)
        if (owner == (named | node)) [[likely]]
            return &placeOf(node, i);
    return nullptr;
}

Account& accountOf(u16 node)
{
    if (Account* account = findAccount(node)) [[likely]]
        return *account;
    for (u32 i = 0; i < placeCount; ++i)
        if (takeOver(placeOf(node, i), named | node))
            return placeOf(node, i);
    return placeOf(node, 0); // more nodes than accounts: some share one
}

bool isChargedTo(const void* message, const Account& account)
{
    return isCharged(*messageOf(message)) && &accountIn(*messageOf(message)) == &account;
}

void charge(void* sent, Account& account, u32 largePayload)
{
    Message& message = *messageOf(sent);
    uncharge(sent);
    message.largePayload = largePayload;
    orderStores();
    message.home |= u16((&account - rtos_tables->accounts) * shelfCount);
    orderStores(); // a death in between leaves the account too low
    if (largePayload != 0) [[unlikely]]
        account.payloads += i32(largePayload);
    account.bytes += message.mask + 1;
    if (account.messages++ <= 0 && account.takes)
        account.since = aaNow();
}

void returnCharge(Message& message)
{
    accountIn(message).take();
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
