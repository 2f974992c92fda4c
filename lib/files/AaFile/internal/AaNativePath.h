#pragma once
#include "AaFile.h"
#include "AaMem.h"
#include <string>
#include <sys/statvfs.h>

// Returns the native path of a volume path, or an empty text for an unknown or unmounted volume.
inline std::string aaNativePath(const std::string& path)
{
    char* native = AaFileGetAbsPath(path.c_str());
    if (!native)
        return {};
    std::string result = native;
    AaMemUnRef(&native);
    return result;
}

// Returns the free bytes of the volume that contains the folder, or unknown if the volume does not report
// them.
inline u64 aaRoomIn(const std::string& folder, u64 unknown = 0)
{
    struct statvfs space;
    return statvfs(aaNativePath(folder).c_str(), &space) == 0 ? u64(space.f_bavail) * space.f_frsize
                                                              : unknown;
}
