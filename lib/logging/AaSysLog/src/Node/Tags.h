// Reading tags that may be missing.
#pragma once
#include "AaConfigTag.h"
#include "AaMem.h"
#include <cstring>
#include <string>

inline u32 aaTagU32(const char* name, u32 missing = 0)
{
    u32 value = missing;
    return AaConfigTagGetU32(name, &value) == EAaConfigRet_Ok ? value : missing;
}

inline u16 aaTagU16(const char* name, u16 missing = 0)
{
    u16 value = missing;
    return AaConfigTagGetU16(name, &value) == EAaConfigRet_Ok ? value : missing;
}

inline std::string aaTagString(const char* name)
{
    char* value = nullptr;
    u32 length = 0;
    if (AaConfigTagGetString(name, &value, &length) != EAaConfigRet_Ok || !value)
        return {};
    std::string text(value, strnlen(value, length));
    AaMemUnRef(&value);
    return text;
}
