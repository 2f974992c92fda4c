/* UDPCP: messages between UDP endpoints with fragments, acknowledgements and resends. The IP gateway runs an
   instance for its routes; with these functions, any EU that has a queue can run its own instance:

       task = UDPCP_createTask(6, 6, NULL);
       socket = UDPCP_createAndBindSocket(&local.any);
       UDPCP_addListeningSocket(task, socket, AF_INET, UDPCP_MSG);
       ... UDPCP_allocMsg, fill in peer, socket and data, UDPCP_sendMessage; IPC_receive, UDPCP_freeMsg ...

   A UDPCP_Message refers to its data by an offset in the pool. So the client's EU should have no SysCom
   address: with one, it could get forged messages with this id from any process.

   Unless stated otherwise, functions return 1 on success and 0 on failure. */
#ifndef UDPCP_H
#define UDPCP_H

#include "AaPro.h"
#include "AaSysComGwMessages.h"
#include <netinet/in.h>
#include <sys/socket.h>

#define UDPCP_MSG 0x04FD
#define UDPCP_DELIVERY_ERROR_IND 0x041B

#define UDPCP_MAX_DATA_LENGTH 65487

enum { UDPCP_TransferMode_Acknowledged = 0, UDPCP_TransferMode_Unacknowledged = 1 };

enum {
    UDPCP_LinkEvents_Subscribe = 0,
    UDPCP_LinkEvents_Unsubscribe = 1,
    UDPCP_LinkEvents_UnsubscribeByAddress = 2,
    UDPCP_LinkEvents_UnsubscribeAll = 3
};

typedef struct UDPCP_StartParameters {
    u32 resendTimeout; /* ms, as all times */
    u32 resendRetries;
    u32 mtu;            /* 317 to 16384; other values are replaced by the nearest limit */
    u32 discardTimeout; /* how long an incomplete message waits for its next fragment */
    u32 reserved1;
    u32 sendDelay; /* a pause after every burstSize fragments; none if either is 0 */
    u32 burstSize;
    i32 packetsPriority; /* SO_PRIORITY 0 to 7 for the process's next sockets, or -1 */
    u32 reserved2;
    u32 taskScheduler; /* EAaProEuSchedulingPolicy */
    u8 ackMode;        /* 1: one acknowledgement for a message, 0: for every fragment */
    u8 crcInUse;
} UDPCP_StartParameters;

typedef union UDPCP_Address {
    struct sockaddr any;
    struct sockaddr_in v4;
    struct sockaddr_in6 v6;
} UDPCP_Address;

/* A message to send, or one that was received. Its owner also owns the data buffer. */
typedef struct UDPCP_Message {
    u8 idWord[4]; /* the id in bytes 2 and 3, big-endian */
    UDPCP_Address peer;
    i32 socket;
    u16 dataLength;
    u16 flags;
    u8 wholeBuffer; /* 0: the buffer is a SysCom message, and the data begin at its payload */
    u8 unused[3];
    u32 dataOffset; /* in the pool, see IPC_getMsgEeAddress */
} UDPCP_Message;

/* A message that could not be delivered. Its dataLength bytes follow. */
typedef struct UDPCP_DeliveryErrorInd {
    u8 idWord[4];
    UDPCP_Address peer;
    i32 socket;
    u16 dataLength;
    u16 flags;
} UDPCP_DeliveryErrorInd;

/* The sums of all instances in the process. */
typedef struct UDPCP_Statistics {
    u32 messagesSent; /* including syncs, without resends */
    u32 messagesDelivered;
    u32 txNodeQueuesCreated;
    u32 rxNodeQueuesCreated;
    u32 messagesUndelivered;
    u32 discardTimerExpiries;
    u32 resends;
    u32 invalidPackets;
    u32 checksumErrors;
} UDPCP_Statistics;

#ifdef __cplusplus
static_assert(sizeof(UDPCP_StartParameters) == 44 && sizeof(UDPCP_Message) == 48 &&
              sizeof(UDPCP_DeliveryErrorInd) == 40 && sizeof(UDPCP_Statistics) == 36);
#endif

/* Returns the task's EU id, or -1. rxPriority must not be 0. NULL means the default parameters. */
AA_API TAaProEuId UDPCP_createTask(u32 taskPriority, u32 rxPriority, const UDPCP_StartParameters* params);
AA_API void UDPCP_terminateTask(TAaProEuId task); /* does not wait */

/* Returns the socket, or -1, and writes the bound address to *address. */
AA_API int UDPCP_createAndBindSocket(struct sockaddr* address);
/* The calling EU gets the socket's messages, with the id deliveryMsgId, and its delivery errors. 1 only means
   that the task has got the order; if it can't use the socket, it logs the reason. retain has no effect. */
AA_API u32 UDPCP_addListeningSocket(TAaProEuId task, int socket, u16 family, u16 deliveryMsgId);
AA_API u32 UDPCP_addListeningSocketWithRetain(TAaProEuId task, int socket, u16 family, u16 deliveryMsgId,
                                              ERetainMsgHeader retain);
/* Waits at most 500 ms. The caller must not close the socket before this has returned 1. */
AA_API u32 UDPCP_removeListeningSocket(TAaProEuId task, int socket);

AA_API UDPCP_Message* UDPCP_allocMsg(u32 size);
/* Waits for a slow peer, and fails if too many messages already wait for it. A message that the peer does not
   acknowledge comes back as UDPCP_DELIVERY_ERROR_IND. The message is always consumed, but after a failure,
   the caller still owns its data buffer. So get the buffer's address before (IPC_getMsgEeAddress). */
AA_API u32 UDPCP_sendMessage(TAaProEuId task, UDPCP_Message* message, u32 transferMode);
AA_API u32 UDPCP_freeMsg(UDPCP_Message** message);
AA_API void UDPCP_cleanupAsyncMsgResources(UDPCP_Message* message); /* frees only the data buffer */

/* The subscriber gets AASYSCOM_GW_ROUTE_STATUS_IND_MSG when the peer answers a sync or stops answering. */
AA_API u32 UDPCP_unSubLinkEvents(TAaProEuId task, u32 kind, const struct sockaddr* peer, u32 routeId,
                                 TAaSysComSicad subscriber);

/* An IPv6 text may end with "%" and the name of an interface. */
AA_API u32 UDPCP_convertAscAddressToBin(const char* text, u32 family, struct sockaddr* out, u16 port);
AA_API u32 UDPCP_convertBinAddressToAsc(const struct sockaddr* address, u16* family, char* text,
                                        u32 textLength, u16* port);
AA_API u32 UDPCP_checksum(const u8* data, u32 length); /* Adler-32 */

AA_API u32 UDPCP_getStatistics(TAaProEuId task, UDPCP_Statistics* out);
AA_API u32 UDPCP_clearStatistics(void);

#endif
