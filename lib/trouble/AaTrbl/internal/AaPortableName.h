#pragma once
#include "AaFileVolumes.h"
#include <algorithm>
#include <string>

// Converts a text to a file name: '_' replaces '/' and all characters that the file service doesn't accept.
inline std::string aaPortableName(std::string text)
{
    std::ranges::replace_if(
        text, [](char c) { return c == '/' || !aaFileCheckPortableName(std::string(1, c).c_str()); }, '_');
    return text;
}
