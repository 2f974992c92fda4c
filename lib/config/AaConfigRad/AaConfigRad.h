/* R&D parameters: 32-bit values. The high 16 bits of a parameter's key are its domain, the low 16 bits its
   index. Each process has its own table; the R&D master synchronises the processes and nodes of a system. The
   value of a component's own key switches its debug prints on.

   AaConfigRadGetValue takes no lock and allocates no memory. It may be called at any time, also in signal
   handlers. */
#ifndef AA_CONFIG_RAD_H
#define AA_CONFIG_RAD_H

#include "AaConfigRet.h"

typedef void (*TAaConfigRadCallback)(u32 tag, u32 value);

typedef struct SAaConfigRadParams {
    u32 tag;  /* parameter index */
    u32 size; /* 4 */
    u32 value;
} SAaConfigRadParams;

enum EAaConfigRadParamSetMask {
    EAaConfigRadParamSetMask_Current = 1,
    EAaConfigRadParamSetMask_OneReset = 2,
    EAaConfigRadParamSetMask_Persistent = 4
};

typedef struct SAaConfigRadParamData {
    u32 tag; /* parameter index */
    u32 defaultValue;
    u32 currentValue;
    u32 oneResetValue;
    u32 persistentValue;
    u32 setMask; /* EAaConfigRadParamSetMask; 0 for the default */
} SAaConfigRadParamData;

typedef struct SAaConfigRadSyncParams {
    u32 tag;  /* parameter index */
    u32 size; /* 4 */
    u32 defaultValue;
    u32 currentValue;
    u32 flashSet;
    u32 flashValue;
} SAaConfigRadSyncParams;

typedef enum EAaConfigRadSettingType {
    EAaConfigRadSettingType_Factory = 0,
    EAaConfigRadSettingType_Dynamic = 1,
    EAaConfigRadSettingType_Persistent = 2,
    EAaConfigRadSettingType_FactoryAllDomains = 3,
    EAaConfigRadSettingType_PersistentOneReset = 4
} EAaConfigRadSettingType;

/* Values. */
AA_API u32 AaConfigRadGetValue(u32 tag); /* 0 if it does not exist */
AA_API EAaConfigRet AaConfigRadSetValue(u32 tag, u32 value);
AA_API EAaConfigRet AaConfigRadUpdateDefaultValue(u32 tag, u32 value);
AA_API EAaConfigRet AaConfigRadSetDefaultValues(u32 domain);
AA_API EAaConfigRet AaConfigRadRestoreDefaultValues(u32 domain, const u16* indices, u32 count);

/* Domains 0 to 104; the library uses 1, 35 and 63. Each process registers the domains that it uses. The
   initialisation function calls AaConfigRadSetMaxTagCount once (at most 2500), and AaConfigRadSetDefault for
   each parameter. Names are not copied. RegisterDomain and RegisterDomainSynch do the same. */
AA_API EAaConfigRet AaConfigRadRegisterDomain(u32 domain, const char* name, void (*initFunction)(void));
AA_API EAaConfigRet AaConfigRadRegisterDomainSynch(u32 domain, const char* name, void (*initFunction)(void));
AA_API EAaConfigRet AaConfigRadSetDomain(u32 domain, const char* name, u32* values, u32 count,
                                         const char** names);
AA_API EAaConfigRet AaConfigRadSetMaxTagCount(u32 domain, u32 count);
AA_API EAaConfigRet AaConfigRadSetDefault(u32 tag, const char* name, u32 defaultValue);
AA_API void AaConfigRadUnRegisterDomain(u32 domain);
AA_API void AaConfigRadFreeDomain(u32 domain);
AA_API EAaConfigRet AaConfigRadSetMaxDomainCount(u32 count);
AA_API i32 AaConfigRadGetMaxDomainCount(void);

/* Return a name, or NULL if there is none. */
AA_API const char* AaConfigRadGetDomainString(u32 tag);
AA_API const char* AaConfigRadGetTagString(u32 tag);
/* Writes the name of the tag that is set when a domain is synchronised with the master. Returns like
   snprintf. */
AA_API i32 AaConfigRadGetDomainSynchedTagString(char* buffer, u32 size, u32 domain);

