/* The message broker sends published messages to all subscribers of their message id.

   A subscriber gets an ordinary SysCom message from the publisher, with the published id and payload. The
   local zone is this node, the global zone is all nodes. While the broker server cannot be reached, the
   global zone works within this node; kept publications and subscriptions reach the other nodes later. */
#ifndef AA_SYS_MB_H
#define AA_SYS_MB_H

#include "AaBase.h"
#include "AaSysCom.h"

typedef u32 EAaSysMbZone;
enum {
    EAaSysMbZone_Local = 1,
    EAaSysMbZone_Global = 15,
    EAaSysMbZone_Any = 255 /* all zones; for AaSysMbFlush only */
};

/* How long the broker keeps a publication, and which publications a subscriber gets. A kept publication
   remains when its publisher ends, until AaSysMbUnpublish or AaSysMbFlush removes it.

   While the only subscriber's node is dead or cut off, and AaSysMbFlush has not removed that node, a
   KeptUntilTaken publication can be lost over UDP, UDPCP and TCP. So repeat a command until it is
   answered. */
typedef u32 EAaSysMbPublMode;
enum {
    EAaSysMbPublMode_NotKept = 0,          /* sent to the present subscribers only */
    EAaSysMbPublMode_KeptPerId = 1,        /* the last one of each id is kept for later subscribers */
    EAaSysMbPublMode_KeptPerPublisher = 2, /* the last one of each id and publisher is kept */
    EAaSysMbPublMode_KeptUntilTaken = 3,   /* the last one of each id is kept until a subscriber gets it */

    EAaSysMbSubsMode_All = 0,       /* the kept publications and all later ones */
    EAaSysMbSubsMode_NewOnly = 1,   /* later ones only */
    EAaSysMbSubsMode_ExistOnly = 2, /* the kept ones only */
    EAaSysMbSubsMode_OneShot = 3    /* the kept ones; if there are none, the next one */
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

/* Published in mode KeptPerId when nodes connect or leave: the number of nodes, then their ids, all u32. A
   dead node stays in the list until it returns or AaSysMbFlush removes it. To notice within 3 s that a node
   is gone, poll its CPID 0x615 each second (AaProSupervision.h). */
#define AASYSMB_GLOBAL_NODE_LIST_MSG 0x0C5E

/* Creates a publication and returns its payload, filled with 0, or NULL on failure. The publisher must be on
   this node. Fill the payload, then call AaSysMbPublish or AaSysMbRecall. */
AA_API void* AaSysMbPrepare(u32 size, TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 mode, u32 zone);
/* On success, the publication belongs to the broker; the pointer keeps its value, but must not be used. */
AA_API EAaSysMbRetVal AaSysMbPublish(void** publication);
/* Destroys a prepared publication and clears the pointer. Returns 0, or 1 if there was nothing to recall. */
AA_API u32 AaSysMbRecall(void** publication);
/* Sets a prepared publication's payload format: 0 host order, 2 big-endian. Returns 0, or 1 if refused. */
AA_API u32 AaSysMbSetApf(void** publication, u32 apf);

/* An address has at most one subscription to an id; a second one is ignored. So a thread with a fixed address
   unsubscribes before it ends: otherwise, the next thread with this address gets no kept publications. A
   publication may come from a node of the other byte order: then AaSysComIsHostAndMsgEndianSame returns 0 for
   it. */
AA_API EAaSysMbRetVal AaSysMbSubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 mode, u32 zone);
AA_API EAaSysMbRetVal AaSysMbUnsubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 zone);
/* Removes the kept publication of this id and publisher. */
AA_API EAaSysMbRetVal AaSysMbUnpublish(TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 zone);
/* Removes an address's publications, subscriptions or both. CPID 0xFFFF: all addresses of the node. Use
   this with mode Both to remove another node that is dead. If that node is alive, it returns by itself and
   keeps all that it has. */
AA_API EAaSysMbRetVal AaSysMbFlush(TAaSysComSicad address, u32 mode, u32 zone);

/* The state of the broker. localSysMbInfo is NULL while the process is not attached. */
typedef struct SAaSysMbLocalInfo {
    u16 masterNid; /* node of the broker server, 0 while unknown */
    u16 ownNid;
    u32 localOnline;
    u32 serverOnline; /* 1: the global zone works */
} SAaSysMbLocalInfo;
AA_API SAaSysMbLocalInfo* localSysMbInfo;

/* Start and stop. Only the start-up service calls them. */
AA_API void AaSysMbLocalInit(void);
AA_API void AaSysMbLocalExit(void);
AA_API void AaSysMbInitEe(void);
AA_API void AaSysMbExitEe(void);

#endif
