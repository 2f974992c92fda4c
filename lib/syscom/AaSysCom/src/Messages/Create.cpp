#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "IPC.h"
#include "Print.h"

namespace {

constexpr u32 largestTotal = 65535;                                    // the length field's range
constexpr u32 refusedOutright = largestTotal - aaSysComHeaderSize + 1; // payload sizes from here on

void* create(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, bool clean)
{
    if (size > aaSysComMaxPayload) {
        print.wrn("%s(): messagePayloadSize too high", "AaSysComMsgCreateImpl");
        return nullptr;
    }
    void* message = IPC_msgBufAlloc(aaSysComHeaderSize + size, id, clean);
    if (!message)
        return nullptr;
    aaMsg::fill(message, id, size, receiver, 0);
    if (print.isOn()) [[unlikely]]
        print.in("AaSysComMsgCreateImpl")
            .dbg("Created message id 0x%x, target 0x%x, payload size %d", id, receiver, int(size));
    aaSysComTrace(AaSysComMsgEvent_Created, message);
    return message;
}

void* createX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm, bool clean)
{
    if (size >= refusedOutright) {
        print.wrn("%s: messagePayloadSize too high", "AaSysComMsgCreateXImpl");
        return nullptr;
    }
    void* message = create(id, size, receiver, clean);
    if (message)
        AaSysComMsgSetMtm(message, mtm);
    return message;
}

void* createReply(TAaSysComMsgId id, u32 size, const void* repliedMessage, bool clean)
{
    constexpr const char* function = "AaSysComMsgCreateReplyImpl";
    if (size >= refusedOutright) {
        print.wrn("%s(): messagePayloadSize too high", function);
        return nullptr;
    }
    if (!repliedMessage) {
        print.wrn("%s(): parameter repliedMessage is NULL", function);
        return nullptr;
    }
    void* message = IPC_msgBufAlloc(aaSysComHeaderSize + size, id, clean);
    if (!message)
        return nullptr;
    aaMsg::fill(message, id, size, aaMsg::sender(repliedMessage), aaMsg::receiver(repliedMessage));
    if (print.isOn()) [[unlikely]]
        print.in(function).dbg("Id 0x%x, target 0x%x, sender 0x%x, payload size %d", id,
                               aaMsg::receiver(message), aaMsg::sender(message), int(size));
    return message;
}

} // namespace

void* AaSysComMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver)
{
    return create(id, size, receiver, false);
}
void* AaSysComMsgCreateInitialized(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver)
{
    return create(id, size, receiver, true);
}
void* AaSysComMsgCreateP(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver)
{
    return create(id, size, receiver, false);
}
void* AaSysComMsgCreateX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm)
{
    return createX(id, size, receiver, mtm, false);
}
void* AaSysComMsgCreateInitializedX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm)
{
    return createX(id, size, receiver, mtm, true);
}
void* AaSysComMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage)
{
    return createReply(id, size, repliedMessage, false);
}
void* AaSysComMsgCreateInitializedReply(TAaSysComMsgId id, u32 size, const void* repliedMessage)
{
    return createReply(id, size, repliedMessage, true);
}

void* AaSysComMsgCreateCopy(void* message)
{
    return AaSysComMsgCreateCopyTo(message, message ? aaMsg::receiver(message) : 0);
}

void* AaSysComMsgCreateCopyRe(void* message, const void* otherMessage)
{
    return otherMessage ? AaSysComMsgCreateCopyTo(message, aaMsg::sender(otherMessage)) : nullptr;
}

// The copy is always a normal message; a trailer becomes the end of its payload.
void* AaSysComMsgCreateCopyTo(void* message, TAaSysComSicad receiver)
{
    if (!message) {
        print.wrn("AaSysComMsgCreateCopyTo(): Trying to copy NULL message");
        return nullptr;
    }
    const void* payload = aaMsg::payload(message);
    u32 size = aaMsg::length(message) > aaSysComHeaderSize ? aaMsg::length(message) - aaSysComHeaderSize : 0;
    if (aaMsg::isLarge(message)) {
        size = aaSysComLargePayloadSize(message);
        if (size > aaSysComMaxPayload) {
            print.wrn(
                "%s(): messagePayloadSize too high. It's been attempted to create copy from large message.",
                __func__);
            return nullptr;
        }
        payload = AaSysComMsgGetPayload(message);
        if (!payload && size) {
            print.wrn("%s(): Failed to lookup original message payload.", __func__);
            return nullptr;
        }
    }
    void* copy = IPC_msgBufAlloc(aaSysComHeaderSize + size, aaMsg::id(message), 0);
    if (!copy)
        return nullptr;
    std::memcpy(copy, message, aaSysComHeaderSize);
    if (size)
        std::memcpy(aaMsg::payload(copy), payload, size);
    aaMsg::setLength(copy, u16(aaSysComHeaderSize + size));
    aaMsg::setReceiver(copy, receiver);
    aaMsg::setFlags(copy, aaMsg::flags(copy) & u16(~(aaMsg::mefMask | aaMsg::traceBit)));
    aaMsg::setAuxiliary(copy, aaMsg::auxiliary(copy) & u16(~aaMsg::deliveryOrderBit));
    return copy;
}

void* AaSysComMsgCreateCopyFromBulk(const void* bulkMessage)
{
    if (!bulkMessage) {
        print.wrn("AaSysComMsgCreateCopyFromBulk(): Parameter bulkMessage NULL");
        return nullptr;
    }
    // Refuses an incomplete header, and large messages, because their payload would get a second owner.
    const u32 length = aaMsg::length(bulkMessage);
    void* message = aaSysComIsAdmissible(bulkMessage, length) ? IPC_msgBufAlloc(length, 0, 0) : nullptr;
    if (!message) {
        print.wrn("AaSysComMsgCreateCopyFromBulk(): Allocation failed");
        return nullptr;
    }
    std::memcpy(message, bulkMessage, length);
    AaSysComMsgResetTraceFlag(message);
    return message;
}

u32 AaSysComMsgSendC(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                     TAaSysComSicad sender, u32 bigEndian)
{
    if (size && !data) {
        print.err("%s: Input data of message: %hu is null, couldn't send message", __func__, id);
        return 0;
    }
    if (size > aaSysComMaxPayload) {
        print.err("%s: Message is too long. Actual msg size : %d, max msg size : %d", __func__, int(size),
                  int(aaSysComMaxPayload));
        return 0;
    }
    void* message = AaSysComMsgCreate(id, size, receiver);
    if (!message) {
        print.err("%s: Creating SysCom message %hu failed", __func__, id);
        return 0;
    }
    if (size)
        std::memcpy(aaMsg::payload(message), data, size);
    if (bigEndian == 1)
        AaSysComMsgSetApf2B(message);
    AaSysComMsgSendS(&message, sender);
    return 1;
}
u32 AaSysComMsgSendC32(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                       TAaSysComSicad sender)
{
    return AaSysComMsgSendC(id, data, size, receiver, sender, 0);
}
