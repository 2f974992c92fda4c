// Destroying, resizing, readdressing and handing over messages.
#include "AaReport.h"
#include "AaRTOSApi.h"
#include "AaStartupMode.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>

namespace {

constexpr u32 drainAddress = aaSysComAddress(AASYSCOM_CONTROL_DRAIN_CPID, AASYSCOM_NODE_LOCAL);

// If a payload object cannot be removed now, sends its message to the drain service, which destroys it later.
// Returns false for a message that comes from the drain service, and for one that the router would refuse:
// the router would only destroy it here again.
bool forwardToDrain(void** message)
{
    if (AaStartupGetStartupMode() == 0 || aaMsg::sender(*message) == 0 ||
        aaSysComCpid(aaMsg::receiver(*message)) == AASYSCOM_CONTROL_DRAIN_CPID ||
        !aaSysComCpidOwner(AASYSCOM_CONTROL_DRAIN_CPID))
        return false;
    AaSysComMsgHeaderPrint(
        Inf, print.featureId,
        "AaSysComMsgDestroy: Failed to destroy large message payload in shm, forwarding to the drain service",
        *message);
    aaMsg::setReceiver(*message, drainAddress);
    AaSysComMsgSend(message);
    return true;
}

bool canResize(void** message, u32 size, const char* function, const char* tooHigh)
{
    if (!message || !*message) {
        print.wrn("%s: no message", function);
        return false;
    }
    if (aaMsg::isLarge(*message)) {
        AaSysComRaiseNonFatal(
            aaCodeSysComUnsupported,
            "%s(): large messages not supported, id=0x%04X, rcv=0x%08X, snd=0x%08X, payload size=%u",
            function, aaMsg::id(*message), aaMsg::receiver(*message), aaMsg::sender(*message),
            aaSysComLargePayloadSize(*message));
        return false;
    }
    if (size >= 65520) {
        print.wrn(tooHigh, function, size);
        return false;
    }
    return true;
}

// The total length of a message with this payload size, including the trailer if it has one.
u32 totalFor(const void* message, u32 size)
{
    return aaSysComHeaderSize + size + (aaMsg::mef(message) == AaSysComMef_Trailer ? aaSysComTrailerSize : 0);
}

void keepTrailer(void* to, u32 total, const void* from, u32 oldTotal)
{
    if (aaMsg::mef(from) == AaSysComMef_Trailer && oldTotal >= aaSysComHeaderSize + aaSysComTrailerSize)
        std::memmove(static_cast<u8*>(to) + total - aaSysComTrailerSize,
                     static_cast<const u8*>(from) + oldTotal - aaSysComTrailerSize, aaSysComTrailerSize);
}

} // namespace

void AaSysComMsgDestroy(void** message)
{
    if (!message || !*message)
        return;
    if (aaMsg::isLarge(*message)) [[unlikely]] {
        const AaRtos::ThreadStays stays; // AaMessage calls this in its destructor
        const u32 result = AaSysComCheckAndUnmapLargeMsgPayload(*message);
        if (result == AaSysComLargeResult_RemoveFailed && forwardToDrain(message))
            return;
        if (result)
            print.inf("AaSysComMsgDestroy: Failed to destroy large message payload in shm");
    }
    aaSysComTrace(AaSysComMsgEvent_Destroyed, *message);
    IPC_msgBufFree(message);
    *message = nullptr;
}

void AaSysComMsgTake(void* message)
{
    if (!message) {
        print.wrn("AaSysComMsgTake(): Tried to restore NULL msg");
        return;
    }
    IPC_restore(message);
}

u32 AaSysComMsgGetOwner(const void* message)
{
    return message ? IPC_owner(message) : 0;
}

