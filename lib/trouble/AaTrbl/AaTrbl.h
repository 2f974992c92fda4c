/* Files that services offer to whoever takes a troubleshooting snapshot of the node. */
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

/* prepare: 0 the file is ready, 2 nothing to offer now, else a failure. store: 0 when the file is complete at
   its physical name. The result of delete is not used. */
typedef int (*TAaTrblFileCb)(const char* logicalName, const void* userData);

AA_API EAaTrblRet AaTrblFileRegister(const char* logicalName, const char* physicalName, u32 priority,
                                     u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                                     TAaTrblFileCb deleteCb, const void* userData);
AA_API EAaTrblRet AaTrblFileUnregister(const char* logicalName);

/* Start and stop, called by the start-up service only. */
AA_API EAaTrblRet AaTrblCeStartup(void);
AA_API EAaTrblRet AaTrblEeStartup(void);
AA_API EAaTrblRet AaTrblEeShutdown(void);
AA_API void AaTrblAddShellCommands(void);

#endif
