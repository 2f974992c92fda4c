#pragma once
#include "AaFile.h"
#include "AaMem.h"
#include <string>
#include <sys/statvfs.h>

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

// Bytes that still fit into a folder's volume; unknown when the volume does not tell.
inline u64 aaRoomIn(const std::string& folder, u64 unknown = 0)
{
    struct statvfs space;
    return statvfs(aaNativePath(folder).c_str(), &space) == 0 ? u64(space.f_bavail) * space.f_frsize
                                                              : unknown;
}
