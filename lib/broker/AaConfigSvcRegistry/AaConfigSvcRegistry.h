/* The service registry: services register under a name, a version and a scope and are found by others, who
   may also be told by message when one comes or goes. */
#ifndef AA_CONFIG_SVC_REGISTRY_H
#define AA_CONFIG_SVC_REGISTRY_H

#include "AaConfigRet.h"

typedef enum EAaConfigSvcScope {
    EAaConfigSvcScope_EE = 1,    /* seen by the registering process */
    EAaConfigSvcScope_CE = 2,    /* by all processes of the node */
    EAaConfigSvcScope_GLOBAL = 3 /* by all nodes */
} EAaConfigSvcScope;

#define AACONFIG_SVC_ANY_MINOR_SUBSCRIBED 0xFFFFFFFFu
#define AACONFIG_SVC_ANY_MINOR_LOOKUP 0x3FFu

/* Payload of the notifications, its words big-endian. scope and sicad are 0 when the service is gone. */
#define AACONFIG_SVC_REG_NOTIF_MSG 0x1B9C
typedef struct SAaConfigSvcRecord {
    char name[80];
    u32 majorVersion;
    u32 minorVersion;
    u32 scope;
    u32 sicad;
    u32 eeId;
    u32 resend;
} SAaConfigSvcRecord;

/* Results; released with AaMemUnRef. A lookup that finds nothing gives EAaConfigRet_NotRegistered. */
typedef struct SAaConfigSvcAddress {
    u32 minorVersion;
    u32 sicad;
} SAaConfigSvcAddress;
typedef struct SAaConfigSvcGetResult {
    u32 count;
    SAaConfigSvcAddress services[1]; /* count */
} SAaConfigSvcGetResult;
typedef struct SAaConfigSvcName {
    char name[80];
    u32 majorVersion;
    u32 minorVersion;
    u32 scope;
} SAaConfigSvcName;
typedef struct SAaConfigSvcReverseLookupResult {
    u32 count;
    SAaConfigSvcName services[1]; /* count */
} SAaConfigSvcReverseLookupResult;

/* EAaConfigRet_NotReady: try again a moment later. A registration for all nodes is refused so until the
   broker server is known, and the daemon may start its applications before that.
   EAaConfigRet_InvalidParameter: the service is offered already. What a process offered is withdrawn about a
   second after it has ended, and at once when another of its node registers it. */
AA_API EAaConfigRet AaConfigRegisterService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                            u32 sicad);
AA_API EAaConfigRet AaConfigUnRegisterService(const char* name, u32 majorVersion, u32 minorVersion);
AA_API EAaConfigRet AaConfigSubscribeService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                             u32 sicad);
AA_API EAaConfigRet AaConfigUnSubscribeService(const char* name, u32 majorVersion, u32 minorVersion,
                                               u32 sicad);
AA_API EAaConfigRet AaConfigGetService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                       SAaConfigSvcGetResult** result);
/* Looks again every 100 ms; timeout in ms, 0 waits without limit. */
AA_API EAaConfigRet AaConfigGetServiceWithTimeout(const char* name, u32 majorVersion, u32 minorVersion,
                                                  u32 scope, u32 timeout, SAaConfigSvcGetResult** result);
AA_API EAaConfigRet AaConfigReverseLookupOfService(u32 sicad, SAaConfigSvcReverseLookupResult** result);
AA_API u32 AaConfigSvcRegIsLocalReady(void);
AA_API u32 AaConfigSvcRegIsReady(void);

/* Start and stop, called by the start-up and configuration services only. */
AA_API EAaConfigRet AaConfigSvcEeStartup(void);
AA_API EAaConfigRet AaConfigSvcEeShutdown(void);
AA_API void AaConfigSvcRegistryAddShellCommands(void);

#endif
