#pragma once
#include "AaFileVolumes.h"
#include <algorithm>
#include <string>

// A text as one name in a folder: '_' stands for '/' and for what the file service neither opens nor lists.
inline std::string aaPortableName(std::string text)
{
    std::ranges::replace_if(
        text, [](char c) { return c == '/' || !aaFileCheckPortableName(std::string(1, c).c_str()); }, '_');
    return text;
}
