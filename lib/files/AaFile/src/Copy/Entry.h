// Copying one entry between native paths.
#pragma once
#include "AaFile.h"

// The status is the source's; with preserve the copy gets its owner and group. NotFound tells that the source
// has vanished, AttributeError that the copy is whole but has another owner.
EAaFileRet copyFile(const char* source, const char* destination, const SAaFileStat& status, bool preserve);
EAaFileRet createDirectoryNode(const char* path, const SAaFileStat& status, bool preserve);
