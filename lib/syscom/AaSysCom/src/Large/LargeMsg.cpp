// Creating, copying and reading large messages.
#include "AaDescriptor.h"
#include "AaReport.h"
#include "AaSysComInternal.h"
#include "AaSysComLarge.h"
#include "Print.h"

namespace {

// Creates, copies, reads and checks large messages, which are SysCom messages whose payload begins
// with a descriptor. A small payload follows the descriptor's head inside the message, while a
// bigger one lies in a shared memory object that the descriptor names. Creation requires that
// support was enabled for the process or the calling thread. Readers go through
// aaSysComLargePayload(), which hides where the bytes are and maps an object when needed.
// Releasing a message only unmaps its object, while the clean-up function also removes it.
constinit std::atomic<bool> eeSupport{false};
// Holds for the calling thread alone, so each thread that relies on it must enable it itself.
thread_local bool t_isLargeMsgEuSupportEnabled = false;

// Payload bytes required before size and location are read. objectOf() asks for the complete
// structure separately, because an inline message need not have room for it.
constexpr u32 shortestDescriptor = 16;

// Only a cast: the caller must know that the payload is long enough for the fields it reads.
SAaSysComLargeMsgDescriptor* descriptorOf(void* message)
{
    return reinterpret_cast<SAaSysComLargeMsgDescriptor*>(aaMsg::payload(message));
}
const SAaSysComLargeMsgDescriptor* descriptorOf(const void* message)
{
    return reinterpret_cast<const SAaSysComLargeMsgDescriptor*>(aaMsg::payload(message));
}
// The descriptor of a message whose payload is an object, or NULL.
SAaSysComLargeMsgDescriptor* objectOf(void* message)
{
    // The size is tested before the descriptor is touched, as a short payload would put its fields
    // outside the message.
    if (!aaMsg::isLarge(message) || aaMsg::payloadSize(message) < sizeof(SAaSysComLargeMsgDescriptor))
        return nullptr;
    SAaSysComLargeMsgDescriptor* d = descriptorOf(message);
    return d->location == AaSysComLargeLocation_Object ? d : nullptr;
}

AaDescriptor openObject(void* message)
{
    const SAaSysComLargeMsgDescriptor* d = objectOf(message);
    // The -1 makes an empty AaDescriptor, by which the callers recognise that they must use the
    // payload in memory instead.
    return AaDescriptor(d ? aaSysComLargePayloadOpen(*d) : -1);
}

void* createInline(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, const char* function)
{
    // The sum stays small because the caller chooses this function only for sizes up to
    // aaSysComLargeMaxInline.
    const u32 payloadSize = aaSysComLargeInlineHead + size;
    void* message = AaSysComMsgCreate(id, payloadSize, receiver);
    if (!message) {
        print.wrn(
            "%s(): message creation failed, could not create compact message, msgId=0x%04X, target=0x%08X, "
            "payload size=%u, sic payload size=%u",
            function, id, receiver, size, payloadSize);
        return nullptr;
    }
    SAaSysComLargeMsgDescriptor* d = descriptorOf(message);
    // Clears the head only. With a short payload, clearing a complete descriptor could write past
    // the end of the message. The payload bytes themselves are not initialised here.
    std::memset(d, 0, aaSysComLargeInlineHead);
    d->format = 1;
    d->size = size;
    d->location = AaSysComLargeLocation_Inline;
    print.in(function).dbg(
        "compact payload header size %u, sicPayloadSize=%u, message=%p, hdr=%p, payload=%p",
        aaSysComLargeInlineHead, payloadSize, message, static_cast<void*>(d),
        static_cast<void*>(aaMsg::payload(message) + aaSysComLargeInlineHead));
    return message;
}

void* createWithObject(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, const char* function)
{
    // The message has the same length for any payload size, since the payload itself goes into the
    // object.
    constexpr u32 payloadSize = sizeof(SAaSysComLargeMsgDescriptor);
    void* message = AaSysComMsgCreate(id, payloadSize, receiver);
    if (!message) {
        print.wrn(
            "%s(): message creation failed, could not create envelope, msgId=0x%04X, target=0x%08X, payload "
            "size=%u, sic payload size=%u",
            function, id, receiver, size, payloadSize);
        return nullptr;
    }
    SAaSysComLargeMsgDescriptor* d = descriptorOf(message);
    // Also empties the id. Until a name is complete, a clean-up of this message therefore finds no
    // object to remove and no bytes to return.
    std::memset(d, 0, sizeof *d);
    d->format = 1;
    d->size = size;
    d->location = AaSysComLargeLocation_Object;
    aaMsg::setMef(message,
                  AaSysComMef_Large); // if the process is killed, the clean-up now finds the object
    if (const u32 status = AaSysComLargePayloadAlloc(d)) {
        print.wrn(
            "%s(): Failed to allocate large message payload, status=%u, msgId=0x%04X, target=0x%08X, payload "
            "size=%u, sic payload size=%u",
            function, status, id, receiver, size, payloadSize);
        // The failed allocation has left the id empty and given back what it reserved, so the
        // clean-up does not return the bytes a second time.
        AaSysComMsgDestroy(&message);
        return nullptr;
    }
    print.in(function).dbg("Allocated large message payload size=%u message=%p payload=%p", size, message,
                           reinterpret_cast<void*>(uintptr_t(d->address)));
    return message;
}

// Creates a large message with the payload, sender and header flags of any other message.
void* copyTo(void* message, TAaSysComSicad receiver, const char* function)
{
    const u32 size = AaSysComMsgGetPayloadSizeExt(message);
    // The new message is inline or has an object depending on size alone, however the original was
    // stored. If it has an object, that is a new one, so the two messages never share a payload.
    void* copy = AaSysComLargeMsgCreate(aaMsg::id(message), size, receiver);
    if (!copy)
        return nullptr;
    // An empty payload may have a NULL address, which must not be taken for a failure.
    if (size) {
        const void* from = AaSysComMsgGetPayload(message);
        void* to = AaSysComMsgGetPayload(copy);
        if (!from || !to) {
            print.err("%s(): AaSysComMsgGetPayload failed created=%p original=%p.", function, to, from);
            // Only the copy is destroyed; the original stays with the caller.
            AaSysComMsgDestroy(&copy);
            return nullptr;
        }
        std::memcpy(to, from, size);
    }
    // Creation chose a sender of its own, so the original's is put back here.
    aaMsg::setSender(copy, aaMsg::sender(message));
    aaMsg::setAuxiliary(copy, aaMsg::auxiliary(message));
    // The copy keeps its own MEF, because it is always a large message.
    aaMsg::setFlags(copy,
                    aaMsg::flags(copy) | (aaMsg::flags(message) & u16(~(aaMsg::traceBit | aaMsg::mefMask))));
    return copy;
}

} // namespace

