/*
 * Decides whether bytes that arrived from outside may go on as a message. aaSysComAdmit checks a
 * message that already lies in a pool buffer and frees it on refusal, while aaSysComAdmitCopy
 * checks the bytes before it allocates a buffer for them. Both ask aaSysComIsAdmissible and leave
 * a drop record through recordRefusal. aaSysComIsImpostor is a separate check of sender and
 * receiver that neither of them makes.
 */
#include "AaSysComImpostor.h"
#include "IPC.h"
#include "Print.h"
#include "RefusedHeader.h"

static void recordRefusal(const void* bytes, size_t receivedBytes, TAaSysComCpid dropper)
{
    // The input may be null or shorter than a header. This copy is filled up with zeros, so the
    // fields logged below can be read in either case.
    const RefusedHeader header(bytes, receivedBytes);
    if (aaSysComShouldLogRefusal())
        print.in("aaSysComAdmit")
            .wrn("malformed message of %zu bytes refused, id 0x%04x, snd 0x%08x, rcv 0x%08x, size %u",
                 receivedBytes, aaMsg::id(header.bytes), aaMsg::sender(header.bytes),
                 aaMsg::receiver(header.bytes), aaMsg::length(header.bytes));
    header.record(dropper, AaSysComDrop::Malformed);
}

bool aaSysComIsAdmissible(const void* bytes, size_t receivedBytes)
{
    // The length field may only be read once a whole header is known to be there. It must match
    // exactly: a length of 200 with 196 or 204 bytes received is refused.
    if (!bytes || receivedBytes < aaSysComHeaderSize || aaMsg::length(bytes) != receivedBytes)
        return false;
    if (aaMsg::id(bytes) == AASYSCOM_EU_SHUTDOWN_MSG) // only its own process may end an EU
        return false;
    switch (aaMsg::mef(bytes)) {
    case AaSysComMef_Normal:
        return true;
    case AaSysComMef_Trailer:
        return receivedBytes >= aaSysComHeaderSize + aaSysComTrailerSize;
    default:
        return false;
    }
}

// True means refused and recorded, but the message is not freed here.
bool aaSysComIsImpostor(const void* header, TAaSysComCpid dropper)
{
    const u16 service = aaSysComCpid(aaMsg::receiver(header));
    if (!aaSysComTakesOrdersOnly(service) && service != aaSysComSupervisionCpid &&
        service != AASYSCOM_CONTROL_ECHO_CPID) [[likely]]
        return false;
    const u16 claimed = aaSysComNid(aaMsg::sender(header));
    if (claimed != AASYSCOM_NODE_LOCAL && claimed != AASYSCOM_NODE_MASTER && claimed != aaSysComOwnNid())
        return false;
    if (aaSysComShouldLogRefusal())
        print.in(__func__).wrn(
            "message from outside in this node's name refused, id 0x%04x, snd 0x%08x, rcv 0x%08x",
            aaMsg::id(header), aaMsg::sender(header), aaMsg::receiver(header));
    RefusedHeader(header, aaSysComHeaderSize).record(dropper, AaSysComDrop::Malformed);
    return true;
}

bool aaSysComAdmit(void** message, size_t receivedBytes, TAaSysComCpid dropper)
{
    if (!message || !*message)
        return false;
    if (aaSysComIsAdmissible(*message, receivedBytes)) [[likely]]
        return true;
    recordRefusal(*message, receivedBytes, dropper);
    // Free it as a plain buffer, because its header cannot be trusted.
    IPC_msgBufFree(message);
    *message = nullptr;
    return false;
}

void* aaSysComAdmitCopy(const void* bytes, size_t receivedBytes, TAaSysComCpid dropper)
{
    if (!aaSysComIsAdmissible(bytes, receivedBytes)) {
        recordRefusal(bytes, receivedBytes, dropper);
        return nullptr;
    }
    void* message = IPC_msgBufAlloc(u32(receivedBytes), aaMsg::id(bytes), 0);
    // Without memory the result is null as after a refusal, but no drop is recorded.
    if (message)
        std::memcpy(message, bytes, receivedBytes);
    return message;
}
