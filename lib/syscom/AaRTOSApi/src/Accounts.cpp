#include "Accounts.h"
#include "AaRTOSApi.h"
#include "AaSysTime.h"

namespace AaRtos {

static_assert(offsetof(Message, home) == sizeof(Message) - 10 && accountShift == 7, "isCharged() knows them");

namespace {

Account& accountIn(const Message& message)
{
    return rtos_accounts[message.home >> accountShift];
}

// The last word of the block, behind the suffix guard. Messages whose payload lies elsewhere are short.
AA_RTOS_READS_BEHIND_PAYLOAD u32& payloadIn(Message& message)
{
    return reinterpret_cast<u32*>(reinterpret_cast<u8*>(&message) + message.mask + 1)[-1];
}
bool hasPlaceForPayload(const Message& message)
{
    return message.size + overhead + 2 * sizeof(u32) <= message.mask + 1u;
}

AA_RTOS_READS_BEHIND_PAYLOAD void clearCharge(Message& message)
{
    Account& account = accountIn(message);
    account.bytes -= message.mask + 1;
    if (message.home & payloadBit) [[unlikely]]
        account.payloads -= i32(payloadIn(message));
    orderStores(); // a death in between leaves the account too low
    message.home %= payloadBit;
}

// Assigns an account to the node. False when another node needs it: messages wait there, or it was used
// within the last minute. A message that is charged to the former node at the same time still returns its
// charge.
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
    const auto place = [node](u32 i) -> Account& { return rtos_accounts[1 + (node + i) % count]; };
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
    return isCharged(message) && &accountIn(*messageOf(message)) == &account;
}

AA_RTOS_READS_BEHIND_PAYLOAD void charge(void* sent, Account& account, u32 payload)
{
    Message& message = *messageOf(sent);
    uncharge(sent);
    message.queuedAt = AaTicks64Get();
    u32 mark = u32(&account - rtos_accounts) << accountShift;
    if (payload && hasPlaceForPayload(message)) [[unlikely]] {
        payloadIn(message) = payload;
        mark |= payloadBit;
    }
    orderStores();
    message.home |= u16(mark);
    orderStores(); // a death in between leaves the account too low
    if (mark & payloadBit) [[unlikely]]
        account.payloads += i32(payload);
    if (account.bytes.fetch_add(message.mask + 1) <= 0 && account.takes)
        account.since = aaNow();
}

void returnCharge(Message& message)
{
    constexpr u64 late = 2000; // a sender that waits for such a node holds up its messages to others
    const u64 ticks = AaTicks64Get() - message.queuedAt;
    Account& account = accountIn(message);
    AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Milliseconds) < late ? account.take()
                                                                              : account.giveUp();
    clearCharge(message);
}

void uncharge(void* message)
{
    if (isCharged(message))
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
