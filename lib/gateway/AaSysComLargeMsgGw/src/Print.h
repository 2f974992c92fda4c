// The gateway's prints, and its records in the drop history.
#pragma once
#include "AaLightPrint.h"
#include "Protocol.h"

namespace AaLargeMsgGw {

constexpr AaLightPrint print{aaRadKey("AaSysComLMsgGW")};
constexpr const char* prefix = "CLargeMsgGW::";

// The text, and what tells the message apart.
void logMessage(EAaSysLogSeverityLevel severity, const AaMessage& message, const char* format, ...)
    AA_PRINTF(3, 4);
void logMessageHeader(EAaSysLogSeverityLevel severity, const void* header, u32 size, const char* text);

// A record's major code.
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
