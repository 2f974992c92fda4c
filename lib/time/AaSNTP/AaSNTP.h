/* Keeps the node's clock in step with time servers, by running ntpd: once to set the clock, then as a daemon.

   The public tag "sys.time.base.enabled" selects one of two interfaces: the base one (1, the default) or the
   older one. Calls of the other are refused. Calls may come from any thread; they wait for the daemon's
   service EU, at most 15 s. Addresses are IPv4 or IPv6 texts, all of one family; "0.0.0.0" means none. */
#ifndef AA_SNTP_H
#define AA_SNTP_H

#include "AaBase.h"

#define AASNTP_MAX_SERVERS 6 /* only the first four are used */
#define AASNTP_ADDRESS_SIZE 256
#define AASNTP_SHORT_ADDRESS_SIZE 100
#define AASNTP_NO_DSCP 255

typedef u32 EAaSNTPRetVal;
enum {
    EAaSNTPRetVal_Ok = 0,
    EAaSNTPRetVal_ProgramMissing = 1,
    EAaSNTPRetVal_SystemError = 2,
    EAaSNTPRetVal_Invalid = 3, /* older interface: also no response to start, stop or configuration */
    EAaSNTPRetVal_NotConfigured = 4,
    EAaSNTPRetVal_AlreadyRunning = 5,
    EAaSNTPRetVal_NotRunning = 6, /* also when there is no response in base mode */
    EAaSNTPRetVal_NotSupported = 7,
    EAaSNTPRetVal_QueryFailed = 8,
    EAaSNTPRetVal_StopFailed = 9,
    EAaSNTPRetVal_NoSyncServer = 10,
    EAaSNTPRetVal_NoResponse = 11,
    EAaSNTPRetVal_NotStarted = 12
};

typedef enum EAaSNTPStatus {
    EAaSNTPStatus_NotConfigured = 0,
    EAaSNTPStatus_NewConfiguration = 1,
    EAaSNTPStatus_Running = 2,
    EAaSNTPStatus_Stopped = 4
} EAaSNTPStatus;

typedef enum EAaSNTPState {
    EAaSNTPState_Unknown = 0,
    EAaSNTPState_InSync = 1, /* ntpd follows this server */
    EAaSNTPState_Ok = 2,
    EAaSNTPState_NotOk = 3
} EAaSNTPState;

typedef struct SAaSNTPConfiguration {
    char pathIPAddress[AASNTP_ADDRESS_SIZE]; /* the local address */
    i32 pathDscp;
    u32 maxDist; /* largest root distance in ns; 0: 1.5 s */
    u32 numOfExternalNtpServers;
    char externalNtpServers[AASNTP_MAX_SERVERS][AASNTP_ADDRESS_SIZE];
    char dvqInternalNtpIPAddress[AASNTP_ADDRESS_SIZE]; /* not used in base mode */
    u32 noselectMode;                                  /* ntpd watches the servers but follows none */
} SAaSNTPConfiguration;

/* Times are nanoseconds. */
typedef struct SAaSNTPServerState {
    char address[AASNTP_ADDRESS_SIZE];
    i32 state;   /* EAaSNTPState */
    i32 stratum; /* 17: unknown */
    i64 offset;
    u64 rootDelay;
    u64 rootDispersion;
    u64 rootDistance;
} SAaSNTPServerState;

typedef struct SAaSNTPStates {
    i32 numOfServers;
    u32 reserved1;
    SAaSNTPServerState servers[AASNTP_MAX_SERVERS];
    u32 stratum;
    u32 reserved2;
    i64 offset;
    u64 rootDelay;
    u64 rootDispersion;
} SAaSNTPStates;

typedef struct SAaSNTPPeerStatus {
    u32 inSync;
    u32 accessible; /* stratum, root distance and offset are acceptable */
    char ipAddress[AASNTP_SHORT_ADDRESS_SIZE];
} SAaSNTPPeerStatus;

typedef struct SAaSNTPPeersStatus {
    u32 ntpNotInUse; /* GPS gives the time; the other members are not set */
    u32 numOfPeers;
    SAaSNTPPeerStatus peerStatus[AASNTP_MAX_SERVERS];
} SAaSNTPPeersStatus;

