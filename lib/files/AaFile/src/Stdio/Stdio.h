// The plain volumes: folders of the native file system, reached through stdio.
#pragma once
#include "AaFileStreams.h"
#include "AaFileTraces.h"

// The entries of the volumes' tables. The encrypted volume uses some of them too.
int AaFileStdio_Open(const char* mountPath, SAaFileStream* stream, const char* relative, const char* mode,
                     u32 attributes, int* error);
EAaFileRet AaFileStdio_Remove(const char* nativePath);
EAaFileRet AaFileStdio_Rename(const char* mountPath, const char* source, const char* destination);
EAaFileRet AaFileStdio_CreateDir(const char* nativePath);
EAaFileRet AaFileStdio_ListDir(SAaFileDirNode*** array, u32* count, const char* prefix, const char* mountPath,
                               const char* relative, bool recursive, bool withAllItems);
EAaFileRet AaFileStdio_RemoveDir(const char* mountPath, const char* prefix, const char* relative);

extern SAaFileStreamOperations stdioStreamOperations;

// A tag's value as a mount path is stored: ending in '/' where there is room for it.
struct MountText {
    char text[AAFILE_MOUNT_PATH_SIZE];
    MountText(const void* value, u32 length);
};
// For the observers of the volumes' tags. False, with a print, for what is missing or too long.
bool isUsableTagValue(const char* name, const void* value, u32 length);
// Gets the values of the RAM disk's tags in the CE, "sys.fs.raml.size" and "sys.fs.raml.path".
void aaFileRamDiskListener(const char* name, const void* value, u32 length);
