/* Messages between the R&D master, its slaves and their clients. All words are in host order. params has
   noOfParams records; if there are none, the message still has the room for one. */
#ifndef AA_CONFIG_RAD_MESSAGES_H
#define AA_CONFIG_RAD_MESSAGES_H

#include "AaConfigRad.h"

#define AACONFIG_RAD_MASTER_CPID 0x606
#define AACONFIG_RAD_SLAVE_CPID 0x60C /* of the slave in a node's CE */
#define AACONFIG_CONFIGURE_CPID 0x616 /* receives the master node id for the node */

typedef enum EAaConfigRadParamStatus {
    EAaConfigRadParamStatus_Success = 0,
    EAaConfigRadParamStatus_OutOfRange = 1,
    EAaConfigRadParamStatus_Timeout = 2,
    EAaConfigRadParamStatus_Failed = 3
} EAaConfigRadParamStatus;

typedef enum EAaConfigRadRegistrationStatus {
    EAaConfigRadRegistrationStatus_Success = 0,
    EAaConfigRadRegistrationStatus_Failure = 1
} EAaConfigRadRegistrationStatus;

typedef enum EAaConfigRadScope {
    EAaConfigRadScope_Local = 1, /* one node */
    EAaConfigRadScope_Global = 2,
} EAaConfigRadScope;

typedef enum EAaConfigRadVariant {
    EAaConfigRadVariant_Set = 1,
    EAaConfigRadVariant_ResetParams = 2,
    EAaConfigRadVariant_ResetDomain = 3,
    EAaConfigRadVariant_ResetAllDomains = 4
} EAaConfigRadVariant;

typedef enum EAaConfigRadResetMode {
    EAaConfigRadResetMode_Slave = 0,
    EAaConfigRadResetMode_Node = 1
} EAaConfigRadResetMode;

/* Both are empty. The indication's sender is the master. It is also published to all nodes and kept. */
#define AACONFIG_RAD_MASTER_IND_MSG 0x08CF
#define AACONFIG_RAD_MASTER_IND_REQ_MSG 0x0971

/* A registration without values. The master then asks for them. */
#define AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG 0x08D0
typedef struct SAaConfigRadDomainRegistrationInd {
    u32 domain;
    u32 version;
} SAaConfigRadDomainRegistrationInd;

/* A domain that does not fit into one message comes in several. Each continues with the next index. */
#define AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG 0x0BB2
typedef struct AaConfig_RadDomainRegistrationReq {
    u32 requestor;
    u32 domain;
    u32 version;
    u32 noOfParams;
    SAaConfigRadSyncParams params[1];
} AaConfig_RadDomainRegistrationReq;

#define AACONFIG_RAD_DOMAIN_REGISTER_RSP_MSG 0x0BB3
typedef struct SAaConfigRadDomainRegistrationRsp {
    u32 domain;
    u32 status;      /* EAaConfigRadRegistrationStatus */
    u32 settingType; /* always dynamic */
    u32 noOfParams;
    SAaConfigRadParams params[1]; /* values that the slave must take over */
} SAaConfigRadDomainRegistrationRsp;

/* The answer is an SAaConfigSetRadParamsResp; its status is an EAaConfigRadRegistrationStatus. */
#define AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG 0x1B94
#define AACONFIG_RAD_DOMAIN_UNREGISTER_RSP_MSG 0x1B95
typedef struct SAaConfigRadDomainUnRegistrationReq {
    u32 requestor;
    u32 domain;
} SAaConfigRadDomainUnRegistrationReq;

#define AACONFIG_RAD_SLAVE_RESET_IND_MSG 0x155E
typedef struct SAaConfigRadSlaveResetInd {
    u32 sicad;
    u32 mode; /* EAaConfigRadResetMode */
} SAaConfigRadSlaveResetInd;

#define AACONFIG_RAD_GET_DOMAIN_REGISTERED_REQ_MSG 0x0C04
#define AACONFIG_RAD_GET_DOMAIN_REGISTERED_RSP_MSG 0x0C05
typedef struct SAaConfigGetMasterDomainRsp {
    u32 noOfDomains;
    u32 domains[1]; /* for each: its number, the number of its slaves, their addresses */
} SAaConfigGetMasterDomainRsp;

#define AACONFIG_RAD_GET_PARAMS_REQ_MSG 0x2013
#define AACONFIG_RAD_GET_PARAMS_RESP_MSG 0x2014
#define AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG 0x1B8C
#define AACONFIG_RAD_GET_DEFAULT_PARAMS_RESP_MSG 0x1B8D
typedef struct SAaConfigGetRadParamsReq {
    u32 domain;
} SAaConfigGetRadParamsReq;
typedef struct SAaConfigGetRadParamsResp {
    u32 domain;
    u32 noOfParams;
    SAaConfigRadParams params[1];
} SAaConfigGetRadParamsResp;

/* SYNC_NODE: a slave sends a client's set to the master, which informs the other slaves of the node. */
#define AACONFIG_RAD_SET_PARAMS_REQ_MSG 0x2011
#define AACONFIG_RAD_SET_PARAMS_RESP_MSG 0x2012
#define AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG 0x1B93
typedef struct SAaConfigSetRadParamsReq {
    u32 domain;
    u32 settingType; /* EAaConfigRadSettingType */
    u32 noOfParams;
    SAaConfigRadParams params[1];
} SAaConfigSetRadParamsReq;
typedef struct SAaConfigSetRadParamsResp {
    u32 domain;
    u32 status; /* EAaConfigRadParamStatus */
} SAaConfigSetRadParamsResp;

#define AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG 0x43DA
#define AACONFIG_RAD_PARAMS_EXT_GET_RESP_MSG 0x43DB
#define AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG 0x43DC
#define AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_RESP_MSG 0x43DD
typedef struct SAaConfigRadParamsExtGetReq {
    u32 scope; /* EAaConfigRadScope */
    u32 node;
    u32 domain;
    u32 noOfParams; /* 0: all */
    u32 params[1];  /* indices */
} SAaConfigRadParamsExtGetReq;
typedef struct SAaConfigRadParamsExtGetResp {
    u32 domain;
    u32 noOfParams; /* 0 also after a failure */
    SAaConfigRadParamData params[1];
} SAaConfigRadParamsExtGetResp;

/* The answer is an SAaConfigSetRadParamsResp. */
#define AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG 0x43DE
#define AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG 0x43DF
typedef struct SAaConfigRadParamsExtSetReq {
    u32 variant; /* EAaConfigRadVariant */
    u32 mask;    /* EAaConfigRadParamSetMask */
    u32 scope;
    u32 node;
    u32 domain;
    u32 noOfParams;
    SAaConfigRadParams params[1];
} SAaConfigRadParamsExtSetReq;

/* Send it to AACONFIG_CONFIGURE_CPID. */
#define AACONFIG_SET_MASTERNID_REQ_MSG 0x0ADB
#define AACONFIG_SET_MASTERNID_RESP_MSG 0x0ADC
typedef struct SAaConfigSetMasterNidReq {
    u32 masterNid;
} SAaConfigSetMasterNidReq;
typedef struct SAaConfigSetMasterNidResp {
    u32 result; /* 0: set, 1: failed */
    u32 masterNid;
} SAaConfigSetMasterNidResp;

#endif
