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

} // namespace

Account& accountOf(u16 node)
{
    constexpr u32 count = accountCount - 1, owner = 1 << 16;
    for (u32 i = 0; i < count; ++i) {
        Account& account = rtos_accounts[1 + (node + i) % count];
        u32 found = account.owner.load(std::memory_order_relaxed);
        if (found == 0 && account.owner.compare_exchange_strong(found, owner | node)) {
            account.since = aaNow();
            return account;
        }
        if (found == (owner | node))
            return account;
    }
    return rtos_accounts[1 + node % count]; // of more nodes than that, some share one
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