/* Read a whole domain. The arrays must have room for AaConfigRadGetTagCount records. */
AA_API u32 AaConfigRadGetTagCount(u32 domain);
AA_API i32 AaConfigRadGetNonDefaultTagCount(u32 domain);
AA_API void AaConfigRadGetAllTags(SAaConfigRadParams* params, u32 domain);
AA_API void AaConfigRadGetAllDefTags(SAaConfigRadParams* params, u32 domain);
AA_API void AaConfigRadGetAllSyncTags(SAaConfigRadSyncParams* params, u32 domain);
AA_API void AaConfigRadGetAllFlashTags(SAaConfigRadSyncParams* params, u32 domain, u32 count);
AA_API void AaConfigRadGetAllRadsData(u32 domain, SAaConfigRadParamData* params);
AA_API void AaConfigRadGetSelectedRadsData(u32 domain, SAaConfigRadParamData* params, u32 count);
AA_API void AaConfigRadGetNonDefaultTagsData(u32 domain, SAaConfigRadParamData* params);

/* Callbacks run in the thread that makes the change, under the R&D locks, so they must not block. A callback
   may unregister itself. */
AA_API EAaConfigRet AaConfigRadFlagRegister(u32 tag, TAaConfigRadCallback callback);
AA_API EAaConfigRet AaConfigRadFlagUnregister(u32 tag, TAaConfigRadCallback callback);
AA_API EAaConfigRet AaConfigRadDomainRegister(u32 domain, TAaConfigRadCallback callback);
AA_API EAaConfigRet AaConfigRadDomainUnregister(u32 domain, TAaConfigRadCallback callback);

/* Messages to subscribed SysCom addresses: {key, new value} for a changed value, {domain} for a domain that
   was restored or updated as a whole. The words are in host order. */
#define AACONFIG_RAD_CHANGE_NOTIF_MSG 0x08D1
#define AACONFIG_RAD_UPDATE_NOTIF_MSG 0x1B90
AA_API EAaConfigRet AaConfigRadSubscribeNotifs(u32 tag, u32 address);
AA_API void AaConfigRadUnSubscribeNotifs(u32 tag, u32 address);
AA_API EAaConfigRet AaConfigRadSubscribeDomainUpdate(u32 domain, u32 address);
AA_API void AaConfigRadUnSubscribeDomainUpdate(u32 domain, u32 address);

/* Requests to the R&D master, for system-wide values (Global) or values of single nodes (Local). They wait at
   most 10 s for the answer. setMask is an EAaConfigRadParamSetMask. Reading with *count 0 and *params NULL
   returns all parameters in a new array (release with AaMemUnRef); otherwise the caller's *count records are
   filled according to their indices. */
AA_API EAaConfigRet AaConfigRadSetMasterValue(u32 tag, u32 value);
AA_API EAaConfigRet AaConfigRadSetGlobalValues(u32 setMask, u32 domain, u32 count,
                                               SAaConfigRadParams* params);
AA_API EAaConfigRet AaConfigRadSetLocalValues(u32 setMask, u32 nodeCount, u16* nodes, u32 domain, u32 count,
                                              SAaConfigRadParams* params);
AA_API EAaConfigRet AaConfigRadRestoreGlobalDefaults(u32 setMask, u32 domain, u32 count, u32* indices);
AA_API EAaConfigRet AaConfigRadRestoreLocalDefaults(u32 setMask, u32 nodeCount, u16* nodes, u32 domain,
                                                    u32 count, u32* indices);
AA_API EAaConfigRet AaConfigRadRestoreDomainGlobalDefaults(u32 setMask, u32 domain);
AA_API EAaConfigRet AaConfigRadRestoreDomainLocalDefaults(u32 setMask, u32 domain, u32 nodeCount, u16* nodes);
AA_API EAaConfigRet AaConfigRadRestoreAllDomainsGlobalDefaults(u32 setMask);
AA_API EAaConfigRet AaConfigRadRestoreAllDomainsLocalDefaults(u32 setMask, u32 nodeCount, u16* nodes);
AA_API EAaConfigRet AaConfigRadGetGlobalValues(u32 domain, u32* count, SAaConfigRadParamData** params);
AA_API EAaConfigRet AaConfigRadGetLocalValues(u32 domain, u32 node, u32* count,
                                              SAaConfigRadParamData** params);
AA_API EAaConfigRet AaConfigRadGetGlobalNonDefaults(u32 domain, u32* count, SAaConfigRadParamData** params);
AA_API EAaConfigRet AaConfigRadGetLocalNonDefaults(u32 domain, u32 node, u32* count,
                                                   SAaConfigRadParamData** params);

/* Start and stop, called by the start-up and configuration services only. */
AA_API EAaConfigRet AaConfigRadCeStartup(void);
AA_API EAaConfigRet AaConfigRadEeStartup(void);
AA_API EAaConfigRet AaConfigRadPrepareShutdown(void);
AA_API EAaConfigRet AaConfigRadEeShutdown(void);
AA_API void AaConfigRadWaitConfigurationFile(void);
AA_API void AaConfigRadPersistentMemory(u32 value);
AA_API void AaConfigRadAddShellCommands(void);

#endif
