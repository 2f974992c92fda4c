// The plain volumes: folders of the native file system, reached through stdio.
#pragma once
#include "AaFileStreams.h"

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

// The value of the R&D parameter that switches single stream operations to their traced forms: two bits each,
// 0 plain, 1 traced. 0, or 34 when a field is out of range; those before it are applied.
u32 AaFileStdio_ChangeNotif(u32 traceConfig);