/* For both interfaces. */
AA_API EAaSNTPRetVal AaSNTPStop(void);
AA_API u32 AaSNTPConnectionStatus(void); /* 1: ntpd has set the clock once; 0: not yet; 12: not started */
AA_API u32 AaSNTPIsEeActive(void);
AA_API u32 AaSNTPIsBaseInUse(void);
AA_API u32 AaSNTPBaseSetTag(u32 value);     /* returns 1 on success */
AA_API EAaSNTPRetVal AaSNTPConfigure(void); /* not supported on this platform */

/* The base interface. AaSNTPStates also makes the service act on the states: it leaves out servers that
   disagree with the others, and restarts an ntpd that has lost its server or is far off. Functions that
   return a text return NULL in the other mode. */
AA_API EAaSNTPRetVal AaSNTPConfigureAndStart(const SAaSNTPConfiguration* configuration);
AA_API EAaSNTPRetVal AaSNTPStates(SAaSNTPStates* states);
AA_API const char* AaSNTPDvqGetIpAddress(void);
AA_API const char* AaSNTPGetBtsInternalServerIpAddress(void);
AA_API const char* AaSNTPGetSyncSourceAddress(u32 source, u32 variant); /* of a local reference clock */

/* The older interface. */
AA_API EAaSNTPRetVal AaSNTPConfigureSylk(const char* path, u32 pathDscp, const char* server1,
                                         const char* server2, const char* server3);
AA_API EAaSNTPRetVal AaSNTPConfigureSylkExt(const char* path, u32 pathDscp, const char* server1,
                                            const char* server2, const char* server3,
                                            const char* internalAddress);
AA_API EAaSNTPRetVal AaSNTPStart(u32 unused);
AA_API u32 AaSNTPStatus(void); /* EAaSNTPStatus; 6 in base mode */
AA_API EAaSNTPRetVal AaSNTPGetServerIpAddress(char address[AASNTP_SHORT_ADDRESS_SIZE]);
AA_API EAaSNTPRetVal AaSNTPGetPeersStatus(SAaSNTPPeersStatus* status);

/* Like the functions above, but these don't check the mode. */
AA_API EAaSNTPRetVal AaSNTPBaseConfigureAndStart(const SAaSNTPConfiguration* configuration);
AA_API EAaSNTPRetVal AaSNTPBaseStates(SAaSNTPStates* states);
AA_API EAaSNTPRetVal AaSNTPBaseStop(void);
AA_API const char* AaSNTPBaseGetSyncSourceAddress(u32 source, u32 variant);
AA_API EAaSNTPRetVal AaSNTPNonBaseConfigureSylk(const char* path, u32 pathDscp, const char* server1,
                                                const char* server2, const char* server3,
                                                const char* internalAddress);
AA_API EAaSNTPRetVal AaSNTPNonBaseStart(u32 unused AA_DEFAULT(0));
AA_API EAaSNTPRetVal AaSNTPNonBaseStop(void);
AA_API u32 AaSNTPNonBaseStatus(void);
AA_API EAaSNTPRetVal AaSNTPNonBaseGetServerIp(char address[AASNTP_SHORT_ADDRESS_SIZE]);
AA_API EAaSNTPRetVal AaSNTPNonBaseGetPeersStatus(SAaSNTPPeersStatus* status);

/* In the daemon: how often ntpd was restarted for a large offset or a lost server; at most 20 times. */
AA_API u32 restartOnOffsetCounter;

/* Start; only the start-up service calls these. */
AA_API u32 AaSNTPCeInit(void);
AA_API u32 AaSNTPEeInit(void);

#ifdef __cplusplus
static_assert(sizeof(SAaSNTPConfiguration) == 2064 &&
              offsetof(SAaSNTPConfiguration, externalNtpServers) == 268);
static_assert(sizeof(SAaSNTPServerState) == 296 && sizeof(SAaSNTPPeersStatus) == 656);
static_assert(sizeof(SAaSNTPStates) == 1816 && offsetof(SAaSNTPStates, stratum) == 1784);
#endif

#endif
