/* Files on volumes. "/ram/x" names a file, wherever the volume "/ram/" is on this machine. A path without a
   slash at the beginning is on "/ram/", or on the volume that R&D parameter 0x10055 selects. */
#ifndef AA_FILE_H
#define AA_FILE_H

#include "AaBase.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

typedef enum EAaFileRet {
    EAaFileRet_Ok = 0,
    EAaFileRet_Error = -1,
    EAaFileRet_AccessDenied = -11,
    EAaFileRet_Busy = -12,
    EAaFileRet_InvalidParameter = -13,
    EAaFileRet_IoError = -14,
    EAaFileRet_IsDirectory = -15,
    EAaFileRet_LinkLoop = -16,
    EAaFileRet_TooManyLinks = -17,
    EAaFileRet_NameTooLong = -18,
    EAaFileRet_NotFound = -19,
    EAaFileRet_NoSpace = -20,
    EAaFileRet_NotDirectory = -21,
    EAaFileRet_CrossVolume = -22,
    EAaFileRet_NoMemory = -23,
    EAaFileRet_AlreadyExists = -27,
    EAaFileRet_NotPortable = -36,
    EAaFileRet_AttributeError = -37
} EAaFileRet;

typedef enum EAaFileVolume {
    EAaFileVolume_Ram = 0,
    EAaFileVolume_Rom = 1,
    EAaFileVolume_Safe = 2,
    EAaFileVolume_Ffs = 3,
    EAaFileVolume_Ffs1 = 4,
    EAaFileVolume_Ffs2 = 5,
    EAaFileVolume_Ffs3 = 6,
    EAaFileVolume_Ffs4 = 7,
    EAaFileVolume_Rpram = 8,
    EAaFileVolume_Logs = 9,
    EAaFileVolume_Raml = 10,
    EAaFileVolume_Stb = 11,
    EAaFileVolume_Pns = 12,
    EAaFileVolume_Invalid = 13
} EAaFileVolume;

typedef struct SAaFileStream SAaFileStream;

typedef struct SAaFileStat {
    u32 mode;
    u32 links;
    u32 uid;
    u32 gid;
    u64 size;
    i64 modificationTime; /* seconds */
} SAaFileStat;

typedef struct SAaFileDirNode {
    char* name; /* last component, part of path */
    char* path; /* volume path; a directory ends with "/" */
    SAaFileStat stat;
    struct SAaFileDirNode* next;
} SAaFileDirNode;

/* Streams. Modes are those of fopen ("r", "w+b", ...). Opening returns NULL on failure. With AaFileOpenErrno,
   *error is then the errno, or 0 if the path or mode is invalid or the path is a directory. "/safe/" encrypts
   its files with the board's keys in /etc/keys.d. Such a file can only be read or written from start to end,
   with "r" or "w", and its size is that of the encrypted file. */
AA_API SAaFileStream* AaFileOpen(const char* path, const char* mode);
AA_API SAaFileStream* AaFileOpenErrno(const char* path, const char* mode, int* error);
/* A file can be open this way only once on the whole node. Until it is closed, all other calls return NULL
   and set *isLocked to 1. The calls above ignore the lock. If the process dies, the lock stays until
   AaFileForceUnlock. */
AA_API SAaFileStream* AaFileOpenWithLock(const char* path, const char* mode, int* isLocked);
AA_API int AaFileForceUnlock(const char* path);
/* Returns 0, or -1 if written data may be lost. Releases the stream in both cases. */
AA_API int AaFileClose(SAaFileStream* stream);
AA_API size_t AaFileRead(void* buffer, size_t size, size_t count, SAaFileStream* stream);
AA_API size_t AaFileWrite(const void* buffer, size_t size, size_t count, SAaFileStream* stream);
/* Reads one line with its line feed, or as much of it as fits. Returns NULL at the end of the file. If the
   last line has no line feed, the call also returns NULL, and the buffer contains that line. */
AA_API char* AaFileReadLine(char* buffer, size_t size, SAaFileStream* stream);
#define AAFILE_SEEK_CUR 0
#define AAFILE_SEEK_END 1
#define AAFILE_SEEK_SET 2
AA_API int AaFileSeek(SAaFileStream* stream, i64 offset, int origin);
AA_API i64 AaFileTell(SAaFileStream* stream);
AA_API int AaFileFlush(SAaFileStream* stream);
AA_API int AaFileSync(SAaFileStream* stream);
AA_API i64 AaFileGetSize(SAaFileStream* stream);
AA_API i64 AaFileGetSizeOf(const char* path);
AA_API int AaFileFlushAll(void);
AA_API int AaFileSyncAll(void);

/* Returns the native path; release it with AaMemUnRef. Returns NULL for an unknown or unmounted volume. */
AA_API char* AaFileGetAbsPath(const char* path);
AA_API bool AaFileIsValidPathNotation(const char* path);
AA_API void AaFilePrintCallstack(u32 severity, u32 featureId, const char* functionName);

/* Directories and names. A listing is an array of count entries; release it with AaFileFreeListDirArray. The
   contents of a directory come before the directory. AaFileListDir leaves out links, and entries without a
   portable volume path. */
AA_API EAaFileRet AaFileListDir(SAaFileDirNode*** array, u32* count, const char* path, u32 recursive);
AA_API EAaFileRet AaFileListDirExt(SAaFileDirNode*** array, u32* count, const char* path, u32 recursive);
AA_API void AaFileFreeListDirArray(SAaFileDirNode*** array);
AA_API EAaFileRet AaFileCreateDir(const char* path); /* its parent must exist */
AA_API EAaFileRet AaFileRemoveDir(const char* path); /* with its contents */
AA_API bool AaFileDirExists(const char* path);       /* follows links */
AA_API bool AaFileExists(const char* path);          /* false for a directory, true for a dangling link */
AA_API EAaFileRet AaFileRemove(const char* path);    /* EAaFileRet_Error if it does not exist */
AA_API EAaFileRet AaFileRename(const char* source, const char* destination); /* within one volume */
AA_API int AaFileCreateSymbLink(const char* target, const char* link);
AA_API int AaFileCreateSymbLinkAbsPath(const char* nativeTarget, const char* link);
AA_API bool AaFileIsSymbLink(const char* path);
/* Copies the native path that the link contains. Returns 0, or -1, also if the path does not fit. */
AA_API int AaFileGetAbsTargetPath(const char* link, char* buffer, u32 size);

/* The disk space of a file in bytes, or -1. */
AA_API i64 AaFileGetUsedDiskSize(SAaFileStream* stream);
AA_API i64 AaFileGetUsedDiskSizeOf(const char* path);
/* Returns 1 if the directory is a mount point, 0 if not, and 2 if this is unknown. */
AA_API u32 AaFileIsFsMounted(const char* path);

/* In the CE: the native path of "/raml/rflogs/" while the RAM disk is mounted. */
AA_API char rflogsPath[256];

/* Only the start-up service calls these. */
AA_API int AaFileCeStartup(void);
AA_API int AaFileEeStartup(void);
AA_API int AaFileEeShutdown(void);
AA_API void AaFileCeShutdown(void);

#endif
