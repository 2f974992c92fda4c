// Copies one entry between native paths.
#pragma once
#include "AaFile.h"

// status is that of the source. With preserve, the copy gets its owner and group. NotFound means that the
// source has vanished, AttributeError that the copy is complete but has another owner.
EAaFileRet copyFile(const char* source, const char* destination, const SAaFileStat& status, bool preserve);
EAaFileRet createDirectoryNode(const char* path, const SAaFileStat& status, bool preserve);
