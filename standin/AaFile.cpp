// The file service until it is there: no volume is mounted.
#include "AaFile.h"
#include "AaFileTar.h"

#define WEAK __attribute__((weak))

WEAK SAaFileStream* AaFileOpen(const char*, const char*) { return nullptr; }
WEAK SAaFileStream* AaFileOpenErrno(const char*, const char*, int*) { return nullptr; }
WEAK int AaFileClose(SAaFileStream*) { return -1; }
WEAK size_t AaFileRead(void*, size_t, size_t, SAaFileStream*) { return 0; }
WEAK size_t AaFileWrite(const void*, size_t, size_t, SAaFileStream*) { return 0; }
WEAK char* AaFileReadLine(char*, size_t, SAaFileStream*) { return nullptr; }
WEAK i64 AaFileGetSize(SAaFileStream*) { return -1; }
WEAK i64 AaFileGetSizeOf(const char*) { return -1; }
WEAK char* AaFileGetAbsPath(const char*) { return nullptr; }
WEAK EAaFileRet AaFileListDir(SAaFileDirNode***, u32*, const char*, u32) { return EAaFileRet_Error; }
WEAK EAaFileRet AaFileListDirExt(SAaFileDirNode***, u32*, const char*, u32) { return EAaFileRet_Error; }
WEAK void AaFileFreeListDirArray(SAaFileDirNode***) {}
WEAK EAaFileRet AaFileCreateDir(const char*) { return EAaFileRet_Error; }
WEAK EAaFileRet AaFileRemoveDir(const char*) { return EAaFileRet_Error; }
WEAK bool AaFileDirExists(const char*) { return false; }
WEAK bool AaFileExists(const char*) { return false; }
WEAK EAaFileRet AaFileRemove(const char*) { return EAaFileRet_Error; }
WEAK EAaFileRet AaFileRename(const char*, const char*) { return EAaFileRet_Error; }
WEAK int AaFileCeStartup(void) { return 0; }
WEAK int AaFileEeStartup(void) { return 0; }
WEAK int AaFileListenerEeInit(void) { return 0; }
WEAK int AaFileListenerEeUninit(void) { return 0; }
WEAK void AaFileFinalizeEeStartup(void) {}
WEAK void AaFileAddShellCommands(void) {}
WEAK i32 AaFileTarItemArray(const char*, const char* const*, u32, const char*) { return -1; }
