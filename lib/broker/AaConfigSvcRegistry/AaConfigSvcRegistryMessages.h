/* Messages of the service registry, besides the notification of AaConfigSvcRegistry.h. */
#ifndef AA_CONFIG_SVC_REGISTRY_MESSAGES_H
#define AA_CONFIG_SVC_REGISTRY_MESSAGES_H

#include "AaConfigSvcRegistry.h"

#define AACONFIG_SVC_REG_CPID 0x631 /* of the registry in a node's CE */

/* Between the registries. The first two contain an SAaConfigSvcRecord. The third is empty and asks for all
   services that the receiver knows. */
#define AACONFIG_SVC_REG_PUBLIC_REG_MSG 0x1B99
#define AACONFIG_SVC_REG_PUBLIC_UNREG_MSG 0x1B9A
#define AACONFIG_SVC_REG_RESEND_PUBLIC_MSG 0x1B9B

/* AaConfigGetService by message; words in host order. */
#define AACONFIG_SVC_GET_SERVICE_REQ_MSG 0x1F24
#define AACONFIG_SVC_GET_SERVICE_RESP_MSG 0x1F25
typedef SAaConfigSvcName SAaConfigSvcGetServiceReq;
typedef struct SAaConfigSvcGetServiceResp {
    SAaConfigSvcGetServiceReq request;
    SAaConfigSvcGetResult result; /* count 0: nothing was found */
} SAaConfigSvcGetServiceResp;

#endif
