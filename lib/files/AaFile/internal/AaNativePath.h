#pragma once
#include "AaFile.h"
#include "AaMem.h"
#include <string>

// The operating system's name of a volume path; empty for an unknown or unmounted volume.
inline std::string aaNativePath(const std::string& path)
{
    char* native = AaFileGetAbsPath(path.c_str());
    if (!native)
        return {};
    std::string result = native;
    AaMemUnRef(&native);
    return result;
}
