#include "AaSysComInternal.h"
#include "IPC.h"
#include "Print.h"
#include <algorithm>

namespace {

// Of what was refused only the header is kept, as far as there is one, and without a claim to own a payload
// object.
void recordRefusal(const void* bytes, size_t receivedBytes, TAaSysComCpid dropper)
{
    alignas(8) u8 header[aaSysComHeaderSize] = {};
    if (bytes)
        std::memcpy(header, bytes, std::min(receivedBytes, sizeof header));
    aaMsg::setMef(header, AaSysComMef_Normal);
    LightLoggerLogWarning(
        print.featureId, "aaSysComAdmit", nullptr,
        "malformed message of %zu bytes refused, id 0x%04x, snd 0x%08x, rcv 0x%08x, size %u", receivedBytes,
        aaMsg::id(header), aaMsg::sender(header), aaMsg::receiver(header), aaMsg::length(header));
    AaSysComMsgDropHistoryAddMsg(header, dropper, EAaSysComMsgDropHistoryError_System,
                                 u32(AaSysComDrop::Malformed), 0xFFFF);
}

} // namespace

bool aaSysComIsAdmissible(const void* bytes, size_t receivedBytes)
{
    if (!bytes || receivedBytes < aaSysComHeaderSize || aaMsg::length(bytes) != receivedBytes)
        return false;
    if (aaMsg::id(bytes) == AASYSCOM_EU_SHUTDOWN_MSG) // only its own process ends an EU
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

bool aaSysComAdmit(void** message, size_t receivedBytes, TAaSysComCpid dropper)
{
    if (!message || !*message)
        return false;
    if (aaSysComIsAdmissible(*message, receivedBytes)) [[likely]]
        return true;
    recordRefusal(*message, receivedBytes, dropper);
    // Freed as the plain buffer it is: nothing in it may be believed.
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
    if (message)
        std::memcpy(message, bytes, receivedBytes);
    return message;
}