void AaSysComMsgSetPayloadSize(void** message, u32 size)
{
    if (!canResize(message, size, __func__, "%s: payloadSize too high"))
        return;
    const u32 oldTotal = aaMsg::length(*message);
    const u32 total = totalFor(*message, size);
    if (total == oldTotal)
        return;
    void* resized =
        AaSysComMsgCreate(aaMsg::id(*message), total - aaSysComHeaderSize, aaMsg::receiver(*message));
    if (!resized) {
        print.wrn("%s: newMsg is NULL", __func__);
        return;
    }
    std::memcpy(resized, *message, std::min(total, oldTotal));
    keepTrailer(resized, total, *message, oldTotal);
    aaMsg::setLength(resized, u16(total));
    AaSysComMsgDestroy(message);
    *message = resized;
}

void AaSysComMsgShrinkPayloadSize(void** message, u32 size)
{
    if (!canResize(message, size, __func__, "%s: payloadSize (%u) is too high"))
        return;
    const u32 oldTotal = aaMsg::length(*message);
    const u32 total = totalFor(*message, size);
    if (total >= oldTotal)
        return;
    keepTrailer(*message, total, *message, oldTotal);
    aaMsg::setLength(*message, u16(total));
}

void AaSysComMsgEcho(void** message)
{
    if (!message || !*message) {
        print.wrn("%s: Trying to send NULL message", __func__);
        return;
    }
    const u32 sender = aaMsg::sender(*message);
    aaMsg::setSender(*message, aaMsg::receiver(*message));
    aaMsg::setReceiver(*message, sender);
    AaSysComMsgSend(message);
}

void AaSysComMsgForward(void** message, TAaSysComSicad receiver)
{
    if (!sysComHasMessage(message ? *message : nullptr, __func__))
        return;
    aaMsg::setSender(*message, aaMsg::receiver(*message));
    aaMsg::setReceiver(*message, receiver);
    AaSysComMsgSend(message);
}

void AaSysComMsgRelay(void** message, TAaSysComSicad receiver)
{
    if (!sysComHasMessage(message ? *message : nullptr, __func__))
        return;
    aaMsg::setReceiver(*message, receiver);
    AaSysComMsgSend(message);
}

void AaSysComMsgRedirect(void** message, TAaSysComSicad address)
{
    if (!sysComHasMessage(message ? *message : nullptr, __func__))
        return;
    const u32 owner = aaSysComCpidOwner(aaSysComCpid(address));
    if (!owner) {
        AaSysComMsgHeaderPrint(Wrn, print.featureId,
                               "Message redirect failed (recipient has not been registered).", *message);
        aaSysComDrop(message, AaSysComDrop::NotRegistered);
        return;
    }
    if (aaMsg::isLarge(*message)) [[unlikely]]
        aaSysComLargeRelease(*message);
    AaSysComSetPmTimestamp(*message, 3);
    IPC_send(message, owner);
    *message = nullptr;
}

void aaSysComDrop(void** message, AaSysComDrop reason)
{
    AaSysComMsgDropHistoryAddMsg(*message, 0, EAaSysComMsgDropHistoryError_Appl, u32(reason), 0xFFFF);
    AaSysComMsgDestroy(message);
}

u32 AaSysComCheckMsgStandardOrAllowed(void** message, const char* function)
{
    if (!message || !*message || !aaMsg::isLarge(*message) || aaSysComLargeSupport()) [[likely]]
        return 1;
    if (aaSysComShouldLogRefusal(*message))
        AaSysComRaiseNonFatal(
            aaCodeSysComUnsupported,
            "%s: Large message support enabled neither for application nor for thread, message dropped, "
            "msgId=0x%04X, receiver=0x%08X, sender=0x%08X payloadSize=%u",
            function, aaMsg::id(*message), aaMsg::receiver(*message), aaMsg::sender(*message),
            aaSysComLargePayloadSize(*message));
    AaSysComMsgDropHistoryAddMsg(*message, AASYSCOM_LMSGGW_CPID, EAaSysComMsgDropHistoryError_LargeGw,
                                 u32(AaSysComDrop::LargeNotAllowed), 0xFFFF);
    AaSysComMsgDestroy(message);
    return 0;
}
