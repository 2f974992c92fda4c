#include "Print.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include <algorithm>
#include <cstring>

void AaConfigTagLogData(const char* function, EAaSysLogSeverityLevel severity, const char* name,
                        const void* value, u32 length, u32 type)
{
    if (severity == Dbg && !AaConfigRadGetValue(print.featureId))
        return;
    u16 word = 0;
    u32 wide = 0;
    switch (type) {
    case EAaConfigTagType_U16:
        std::memcpy(&word, value, std::min<size_t>(length, sizeof word));
        return print(severity, "%s: name = '%s', value = 0x%04x, length = %u, type = %u", function, name,
                     word, length, type);
    case EAaConfigTagType_U32:
        std::memcpy(&wide, value, std::min<size_t>(length, sizeof wide));
        return print(severity, "%s: name = '%s', value = 0x%08x, length = %u, type = %u", function, name,
                     wide, length, type);
    case EAaConfigTagType_String:
        return print(severity, "%s: name = '%s', value = '%.*s', length = %u, type = %u", function, name,
                     int(length), static_cast<const char*>(value), length, type);
    case EAaConfigTagType_Any:
        return AaSysLogPrintHD(severity, value, length,
                               "%s: name = '%s', length = %u, type = %u, value:", function, name, length,
                               type);
    case EAaConfigTagType_Invalid:
        return print(severity, "%s: name = '%s', type = %u", function, name, type);
    default:
        return print(severity, "%s: name = '%s', unknown type = %u", function, name, type);
    }
}