void AaSysComEeEnableLargeMessageSupport()
{
    // Applies to all threads of the process, and nothing here switches it off again.
    eeSupport = true;
    userPrint.inf("Support for large messages %s on application level", "enabled");
}
void AaSysComEuEnableLargeMessageSupport()
{
    t_isLargeMsgEuSupportEnabled = true;
    userPrint.inf("Support for large messages %s on thread level", "enabled");
}
u32 aaSysComLargeSupport()
{
    // Relaxed order is enough, as the flag does not announce any other data.
    return t_isLargeMsgEuSupportEnabled || eeSupport.load(std::memory_order_relaxed);
}

u32 AaSysComMsgGetMaxLargePayload()
{
    const SAaSysComInfo* info = aaSysComInfo();
    // A limit of 0 rules out payloads in objects but still permits inline ones, because
    // AaSysComLargeMsgCreate() applies the limit only to sizes that do not fit inline.
    return info ? info->largeMaxPayload : 0;
}
u32 AaSysComGetIpcLargeMessagePoolUsage()
{
    return 0;
}

void* AaSysComLargeMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver)
{
    print.in(__func__).dbg("messageId=0x%X messagePayloadSize=%d messageTarget=0x%X", id, int(size),
                           receiver);
    if (!aaSysComLargeSupport()) {
        AaSysComRaiseNonFatal(
            aaCodeSysComUnsupported,
            "%s(): Large message support enabled neither for application nor for thread, message "
            "creation failure, msgId=0x%04X, payloadSize=%u, receiver=0x%08X",
            __func__, id, size, receiver);
        return nullptr;
    }
    if (!sysComMayBeLarge(id, __func__))
        return nullptr;
    // The boundary belongs to the inline form: a size of exactly aaSysComLargeMaxInline needs no
    // object and takes nothing from the pool.
    const bool fits = size <= aaSysComLargeMaxInline;
    if (!fits && size > AaSysComMsgGetMaxLargePayload()) {
        print.err(
            "%s(): large message payload size bigger than allowed %u: msgId=0x%04X, target=0x%08X, payload "
            "size=%u.",
            __func__, AaSysComMsgGetMaxLargePayload(), id, receiver, size);
        return nullptr;
    }
    void* message =
        fits ? createInline(id, size, receiver, __func__) : createWithObject(id, size, receiver, __func__);
    // Inline messages get their mark here. Those with an object already have it, since it had to
    // be set before the allocation.
    if (message)
        aaMsg::setMef(message, AaSysComMef_Large);
    return message;
}

