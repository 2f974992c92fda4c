/* The service registry. A process registers a service under a name, a version and a scope. Other processes
   can look it up, or subscribe to a message when it comes or goes. */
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

/* Payload of the notifications. Its words are big-endian. scope and sicad are 0 if this version is gone. */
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

/* Results of lookups; release them with AaMemUnRef. If nothing is found: EAaConfigRet_NotRegistered. */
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

/* EAaConfigRet_NotReady: try again a moment later. A registration for all nodes returns this until the broker
   server is known, and the daemon may start its applications before that.
   EAaConfigRet_InvalidParameter: an argument is wrong, or the service is already registered. The services of
   an ended process are withdrawn after about a second, or at once if another process of its node registers
   them. During the first three seconds of a process, this call waits while another process of the node offers
   the service: it may be the program's former instance, which is still ending.

   A successful registration is no lock. Several processes may register a service at the same moment, and a
   process that has just started may not know yet that another node offers it. All lookups then find the same
   process, perhaps the new one, and when it is gone, the next. If only one may be active, each should
   subscribe to the service, and be active only while the last notification contains its own address.

   sicad may be on another node if a message broker (AaSysMb.h) runs there. Otherwise, the service is lost
   when any node comes or goes. */
AA_API EAaConfigRet AaConfigRegisterService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                            u32 sicad);
/* If this process does not offer the service, the call withdraws another process's offer. So don't use it
   after a refused registration. */
AA_API EAaConfigRet AaConfigUnRegisterService(const char* name, u32 majorVersion, u32 minorVersion);
AA_API EAaConfigRet AaConfigSubscribeService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                             u32 sicad);
AA_API EAaConfigRet AaConfigUnSubscribeService(const char* name, u32 majorVersion, u32 minorVersion,
                                               u32 sicad);
AA_API EAaConfigRet AaConfigGetService(const char* name, u32 majorVersion, u32 minorVersion, u32 scope,
                                       SAaConfigSvcGetResult** result);
/* Repeats the lookup every 100 ms. timeout is in ms; 0 waits forever. In the first moments of a process,
   AaConfigGetService can miss a service; this call finds it. */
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
