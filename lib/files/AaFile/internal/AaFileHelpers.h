// Questions about names on volumes that other services of the library ask.
#pragma once
#include "AaFile.h"
#include <sys/stat.h>

enum class AaFileType { Regular, Directory, CharacterDevice, BlockDevice, Fifo, Link, Socket };
bool aaFileIsFiletype(const char* path, AaFileType type); // links are not followed
// Sizes of all entries below a folder, or -1.
i64 aaFileGetDirSize(const char* path);
EAaFileRet aaFileConvertStat(const struct stat* native, SAaFileStat* stat);
bool aaFileIsSeekInVolumePossible(const char* path);
