/* Start and stop of the configuration service, which runs before all others in every process, and the paths
   of the configuration files that the processes of a node share. */
#ifndef AA_CONFIG_H
#define AA_CONFIG_H

#include "AaConfigRet.h"

/* The first call of the daemon and of an application, made exactly once, in their first thread. earlyFile is
   the native path of the early configuration file, or NULL. */
AA_API u32 AaConfigCeEarlyStartup(const char* earlyFile);
AA_API u32 AaConfigEarlyStartup(void);
/* Call before the early start-up to leave the CPU affinity unchanged. */
AA_API void AaConfigEarlyStartupDisableCpuAffinityChange(void);

/* Called by the start-up service. */
AA_API u32 AaConfigCeStartup(void);
AA_API u32 AaConfigEeStartup(u32 maxRadDomainCount);
AA_API u32 AaConfigEeShutdown(void);
AA_API u32 AaConfigCeShutdown(void);

/* Semaphores for readiness. Wait for one and post it again at once, so that later waiters pass too. NULL
   until AaConfigCeStartup or AaConfigEeStartup. */
typedef struct SAaSem SAaSem;
AA_API SAaSem* AaConfigMasterNidSem; /* the master node id is known */
AA_API SAaSem* AaConfigOwnNidSem;    /* other nodes can be reached */
AA_API SAaSem* AaConfigDynCpidSem;   /* dynamic CPIDs can be registered */
AA_API SAaSem* AaConfigMbServerSem;  /* the broker server is online */
AA_API SAaSem* AaConfigMblocalSem;   /* the process's broker part is online */

/* Paths of the configuration files, at most 255 characters. NULL until mapped. */
AA_API char* earlyFilePath;
AA_API char* confFilePath;         /* R&D parameters of the system */
AA_API char* oneConfFilePath;      /* the same, for one start only */
AA_API char* localConfFilePath;    /* R&D parameters of single processes */
AA_API char* localOneConfFilePath; /* the same, for one start only */
AA_API char* pcfFilePath;          /* persistent tags */
AA_API char* osPcfFilePath;

/* Takes a volume path. A NULL user or group stays unchanged. Returns 1, or 0 on failure. */
AA_API u32 AaConfigSetFileOwnerAndPermission(const char* path, const char* user, const char* group, u32 mode);
/* Gives a new file the group "btssw" and mode 0664. In the CE, also changes an old file with another
   group. */
AA_API u32 AaConfigSetFileOwnerAndPermissionIfNeeded(u32 created, const char* path);

/* Keeps the last prints of a feature in a ring buffer, which troubleshooting snapshots collect as a file.
   Returns 1 on success. *featureId must stay valid. */
AA_API u32 AaConfigFeatureBufferAndLogFileRegister(u32 logSize, const u32* featureId, const char* logicalName,
                                                   const char* physicalPath);
AA_API void AaConfigFeatureBufferAndLogFileDeRegister(u32 featureId, const char* logicalName);

AA_API void AaConfigRegisterPostStartupMeasure(void);

/* Tag observers. */
AA_API void AaConfigTagListener(const char* name, const void* value, u32 length);
AA_API void AaConfigMeassurePostStartup(const char* name, const void* value, u32 length);
AA_API u32 AaConfigTagDataIsValid(const char* name, const void* value, u32 length);

#endif
