/* Start and stop of the configuration service, the first code of every process, and the paths of the
   configuration files that the processes of a node share. */
#ifndef AA_CONFIG_H
#define AA_CONFIG_H

#include "AaConfigRet.h"

/* The first call of the daemon and of an application, in their first thread, exactly once. earlyFile: native
   path of the early configuration file, or NULL. */
AA_API u32 AaConfigCeEarlyStartup(const char* earlyFile);
AA_API u32 AaConfigEarlyStartup(void);
/* To be called before them: the CPU affinity is left alone. */
AA_API void AaConfigEarlyStartupDisableCpuAffinityChange(void);

/* Called by the start-up service. */
AA_API u32 AaConfigCeStartup(void);
AA_API u32 AaConfigEeStartup(u32 maxRadDomainCount);
AA_API u32 AaConfigEeShutdown(void);
AA_API u32 AaConfigCeShutdown(void);

/* Readiness: wait for the semaphore and post it back at once, so that every later waiter passes too. NULL
   until AaConfigCeStartup or AaConfigEeStartup. */
typedef struct SAaSem SAaSem;
AA_API SAaSem* AaConfigMasterNidSem; /* the master node id is known */
AA_API SAaSem* AaConfigOwnNidSem;    /* other nodes can be reached */
AA_API SAaSem* AaConfigDynCpidSem;   /* dynamic CPIDs can be registered */
AA_API SAaSem* AaConfigMbServerSem;  /* the broker server is online */
AA_API SAaSem* AaConfigMblocalSem;   /* the process's broker part is online */

/* Paths of the configuration files, at most 255 characters; NULL until mapped. */
AA_API char* earlyFilePath;
AA_API char* confFilePath;         /* R&D parameters of the system */
AA_API char* oneConfFilePath;      /* the same, for one start only */
AA_API char* localConfFilePath;    /* R&D parameters of single processes */
AA_API char* localOneConfFilePath; /* the same, for one start only */
AA_API char* pcfFilePath;          /* persistent tags */
AA_API char* osPcfFilePath;

/* Files of volume paths. 1 done, 0 failed; NULL leaves the user or group. */
AA_API u32 AaConfigSetFileOwnerAndPermission(const char* path, const char* user, const char* group, u32 mode);
/* Group "btssw" and mode 0664 for a new file; in the CE also for an old one of another group. */
AA_API u32 AaConfigSetFileOwnerAndPermissionIfNeeded(u32 created, const char* path);

/* Keeps the last prints of a feature in a ring buffer that troubleshooting snapshots collect as a file. 1
 *done. featureId must stay. */
AA_API u32 AaConfigFeatureBufferAndLogFileRegister(u32 logSize, const u32* featureId, const char* logicalName,
                                                   const char* physicalPath);
AA_API void AaConfigFeatureBufferAndLogFileDeRegister(u32 featureId, const char* logicalName);

AA_API void AaConfigRegisterPostStartupMeasure(void);

/* Tag observers. */
AA_API void AaConfigTagListener(const char* name, const void* value, u32 length);
AA_API void AaConfigMeassurePostStartup(const char* name, const void* value, u32 length);
AA_API u32 AaConfigTagDataIsValid(const char* name, const void* value, u32 length);

#endif