// Swaps the addresses of the replied message: a request from A to B yields a reply from B to A.
// The replied message is only read and remains the caller's.
void* AaSysComLargeMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage)
{
    // Applies the same limits as AaSysComLargeMsgCreate(), but before the replied message is
    // looked at.
    if (size > aaSysComLargeMaxInline && size > AaSysComMsgGetMaxLargePayload()) {
        print.wrn("%s(): Message payload size too high", __func__);
        return nullptr;
    }
    if (!repliedMessage) {
        print.wrn("%s(): Parameter repliedMessage is NULL", __func__);
        return nullptr;
    }
    void* message = AaSysComLargeMsgCreate(id, size, aaMsg::sender(repliedMessage));
    if (message)
        aaMsg::setSender(message, aaMsg::receiver(repliedMessage));
    return message;
}

// Keeps the receiver as well as the sender, unlike the two variants below, which address the copy
// to someone else.
void* AaSysComLargeMsgCreateCopy(void* message)
{
    if (!message) {
        print.wrn("%s(): Trying to copy NULL message", __func__);
        return nullptr;
    }
    return copyTo(message, aaMsg::receiver(message), __func__);
}
void* AaSysComLargeMsgCreateCopyTo(void* message, TAaSysComSicad receiver)
{
    if (!message) {
        print.wrn("%s(): trying to copy NULL message", __func__);
        return nullptr;
    }
    return copyTo(message, receiver, __func__);
}
// Addresses the copy to the sender of otherMessage. If that is NULL the result is NULL without a
// log line, whereas a NULL message is reported by AaSysComLargeMsgCreateCopyTo().
void* AaSysComLargeMsgCreateCopyRe(void* message, const void* otherMessage)
{
    return otherMessage ? AaSysComLargeMsgCreateCopyTo(message, aaMsg::sender(otherMessage)) : nullptr;
}

u32 aaSysComLargePayloadSize(const void* message)
{
    // Gives the size that the descriptor states, without comparing it with the bytes present. A
    // payload too short for the field counts as empty.
    return aaMsg::payloadSize(message) >= shortestDescriptor ? descriptorOf(message)->size : 0;
}

// Returns the address of the payload in this process. For an object this may map it and store the
// address in the descriptor, so the message must be writable. NULL is normal for an empty payload
// and is logged as an error only if the size is not zero.
void* aaSysComLargePayload(void* message, const char* function)
{
    const u32 payloadSize = aaMsg::payloadSize(message);
    const u32 size = aaSysComLargePayloadSize(message);
    void* payload = nullptr;
    if (payloadSize >= shortestDescriptor) {
        SAaSysComLargeMsgDescriptor* d = descriptorOf(message);
        // The stated size must lie within the message after the head. An inline message that fails
        // this test also fails objectOf() below, and so ends with NULL.
        if (d->location == AaSysComLargeLocation_Inline &&
            aaFits(payloadSize, aaSysComLargeInlineHead, 1, size))
            payload = size ? aaMsg::payload(message) + aaSysComLargeInlineHead : nullptr;
        else if (objectOf(message) && AaSysComLargePayloadLookup(d) == AaSysComLargeResult_Ok)
            payload = reinterpret_cast<void*>(uintptr_t(d->address));
    }
    if (!payload && size) {
        const SAaSysComLargeMsgDescriptor* d = objectOf(message);
        // The id is printed with a maximum length because it may lack a terminator. The sizeof
        // does not evaluate d, so it works even when d is NULL.
        print.err("%s(): Failed to lookup large message payload, msgId=0x%04X, target=0x%08X, sender=0x%08X, "
                  "payload id=[%.*s], payload size=%u",
                  function, aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message),
                  int(sizeof(d->id)), d ? d->id : "", size);
    }
    return payload;
}

