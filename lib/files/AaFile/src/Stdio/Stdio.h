// The plain volumes: folders of the native file system. stdio reads and writes their files.
#pragma once
#include "AaFileStreams.h"
#include "AaFileTraces.h"

// The functions in the volumes' tables. The encrypted volume uses some of them too.
int AaFileStdio_Open(const char* mountPath, SAaFileStream* stream, const char* relative, const char* mode,
                     u32 attributes, int* error);
EAaFileRet AaFileStdio_Remove(const char* nativePath);
EAaFileRet AaFileStdio_Rename(const char* mountPath, const char* source, const char* destination);
EAaFileRet AaFileStdio_CreateDir(const char* nativePath);
EAaFileRet AaFileStdio_ListDir(SAaFileDirNode*** array, u32* count, const char* prefix, const char* mountPath,
                               const char* relative, bool recursive, bool withAllItems);
EAaFileRet AaFileStdio_RemoveDir(const char* mountPath, const char* prefix, const char* relative);

extern SAaFileStreamOperations stdioStreamOperations;

// The mount path from a tag's value. It ends with '/' if there is room for it.
struct MountText {
    char text[AAFILE_MOUNT_PATH_SIZE];
    MountText(const void* value, u32 length);
};
// For the observers of the volumes' tags. Prints an error and returns false if the value is missing or too
// long.
bool isUsableTagValue(const char* name, const void* value, u32 length);
// The observer of the RAM disk's tags in the CE, "sys.fs.raml.size" and "sys.fs.raml.path".
void aaFileRamDiskListener(const char* name, const void* value, u32 length);
