/* Transfers files between nodes over SysCom. The daemon of every node serves the node's volumes. Any thread
   of any process may call these functions; each call blocks until it is done. Paths are volume paths of at
   most 239 characters, or 234 for the destination of a transfer. remoteNode may be the own node.

   A transfer writes "NAME.part" and renames it at its end. It never replaces an existing file. If a process
   is killed during an upload, the remote node refuses the file's name for up to half a minute
   (EAaFileSicFtpRet_FileNotWritable). Then the incomplete file may stay there as "NAME.part.outdated", until
   the next transfer to NAME begins. */
#ifndef AA_FILE_SIC_FTP_H
#define AA_FILE_SIC_FTP_H

#include "AaSysComTypes.h"

#define AAFILE_SICFTP_CPID 0x614

typedef enum EAaFileSicFtpRet {
    EAaFileSicFtpRet_OK = 0,
    EAaFileSicFtpRet_Timeout = -1,
    EAaFileSicFtpRet_AccessViolation = -2,
    EAaFileSicFtpRet_FileAlreadyExists = -3,
    EAaFileSicFtpRet_FileNotFound = -4,
    EAaFileSicFtpRet_FileNotReadable = -5,
    EAaFileSicFtpRet_FileNotWritable = -6,
    EAaFileSicFtpRet_FileCopyError = -7,
    EAaFileSicFtpRet_DirNotFound = -8,
    EAaFileSicFtpRet_DirNotReadable = -9,
    EAaFileSicFtpRet_DirNotWritable = -10,
    EAaFileSicFtpRet_DirCopyError = -11,
    EAaFileSicFtpRet_NoMemory = -12,
    EAaFileSicFtpRet_ReadError = -13,
    EAaFileSicFtpRet_WriteError = -14,
    EAaFileSicFtpRet_SeekError = -15,
    EAaFileSicFtpRet_RenameError = -16,
    EAaFileSicFtpRet_StatError = -17,
    EAaFileSicFtpRet_AddressFailure = -18,
    EAaFileSicFtpRet_MessageFailure = -19,
    EAaFileSicFtpRet_NoTransferInProgress = -20,
    EAaFileSicFtpRet_OutOfRange = -21, /* also for files of 4 GiB or more */
    EAaFileSicFtpRet_UndefinedError = -22,
    EAaFileSicFtpRet_NotPortable = -23,
    EAaFileSicFtpRet_InvalidParameter = -24
} EAaFileSicFtpRet;

/* The results of AaFileSicFtpExists. */
typedef enum EAaFileSicFtpItemType {
    EAaFileSicFtpItemType_Undefined = 0,
    EAaFileSicFtpItemType_File = 1,
    EAaFileSicFtpItemType_Dir = 2
} EAaFileSicFtpItemType;

typedef struct SAaFileSicFtpListResult {
    u32 count;
    char* list; /* each entry ends with "\n"; only set on success; release it with AaMemUnRef */
} SAaFileSicFtpListResult;

/* Put copies a file to the remote node, Get copies one from there. The Xz functions compress the local file;
   AaFileSicFtpGetXz uses a buffer of 16 KiB and preset 0. */
AA_API EAaFileSicFtpRet AaFileSicFtpPut(TAaSysComNid remoteNode, const char* srcFilePath,
                                        const char* destFilePath);
AA_API EAaFileSicFtpRet AaFileSicFtpGet(TAaSysComNid remoteNode, const char* srcFilePath,
                                        const char* destFilePath);
AA_API EAaFileSicFtpRet AaFileSicFtpGetXz(TAaSysComNid remoteNode, const char* srcFilePath,
                                          const char* destFilePath);
AA_API EAaFileSicFtpRet AaFileSicFtpGetXzExt(TAaSysComNid remoteNode, const char* srcFilePath,
                                             const char* destFilePath, u32 bufferSize, u32 xzPreset);

/* All paths of these calls are on the remote node. */
AA_API EAaFileSicFtpRet AaFileSicFtpGetSize(TAaSysComNid remoteNode, const char* path, u32* size);
AA_API EAaFileSicFtpRet AaFileSicFtpExists(TAaSysComNid remoteNode, const char* path, u32* type);
AA_API EAaFileSicFtpRet AaFileSicFtpRemove(TAaSysComNid remoteNode, const char* destFilePath);
AA_API EAaFileSicFtpRet AaFileSicFtpCreateDir(TAaSysComNid remoteNode, const char* dirPath);
AA_API EAaFileSicFtpRet AaFileSicFtpRemoveDir(TAaSysComNid remoteNode, const char* dirPath);
AA_API EAaFileSicFtpRet AaFileSicFtpCopy(TAaSysComNid remoteNode, const char* srcFilePath,
                                         const char* destFilePath);
AA_API EAaFileSicFtpRet AaFileSicFtpCopyDir(TAaSysComNid remoteNode, const char* srcDirPath,
                                            const char* destDirPath);
/* AaFileSicFtpList returns names, AaFileSicFtpListRecursive volume paths. */
AA_API EAaFileSicFtpRet AaFileSicFtpList(TAaSysComNid remoteNode, const char* path,
                                         SAaFileSicFtpListResult* result);
AA_API EAaFileSicFtpRet AaFileSicFtpListRecursive(TAaSysComNid remoteNode, const char* path,
                                                  SAaFileSicFtpListResult* result);

AA_API void AaFileSicFtpPrintCallstack(u32 severity, u32 featureId, const char* functionName);

/* Settings of this process, in bytes and microseconds. Each transfer sets the first two from tags. */
AA_API u32 aaFileSicFtpMaxChunkSize;
AA_API u32 aaFileSicFtpMaxBlockSize;
AA_API u32 aaFileSicFtpClientTimeout;
AA_API u32 aaFileSicFtpCopyTimeout;
AA_API u32 aaFileSicFtpCopyDirTimeout;

/* Only the start-up service and the shell call these. */
AA_API i32 AaFileSicFtpInit(void);
AA_API i32 AaFileShellSicFtpCommand(i32 argc, char** argv);

#endif
