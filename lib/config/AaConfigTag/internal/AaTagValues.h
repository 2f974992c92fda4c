// Reads a tag in one expression: aaTagText(name).value_or("/ram/"). The result is empty if the tag is not set
// or has another type.
#pragma once
#include "AaConfigTag.h"
#include "AaMem.h"
#include <cstring>
#include <optional>
#include <string>

inline std::optional<std::string> aaTagText(const char* name, EAaConfigRet* result = nullptr)
{
    char* value = nullptr;
    u32 length = 0;
    const EAaConfigRet outcome = AaConfigTagGetString(name, &value, &length);
    if (result)
        *result = outcome;
    if (outcome != EAaConfigRet_Ok || !value)
        return {};
    std::string text(value, strnlen(value, length));
    AaMemUnRef(&value);
    return text;
}

inline std::optional<u32> aaTagU32(const char* name)
{
    u32 value = 0;
    return AaConfigTagGetU32(name, &value) == EAaConfigRet_Ok ? std::optional(value) : std::nullopt;
}

inline std::optional<u16> aaTagU16(const char* name)
{
    u16 value = 0;
    return AaConfigTagGetU16(name, &value) == EAaConfigRet_Ok ? std::optional(value) : std::nullopt;
}
