// The gateway's prints, and its records in the drop history.
#pragma once
#include "AaLightPrint.h"
#include "Protocol.h"

namespace AaLargeMsgGw {

constexpr AaLightPrint print{aaRadKey("AaSysComLMsgGW")};
constexpr const char* prefix = "CLargeMsgGW::";

// Logs the text and the message's id, addresses and size.
void logMessage(EAaSysLogSeverityLevel severity, const AaMessage& message, const char* format, ...)
    AA_PRINTF(3, 4);
void logMessageHeader(EAaSysLogSeverityLevel severity, const void* header, u32 size, const char* text);

// The major code of a drop record.
enum class Drop : u32 {
    SenderCpid = 4,
    SenderNode = 6,
    Malformed = 7,
    NotSynchronised = 11,
    Rejected = 12,
    Timeout = 13
};
void recordDrop(const AaMessage& message, Drop reason);

} // namespace AaLargeMsgGw
