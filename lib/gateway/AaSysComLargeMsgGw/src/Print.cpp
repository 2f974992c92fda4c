/*
 * Turns gateway messages into single log lines and records dropped messages. logMessage expands
 * the caller's text and then chooses a form: a protocol message that is not large and holds at
 * least a protocol header gets its header and content decoded, and the rest get the plain line of
 * logMessageHeader. The decoded form takes its last part from contentOf, which goes by the action
 * in the header. No state is kept between calls.
 */
#include "Print.h"
#include "AaFormat.h"

namespace AaLargeMsgGw {

namespace {

std::string textOf(const SLargeMsgPayloadChunk& chunk)
{
    return aaFormat("chunk={%u %u}", u32(chunk.offset), u32(chunk.size));
}

std::string contentOf(const AaMessage& message, u32 action)
{
    if (action == Action_Sync) {
        const SLargeMsgSync sync = message.as<Sync>().sync;
        return aaFormat("sync={%u %u %u}", u32(sync.challenge), u32(sync.maxMsgSize), u32(sync.maxChunkSize));
    }
    // These responses yield no content text. Without this exit they would be decoded below as the
    // request records of the same action.
    if (message.id() == AASYSCOM_LMSGW_RESP_MSG && (action == Action_Header || action == Action_Chunk))
        return "";
    if (action == Action_Header) {
        const auto request = message.as<HeaderRequest>();
        // The aaMsg functions take the address of a message header, so they get the one embedded
        // in this local copy.
        const void* carried = &request.carried;
        const std::string header = aaFormat("sicHeader={0x%04X 0x%08X 0x%08X}", aaMsg::id(carried),
                                            aaMsg::receiver(carried), aaMsg::sender(carried));
        return aaFormat("msgHeader={%s %u %s}", header.c_str(), u32(request.total),
                        textOf(request.chunk).c_str());
    }
    if (action == Action_Chunk)
        return textOf(message.as<ChunkRequest>().chunk);
    if (action == Action_Control)
        return aaFormat("ctrl={%u}", u32(message.as<ControlRequest>().control));
    return "{uknown content}";
}

void logLargeMsgGwMessage(EAaSysLogSeverityLevel severity, const AaMessage& message, const char* text)
{
    const auto header = message.as<SLargeMsgGwHeader>();
    const std::string head = aaFormat("header={%u %u {%u %u}}", u32(header.action), u32(header.seqNo),
                                      u32(header.status.code), header.status.reserved);
    // Both formats use the same arguments in the same order, so a change to one must be made to
    // the other.
    print(severity,
          message.id() == AASYSCOM_LMSGW_REQ_MSG ? "%s: request rcv=0x%08X snd=0x%08X size=%u: %s %s"
                                                 : "%s: response rcv=0x%08X snd=0x%08X size=%u: %s %s",
          text, message.receiver(), message.sender(), message.size(), head.c_str(),
          contentOf(message, header.action).c_str());
}

} // namespace

void logMessageHeader(EAaSysLogSeverityLevel severity, const void* header, u32 size, const char* text)
{
    print(severity, "%s: msgId=0x%04X rcv=0x%08X snd=0x%08X payloadSize=%u", text, aaMsg::id(header),
          aaMsg::receiver(header), aaMsg::sender(header), size);
}

void logMessage(EAaSysLogSeverityLevel severity, const AaMessage& message, const char* format, ...)
{
    // Leaves before the text is formatted, which saves that work while debug prints are off. Other
    // severities go on.
    if (severity == Dbg && !print.isOn())
        return;
    // A longer text is cut to 255 characters and the terminator.
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    const bool isProtocol = message.id() == AASYSCOM_LMSGW_REQ_MSG || message.id() == AASYSCOM_LMSGW_RESP_MSG;
    // The size is tested before the header is read: a protocol message of 8 bytes cannot hold the
    // 12 header bytes and gets the plain line.
    if (isProtocol && !aaMsg::isLarge(message.get()) && message.size() >= sizeof(SLargeMsgGwHeader))
        logLargeMsgGwMessage(severity, message, text);
    else
        logMessageHeader(severity, message.get(), message.size(), text);
}

void recordDrop(const AaMessage& message, Drop reason)
{
    constexpr i32 noMinor = 0xFFFF;
    AaSysComMsgDropHistoryAddMsg(message.get(), AASYSCOM_LMSGGW_CPID, EAaSysComMsgDropHistoryError_LargeGw,
                                 u32(reason), noMinor);
}

} // namespace AaLargeMsgGw