// Reads through a file descriptor, which avoids mapping the object. If there is no object or
// pread() returns fewer bytes than asked, the whole part is copied from the payload in memory.
// offset + size must lie within the payload.
void aaSysComLargeRead(void* message, u32 offset, void* bytes, u32 size)
{
    const AaDescriptor object = openObject(message);
    if (size && (!object || pread(object.get(), bytes, size, offset) != ssize_t(size)))
        std::memcpy(bytes, static_cast<u8*>(aaSysComLargePayload(message, __func__)) + offset, size);
}

// Mirrors aaSysComLargeRead(). The range must lie within the payload here too, as pwrite() past
// the end would lengthen the object instead of failing.
void aaSysComLargeWrite(void* message, u32 offset, const void* bytes, u32 size)
{
    const AaDescriptor object = openObject(message);
    if (size && (!object || pwrite(object.get(), bytes, size, offset) != ssize_t(size)))
        std::memcpy(static_cast<u8*>(aaSysComLargePayload(message, __func__)) + offset, bytes, size);
}

void aaSysComLargeRelease(void* message)
{
    // Ends only this process's mapping. The object, its name and its reserved bytes remain, so the
    // payload can be mapped again later.
    if (SAaSysComLargeMsgDescriptor* d = objectOf(message))
        AaSysComLargePayloadUnlookup(d);
}

u32 AaSysComCheckAndUnmapLargeMsgPayload(void* message)
{
    SAaSysComLargeMsgDescriptor* d = message ? objectOf(message) : nullptr;
    // NULL and inline messages have no object and count as success. A failure therefore implies
    // that d is set, which the log line below depends on.
    const u32 result = d ? AaSysComLargePayloadFree(d) : u32(AaSysComLargeResult_Ok);
    if (result)
        print.wrn(
            "%s(): Failed to destroy message payload, msg id=0x%04X, target=0x%08x, sender=0x%08x, payload "
            "size=%u",
            __func__, aaMsg::id(message), aaMsg::receiver(message), aaMsg::sender(message), d->size);
    return result;
}

// Checks from the outside in: first that the fields are present, then the format, then the
// location, on which the expected length depends. It judges the message alone and does not test
// whether a named object exists.
u32 AaSysComLargeMsgSanityCheck(const void* message, u32 severity, u32 feature, const char* text)
{
    const u32 payloadSize = aaMsg::payloadSize(message);
    if (payloadSize < shortestDescriptor) {
        AaSysComMessageLog(message, severity, feature, "%s: SIC payload size %u less than minimum %u", text,
                           payloadSize, shortestDescriptor);
        return AaSysComLargeResult_Malformed;
    }
    const SAaSysComLargeMsgDescriptor* d = descriptorOf(message);
    if (d->format != 1) {
        AaSysComMessageLog(message, severity, feature, "%s: bef format %u differs from expected %u", text,
                           d->format, 1u);
        return AaSysComLargeResult_Malformed;
    }
    if (d->location != AaSysComLargeLocation_Inline && d->location != AaSysComLargeLocation_Object) {
        AaSysComMessageLog(message, severity, feature,
                           "%s: large nessage format %u differs from expected %u or %u", text, d->location,
                           u32(AaSysComLargeLocation_Inline), u32(AaSysComLargeLocation_Object));
        return AaSysComLargeResult_Malformed;
    }
    // Calculated in 64 bits so that a huge size cannot wrap. In 32 bits, a size of 0xFFFFFFFF
    // would give one less than the head and could match a short message.
    const u64 expected = d->location == AaSysComLargeLocation_Inline ? u64(d->size) + aaSysComLargeInlineHead
                                                                     : sizeof(SAaSysComLargeMsgDescriptor);
    if (payloadSize != expected) {
        AaSysComMessageLog(message, severity, feature, "%s: SIC payload size %u differs from expected %u",
                           text, payloadSize, u32(expected));
        return AaSysComLargeResult_Malformed;
    }
    return AaSysComLargeResult_Ok;
}
