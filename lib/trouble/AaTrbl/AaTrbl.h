/* Lets services add files to troubleshooting snapshots of the node.

   A service registers a file once. For a snapshot, one EU of its process freezes all files (prepare), has
   them written one by one (store), and releases each (delete), even if it was not fetched. So delete must not
   remove data that exists only once. It does not run after a failed store. The callbacks run one after the
   other, without a lock of this service. They should not register or unregister files. */
#ifndef AA_TRBL_H
#define AA_TRBL_H

#include "AaBase.h"

typedef enum EAaTrblRet {
    EAaTrblRet_Ok = 0,
    EAaTrblRet_Error = 1,
    EAaTrblRet_NotStarted = 2,
    EAaTrblRet_NoMemory = 3,
    EAaTrblRet_Locked = 4
} EAaTrblRet;

typedef enum EAaTrblPriority {
    EAaTrblPriority_High = 0,
    EAaTrblPriority_Normal = 1,
    EAaTrblPriority_Low = 2
} EAaTrblPriority;

/* A snapshot contains the files whose priority is not above its coverage. */
typedef enum EAaTrblCoverage {
    EAaTrblCoverage_Minor = 0,
    EAaTrblCoverage_Normal = 1,
    EAaTrblCoverage_Full = 2
} EAaTrblCoverage;

typedef enum EAaTrblStatus {
    EAaTrblStatus_FreezedOk = 0,
    EAaTrblStatus_FileUploadable = 1,
    EAaTrblStatus_NoFiles = 2,
    EAaTrblStatus_Error = 3
} EAaTrblStatus;

#define AATRBL_NAME_SIZE 80 /* for logical and physical names, including the NUL */

#define AATRBL_CB_OK 0
#define AATRBL_CB_FAILED 1
#define AATRBL_CB_NOT_READY 2

/* A file needs all three callbacks. prepare returns 0: ready, 2: nothing to offer now, other values: failed.
   store returns 0 when the file is complete at its physical name. The result of delete is ignored.
   compression is 1 if the file is already compressed, otherwise 0. */
typedef int (*TAaTrblFileCb)(const char* logicalName, const void* userData);

AA_API EAaTrblRet AaTrblFileRegister(const char* logicalName, const char* physicalName, u32 priority,
                                     u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                                     TAaTrblFileCb deleteCb, const void* userData);
/* Like AaTrblFileRegister, but the file is unregistered after its delete callback. */
AA_API EAaTrblRet AaTrblFileRegisterOneShot(const char* logicalName, const char* physicalName, u32 priority,
                                            u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                                            TAaTrblFileCb deleteCb, const void* userData);
/* Returns EAaTrblRet_Locked while the file is part of a snapshot. */
AA_API EAaTrblRet AaTrblFileUnregister(const char* logicalName);
AA_API u32 AaTrblIsFileRegistered(const char* logicalName);
AA_API void AaTrblIntPrintRegFileInfo(void);
/* Unregisters every file that is not part of a snapshot. */
AA_API EAaTrblRet AaTrblIntFlushFiles(void);

/* Registers a callback that runs before every snapshot; the last one registered runs first. It gets the
   requested coverage. Returns 0: done, 1: refused. Unregistering waits for a running callback. */
typedef void (*TAaTrblPreSnapshotCb)(u32 coverage, const void* userData);
AA_API u32 AaTrblPreSnapshotCbRegister(const char* name, TAaTrblPreSnapshotCb callback, const void* userData);
AA_API u32 AaTrblPreSnapshotCbUnRegister(const char* name);
AA_API u32 AaTrblIsPreSnapshotCbRegistered(const char* name);

AA_API const char* AaTrblCoverageToStr(u32 coverage);
AA_API const char* AaTrblStatusToStr(u32 status);
AA_API const char* AaTrblPriorityToStr(u32 priority);
AA_API const char* AaTrblTBooleanToStr(u32 value);

/* Start and stop; only the start-up service calls these. */
AA_API EAaTrblRet AaTrblCeStartup(void);
AA_API EAaTrblRet AaTrblCeShutdown(void);
AA_API EAaTrblRet AaTrblEeStartup(void);
AA_API EAaTrblRet AaTrblEeShutdown(void);
AA_API i32 AaTrblAddShellCommands(void);

#endif
