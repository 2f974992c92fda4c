/* The message broker: publishing messages without knowing who wants them, and subscribing to message ids.

   A subscriber gets an ordinary SysCom message: the published id and payload, from the publisher's address.
   The local zone is the own node; the global zone is all nodes. While the broker server cannot be reached,
   what is meant for the global zone works on the own node and is handed over later. */
#ifndef AA_SYS_MB_H
#define AA_SYS_MB_H

#include "AaBase.h"
#include "AaSysCom.h"

typedef u32 EAaSysMbZone;
enum {
    EAaSysMbZone_Local = 1,
    EAaSysMbZone_Global = 15,
    EAaSysMbZone_Any = 255 /* in a flush only */
};

/* How long a publication lives, and what a subscription wants. What is kept outlives its publisher, until
   AaSysMbUnpublish or AaSysMbFlush. */
typedef u32 EAaSysMbPublMode;
enum {
    EAaSysMbPublMode_NotKept = 0,          /* for the present subscribers only */
    EAaSysMbPublMode_KeptPerId = 1,        /* the last one of its id is kept for later subscribers */
    EAaSysMbPublMode_KeptPerPublisher = 2, /* the last one of its id and publisher is kept */
    EAaSysMbPublMode_KeptUntilTaken = 3,   /* the last one of its id is kept until a subscriber has it */

    EAaSysMbSubsMode_All = 0,       /* the kept publications and every later one */
    EAaSysMbSubsMode_NewOnly = 1,   /* later ones only */
    EAaSysMbSubsMode_ExistOnly = 2, /* the kept ones only */
    EAaSysMbSubsMode_OneShot = 3    /* the first one, kept or later */
};

typedef u32 EAaSysMbFlushMode;
enum { EAaSysMbFlushMode_Publications = 0, EAaSysMbFlushMode_Subscriptions = 1, EAaSysMbFlushMode_Both = 2 };

typedef u32 EAaSysMbRetVal;
enum {
    EAaSysMbRetVal_NoError = 0,
    EAaSysMbRetVal_InvalidParameter = 1,
    EAaSysMbRetVal_NoMessage = 2,
    EAaSysMbRetVal_NotInitialized = 10
};

/* Published (mode 1): u32 number of connected nodes, then one u32 node id each. */
#define AASYSMB_GLOBAL_NODE_LIST_MSG 0x0C5E

/* Creates a publication and gives its zeroed payload, or NULL. The publisher must be on this node. The caller
   fills the payload and gives the publication to AaSysMbPublish or AaSysMbRecall. */
AA_API void* AaSysMbPrepare(u32 size, TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 mode, u32 zone);
/* On success the publication no longer belongs to the caller; his pointer is left as it is. */
AA_API EAaSysMbRetVal AaSysMbPublish(void** publication);
/* Destroys a prepared publication and clears the pointer. 0 done, 1 nothing to recall. */
AA_API u32 AaSysMbRecall(void** publication);
/* Payload format of a prepared publication: 0 or 2. 0 done, 1 refused. */
AA_API u32 AaSysMbSetApf(void** publication, u32 apf);

/* An address has at most one subscription to an id; a second one is ignored. What comes from a node of the
   other byte order says so (AaSysComIsHostAndMsgEndianSame). */
AA_API EAaSysMbRetVal AaSysMbSubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 mode, u32 zone);
AA_API EAaSysMbRetVal AaSysMbUnsubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 zone);
/* Withdraws the kept publication of that id and publisher. */
AA_API EAaSysMbRetVal AaSysMbUnpublish(TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 zone);
/* Drops what the broker holds for an address; CPID 0xFFFF stands for all addresses of the node. */
AA_API EAaSysMbRetVal AaSysMbFlush(TAaSysComSicad address, u32 mode, u32 zone);

/* What the node's processes know of the broker; NULL while the process is not attached. */
typedef struct SAaSysMbLocalInfo {
    u16 masterNid; /* node of the broker server, 0 while unknown */
    u16 ownNid;
    u32 localOnline;
    u32 serverOnline; /* 1: the global zone works */
} SAaSysMbLocalInfo;
AA_API SAaSysMbLocalInfo* localSysMbInfo;

/* Start and stop; the start-up service calls them. */
AA_API void AaSysMbLocalInit(void);
AA_API void AaSysMbLocalExit(void);
AA_API void AaSysMbInitEe(void);
AA_API void AaSysMbExitEe(void);

#endif
