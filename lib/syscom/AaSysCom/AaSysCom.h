/* SysCom: messages between execution units (EUs), wherever they run.

   A message is one buffer of the node's shared pool: a 16-byte header and the payload. Its handle is the
   header's address. One EU owns a message at a time; sending hands it over without a copy. Calls that send,
   free or replace a message take a pointer to the handle and clear or update it; the others take the handle.
   Time-outs are in microseconds, rounded to milliseconds: 500 or less do not wait. AASYSCOM_WAIT_FOREVER
   waits without limit.

   An EU is reached through its CPIDs. A short-lived client writes:

       u16 cpid = 0;
       u32 created = 0;
       AaSysComComunicationInit(&cpid, &created);
       ... AaSysComMsgSendS(&request, AaSysComSicadGet(cpid, AaSysComGetOwnNid())), receive ...
       AaSysComComunicationUnInit(&cpid, &created);

   When an application stops the library's services, its other threads end in their next call, or in the call
   in which they wait. This unwinds their stacks. So don't make these calls from a destructor or a noexcept
   function, rethrow in catch (...), and let objects or exit handlers release resources. In main, a receive
   returns NULL instead. */
#ifndef AA_SYS_COM_H
#define AA_SYS_COM_H

#include "AaPro.h"
#include "AaSysComTypes.h"
#include <stdarg.h>

/* Addresses. */
AA_API TAaSysComSicad AaSysComSicadGet(TAaSysComCpid cpid, TAaSysComNid nid);
AA_API TAaSysComCpid AaSysComSicadGetCpid(TAaSysComSicad address);
AA_API TAaSysComNid AaSysComSicadGetNid(TAaSysComSicad address);
AA_API TAaSysComSicad AaSysComNmapGetSicad(u8 board, u8 cpu, u16 task);
AA_API TAaSysComSicad AaSysComNmapGetSicAddress(u8 board, u8 cpu, u16 task);
AA_API u8 AaSysComNmapGetBoard(TAaSysComSicad address);
AA_API u8 AaSysComNmapGetCpu(TAaSysComSicad address);
AA_API u16 AaSysComNmapGetTask(TAaSysComSicad address);
AA_API TAaSysComNid AaSysComGetOwnNid(void); /* 0 while it is not known */
AA_API TAaSysComNid AaSysComGetLogicalNid(void);
AA_API u32 AaSysComGetIsMasterNode(void);

/* Creating messages. Sizes are payload sizes. The result is NULL if the size is too large. An exhausted pool
   ends the process; if R&D parameter 0x10078 is set, the result is NULL instead. Only the Initialized forms
   clear the payload. A reply goes from the message's receiver to its sender. */
AA_API void* AaSysComMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver);
AA_API void* AaSysComMsgCreateInitialized(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver);
AA_API void* AaSysComMsgCreateP(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver);
AA_API void* AaSysComMsgCreateX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm);
AA_API void* AaSysComMsgCreateInitializedX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm);
AA_API void* AaSysComMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage);
AA_API void* AaSysComMsgCreateInitializedReply(TAaSysComMsgId id, u32 size, const void* repliedMessage);
AA_API void* AaSysComMsgCreateCopy(void* message);
AA_API void* AaSysComMsgCreateCopyTo(void* message, TAaSysComSicad receiver);
AA_API void* AaSysComMsgCreateCopyRe(void* message, const void* otherMessage); /* to otherMessage's sender */
AA_API void* AaSysComMsgCreateCopyFromBulk(const void* bulkMessage);

AA_API void AaSysComMsgDestroy(void** message);
AA_API void AaSysComMsgTake(void* message); /* from another EU of the process */
AA_API u32 AaSysComMsgGetOwner(const void* message);
AA_API void AaSysComMsgSetPayloadSize(void** message, u32 size); /* may replace the message */
AA_API void AaSysComMsgShrinkPayloadSize(void** message, u32 size);

/* Sending always clears the handle. A message that cannot be delivered is destroyed and recorded in the drop
   history. A message needs a sender. Priorities have no effect. The C forms copy data into a message and send
   it; they return 1 on success. */
AA_API void AaSysComMsgSend(void** message);
AA_API void AaSysComMsgSendS(void** message, TAaSysComSicad sender);
AA_API void AaSysComMsgSendWithPriority(void** message, u32 priority);
AA_API void AaSysComMsgSendWithSocketFiltering(void** message); /* never through the kernel socket link */
AA_API void AaSysComMsgSendViaLink(void** message, u32 unused, u32 linkId); /* linkId: the link's CPID */
AA_API u32 AaSysComMsgSendC(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                            TAaSysComSicad sender, u32 bigEndian);
AA_API u32 AaSysComMsgSendC32(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                              TAaSysComSicad sender);
AA_API void AaSysComMsgEcho(void** message);                             /* back to its sender */
AA_API void AaSysComMsgForward(void** message, TAaSysComSicad receiver); /* its receiver becomes the sender */
AA_API void AaSysComMsgRelay(void** message, TAaSysComSicad receiver);   /* keeps the sender */
AA_API void AaSysComMsgRedirect(void** message, TAaSysComSicad address); /* to a CPID of this node */

/* Receiving returns NULL when the time is up. A filter is a u16 count, followed by that many message ids; a
   count of 0 selects all messages. The shutdown message always passes. */
AA_API void* AaSysComMsgReceive(u32 timeout);
AA_API void* AaSysComMsgReceiveSelective(u32 timeout, const u16* filter);
AA_API void* AaSysComMsgReceiveX(void** payload, u16* payloadSize, u16* id, u32* sender, u32* receiver,
                                 u32 timeout);
AA_API void* AaSysComMsgReceiveWithQueueInfo(u32 timeout, u32* queueingTime, u32* queueLength,
                                             u32* poolUsage);
AA_API void* AaSysComMsgReceiveSelectiveWithQueueInfo(u32 timeout, const u16* filter, u32* queueingTime,
                                                      u32* queueLength, u32* poolUsage);
AA_API void* AaSysComMsgReceiveFromEu(u32 euId); /* takes another EU's oldest message, without waiting */

/* Header and payload. The results are 0 for a NULL handle. */
AA_API TAaSysComMsgId AaSysComMsgGetId(const void* message);
AA_API void AaSysComMsgSetId(void* message, TAaSysComMsgId id);
AA_API TAaSysComSicad AaSysComMsgGetReceiver(const void* message);
AA_API void AaSysComMsgSetReceiver(void** message, TAaSysComSicad receiver);
AA_API TAaSysComSicad AaSysComMsgGetSender(const void* message);
AA_API void AaSysComMsgSetSender(void* message, TAaSysComSicad sender);
AA_API void* AaSysComMsgGetPayload(void* message);
AA_API u32 AaSysComMsgGetPayloadSize(const void* message);    /* 0 for a large message */
AA_API u32 AaSysComMsgGetPayloadSizeExt(const void* message); /* of any message */
AA_API u32 AaSysComMsgIsLarge(const void* message);
AA_API void* AaSysComMsgGetBulkMsg(void* message); /* the message as it is sent */
AA_API u32 AaSysComMsgGetBulkMsgLength(const void* message);
AA_API void* AaSysComSicMsgGetMessage(void* message); /* NULL for a large message */
AA_API u32 AaSysComSicMsgGetLength(const void* message);
AA_API void* AaSysComMsgGetPtrFromPayload(void* payload);
AA_API u32 AaSysComMsgGetMaxPayload(void);
AA_API u32 AaSysComMsgGetMaxHeaderSize(void);

/* MEF: 0 normal, 1 large, 3 with trailer; only 0 can be set, which removes the trailer. APF, the payload's
   byte order: 0 the host's, 1 foreign 32-bit words (converted on delivery), 2 big-endian, 3 little-endian.
   MTM 1: the UDPCP gateway sends the message without acknowledgement. The TTL is 15 if a message has none. */
AA_API u32 AaSysComMsgGetMef(const void* message);
AA_API void AaSysComMsgSetMef(void* message, u32 mef);
AA_API u32 AaSysComMsgGetApf(const void* message);
AA_API void AaSysComMsgSetApf(void* message, u32 apf);
AA_API void AaSysComMsgSetApf2B(void* message);
AA_API u32 AaSysComMsgGetMtm(const void* message);
AA_API void AaSysComMsgSetMtm(void* message, u32 mtm);
AA_API void AaSysComMsgResetTraceFlag(void* message);
AA_API void* AaSysComMsgGetTrailer(void* message);
AA_API u32 AaSysComMsgGetTtlValue(const void* message);
AA_API void AaSysComMsgSetTtlValue(void* message, u32 ttl);
AA_API u32 AaSysComMsgCheckTtl(void* message);      /* counts it down and returns it */
AA_API u32 AaSysComMsgIsCrcOk(const void* message); /* always 1 */
AA_API void AaSysComMsgSetDscp(void* message, u32 dscp);
AA_API u32 AaSysComMsgGetDscp(const void* message, u8* dscp); /* returns 0 if there is one */
AA_API void AaSysComMsgClearDscp(void* message);
AA_API void AaSysComMsgSetDeliveryOrderBit(void* message);
AA_API void AaSysComMsgClearDeliveryOrderBit(void* message);
AA_API u32 AaSysComMsgIsDeliveryOrderBitActive(const void* message);
AA_API void AaSysComMsgSetIdGroup(void* message, u32 group); /* without effect; Get returns 0 */
AA_API u32 AaSysComMsgGetIdGroup(const void* message);

/* Byte order. If AaSysComIsHostAndMsgEndianSame returns 0, the fields of the message have to be swapped. The
   last two functions convert a whole payload, and destroy the message if they cannot. */
AA_API u32 AaSysComIsHostAndMsgEndianSame(const void* message);
AA_API void AaSysComEnd16Swap(void* firstField, u32 count);
AA_API void AaSysComEnd32Swap(void* firstField, u32 count);
AA_API void AaSysComEnd64Swap(void* firstField, u32 count);
AA_API void AaSysComEnd64ToHost(const void* message, void* firstField, u32 count);
AA_API void AaSysComEndBytesToHost(const void* message, void* firstByte, u32 bytes);
AA_API void AaSysComMsgByteStringSwap(const void* message, void* start, u32 bytes);
AA_API void AaSysComMsgSwapTwoConsecutiveWords(void* start);
AA_API void AaSysComMsgMultiSwapTwoConsecutiveWords(void* start, u32 pairs);
AA_API void AaSysComSetRawData(void* payloadPosition, const void* source,
                               u32 length); /* pads with zeros to a multiple of 4 */
AA_API void AaSysComGetRawData(const void* payloadPosition, void* target, u32 length);
AA_API void AaSysComWordOrientedMsgToHost(void** message);
AA_API void AaSysComIfFinalTargetSwapToHost(void** message);

/* Large messages: payloads of more than 65392 bytes, in shared memory. Enable them for the EU or for the
   whole process before you create or receive one. All large messages of the node share the megabytes that the
   daemon's tag "sys.ce.largemsgpool.size" allows; without this tag there is no room for them. */
AA_API void AaSysComEeEnableLargeMessageSupport(void);
AA_API void AaSysComEuEnableLargeMessageSupport(void);
AA_API u32 AaSysComMsgGetMaxLargePayload(void);
AA_API void* AaSysComLargeMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver);
AA_API void* AaSysComLargeMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage);
AA_API void* AaSysComLargeMsgCreateCopy(void* message);
AA_API void* AaSysComLargeMsgCreateCopyTo(void* message, TAaSysComSicad receiver);
AA_API void* AaSysComLargeMsgCreateCopyRe(void* message, const void* otherMessage);

/* CPIDs. Registering returns the CPID, or 0 on failure. Register 0 to get any free CPID. A chosen CPID is
   taken away from its present owner. It must be lower than the tag "qox.service.aasyscom.maxcpids" (0x1B01).
   Free CPIDs start at 0x1701. The library itself uses 0x31E, 0x31F, 0x4B8 and 0x601 to 0x65D. */
AA_API TAaSysComCpid AaSysComEuUserRegister(TAaSysComCpid cpid);
AA_API TAaSysComCpid AaSysComUserRegister(TAaSysComCpid cpid, u32 euId);
AA_API TAaSysComCpid AaSysComUserDeregister(TAaSysComCpid cpid);
AA_API u32 AaSysComUserQueryEuid(TAaSysComCpid cpid); /* 0: no owner */
AA_API TAaSysComCpid AaSysComUserSetName(TAaSysComCpid cpid, const char* name);
AA_API const char* AaSysComUserQueryName(TAaSysComCpid cpid); /* this process's names; valid until changed */
AA_API u32 AaSysComNumberOfUsersQuery(void);
AA_API void AaSysComUsersQuery(u32* users); /* the count, then the CPIDs: room for 1 + the CPID limit */
AA_API u32 AaSysComUserListQuery(u32* users, u32 capacity);
AA_API void AaSysComCleanupCpids(void);   /* deregisters all of the process */
AA_API void AaSysComEuCpidsCleanup(void); /* deregisters all of the calling EU */
AA_API u32 AaSysComDynamicCpidRangeIsSet(void);
AA_API u32 AaSysComOwnNidIsSet(void);

/* The calling EU's receive queue. The results are 1 if it exists. */
AA_API u32 AaSysComMsgQueueCreate(void);
AA_API void AaSysComMsgQueueDelete(void);
AA_API u32 AaSysComMsgQueueExists(void);
/* Queue and address in one step; returns 1 on success. *cpid is the CPID to register, or 0 for a free one.
   Set *queueCreated to 0 before. UnInit releases both again. */
AA_API u32 AaSysComComunicationInit(TAaSysComCpid* cpid, u32* queueCreated);
AA_API u32 AaSysComComunicationUnInit(TAaSysComCpid* cpid, u32* queueCreated);
AA_API void AaSysComEuEnableCleanup(void); /* the EU gets the shutdown message and ends itself */
AA_API u32 AaSysComMsgEnableCachingEu(void);
AA_API void AaSysComLimitCachedMsgSizeEU(u32 size);
AA_API u32 AaSysComGetQueueLength(u32 euId);
AA_API u32 AaSysComGetEEofEU(u32 euId); /* always 0 */

/* The pool: usage in percent, sizes in bytes, the messages waiting for the calling EU. */
struct SIpcMsgInfo;
AA_API u32 AaSysComGetIpcMessagePoolUsage(void);
AA_API i32 AaSysComGetIpcMessages(struct SIpcMsgInfo* messages, u32 capacity);
AA_API i32 AaSysComGetIpcMessagePoolTotalSize(void);
AA_API i32 AaSysComGetIpcMessagePoolFreeSize(void);
AA_API u32 AaSysComGetIpcLargeMessagePoolUsage(void); /* always 0 */

/* These create an EU and return when it has its queue. They return 0, or the process service's error. The EU
   gets a copy of the argument, or with argumentSize 0 the pointer itself. */
AA_API u32 AaSysComEuCreateAndStart(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                    u32 stackSize, TAaProEuPriority priority, const void* argument,
                                    u32 argumentSize);
AA_API u32 AaSysComEuCreateAndStartToPool(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                          u32 stackSize, u32 pool, TAaProEuPriority priority,
                                          const void* argument, u32 argumentSize);
AA_API u32 AaSysComEuCreateAndStartWithPolicy(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                              u32 stackSize, u32 policy, TAaProEuPriority priority,
                                              i32 niceness, const void* argument, u32 argumentSize, u32 join);
AA_API u32 AaSysComEuCreateAndStartExternalJoin(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                                u32 stackSize, u32 policy, TAaProEuPriority priority,
                                                i32 niceness, const void* argument, u32 argumentSize);

/* Routes to other nodes. A link is an EU that sends messages to other nodes. A hop assigns a destination to a
   link. A bind lets the kernel socket link also receive messages for another node id. 0 means failure.
   AaSysComHopRegister also returns 0 if the hop already exists; AaSysComHopGetId finds its id. */
AA_API u32 AaSysComLinkRegister(u32 linkId, TAaSysComCpid linkCpid, u32 headerArea, u32 trailerArea,
                                u32 maxPduSize);
AA_API u32 AaSysComLinkDeregister(u32 linkId);
AA_API u32 AaSysComHopRegister(TAaSysComSicad destination, u32 metric, u32 linkId);
AA_API u32 AaSysComHopDeregister(u32 hopId);
/* The two GetId functions return 0 found, 1 invalid CPID, 2 invalid node id, 3 unknown link, 4 not found. */
AA_API u32 AaSysComHopGetId(TAaSysComSicad destination, u32 linkId, u32* hopId);
AA_API void AaSysComHopAttachQos(u32 hopId, u32 qos);
AA_API u32 AaSysComHopGetAddedHopsCopy(SAaSysComHop** hops); /* returns their number */
AA_API void AaSysComHopFreeAddedHopsCopy(SAaSysComHop** hops);
AA_API u32 AaSysComBindRegister(TAaSysComSicad destination, u32 linkId);
AA_API u32 AaSysComBindGetId(TAaSysComSicad destination, u32 linkId, u32* bindId);
/* Removes a bind from the table. Returns its id, or 0 if there is none. The link keeps its socket. */
AA_API u32 AaSysComRoutingTableRemoveBind(u32 bindId);

/* The drop history: messages that could not be delivered. Set *copy to NULL before you get a copy. It begins
   with the oldest record. */
AA_API void AaSysComMsgDropHistoryAddMsg(const void* message, TAaSysComCpid cpid, u32 kind, u32 major,
                                         i32 minor);
AA_API u32 AaSysComMsgDropHistoryGetSize(void);
AA_API u32 AaSysComMsgDropHistoryGetPoolSize(void);
AA_API u32 AaSysComMsgDropHistoryGetListCopy(SAaSysComMsgDropHistoryElement** copy);
AA_API void AaSysComMsgDropHistoryFreeListCopy(SAaSysComMsgDropHistoryElement** copy);
typedef i32 (*TAaSysComMsgDropHistoryVisitor)(const SAaSysComMsgDropHistoryElement* record, void* context);
AA_API u32 AaSysComMsgDropHistoryPrintAll(TAaSysComMsgDropHistoryVisitor visitor, void* context);
AA_API u32 AaSysComMsgDropHistoryHistoryElementAsString(char* buffer, u32 size,
                                                        const SAaSysComMsgDropHistoryElement* record,
                                                        u32 verbose);
AA_API const char* AaSysComMsgDropHistoryGetErrorTypeAsString(u32 kind);

/* Subscribers get an AASYSCOM_COMM_ERROR_NOTIF_MSG for every message that a link could not deliver.
   Registering and deregistering return 1 on success. Reporting an error destroys the message. */
AA_API u32 AaSysComRegisterForErrors(TAaSysComSicad subscriber);
AA_API u32 AaSysComDeregisterForErrors(TAaSysComSicad subscriber);
AA_API void AaSysComReportCommError(TAaSysComCpid reporter, u32 errorCode, void** message);

/* Listeners for this process's message events (2 sent, 3 received, 4 created, 5 destroyed) and statistics
   events. Only one thread at a time may change them. Set always returns 0; Remove returns 1 if the listener
   was set. */
typedef void (*TAaSysComMsgEventListener)(u32 event, void* message);
typedef void (*TAaSysComStatisticListener)(u32 event, u32 value);
AA_API u32 AaSysComEventListenerMsgSet(u32 event, TAaSysComMsgEventListener listener);
AA_API u32 AaSysComEventListenerMsgRemove(u32 event, TAaSysComMsgEventListener listener);
AA_API u32 AaSysComEventListenerStatisticSet(TAaSysComStatisticListener listener);
AA_API u32 AaSysComEventListenerStatisticRemove(TAaSysComStatisticListener listener);
AA_API void AaSysComStatsEnable(void);
AA_API void AaSysComStatsDisable(void);
AA_API void AaSysComCountStatisticsEnable(void);
AA_API void AaSysComGwStatsEnable(void);
AA_API void AaSysComGwStatsDisable(void);

/* How many messages the whole node has sent, by message id and by sending EU. Counted while R&D parameter
   0x3F0031 is set. */
AA_API u32 AaSysComMsgStatsGetMessageSendCounter(TAaSysComMsgId id);
AA_API u32 AaSysComMsgStatsGetMessageSendByEuidCounter(u32 euId);
AA_API u32 AaSysComMsgStatsGetMaxEuid(void);

/* Diagnostics. Severities are those of AaSysLog.h. */
AA_API void AaSysComMsgHeaderPrint(u32 severity, u32 feature, const char* text, const void* message);
AA_API void AaSysComMessageLog(const void* message, u32 severity, u32 feature, const char* format, ...)
    AA_PRINTF(4, 5);
AA_API void AaSysComMessageLogV(const void* message, u32 severity, u32 feature, const char* format,
                                va_list arguments) AA_PRINTF(4, 0);
AA_API void AaSysComRaiseNonFatal(u32 code, const char* format, ...) AA_PRINTF(2, 3);
AA_API void AaSysComSetPmTimestamp(void* message, u32 point);
AA_API void AaSysComDummyPrint(void);

/* Echo-route requests: AASYSCOM_ECHO_ROUTE_REQ_MSG visits a list of receivers, and each adds a time stamp.
   routeReq is the request's payload. */
AA_API u32 AaSysComControlCalculateEchoRouteMsgLen(u32 receiverCount, u32 echoDataSize);
AA_API void AaSysComControlSetReceiverCountToEchoRouteReqMsg(void* routeReq, u32 count);
AA_API void AaSysComControlSetSequenceNumberToEchoRouteReqMsg(void* routeReq, u32 number);
AA_API void AaSysComControlSetReceiverAddressToEchoRouteReqMsg(void* routeReq, u32 index,
                                                               TAaSysComSicad address);
AA_API void AaSysComControlSetLinkForReceiverToEchoRouteReqMsg(void* routeReq, u32 index, u32 linkId);
AA_API void AaSysComControlSetReceiverTimeStampToEchoRouteReqMsg(void* routeReq, u32 index);
AA_API void AaSysComControlSetEchoDataSizeToEchoRouteReqMsg(void* routeReq, u32 size);
AA_API void AaSysComControlSetEchoDataToEchoRouteReqMsg(void* routeReq, const void* data, u32 size);
AA_API u32 AaSysComControlGetEchoDataSizeFromEchoRouteReqMsg(const void* routeReq, u32* size);
AA_API void AaSysComControlGetEchoDataFromEchoRouteReqMsg(const void* routeReq, void* data, u32* size);
AA_API void AaSysComControlSendEchoRouteReqMsg(void** message, u32 linkId);
AA_API void AaSysComControlInitializeEPDebugDataBuffer(void* buffer); /* 100 bytes that stay valid */
AA_API void AaSysComControlPrintEPDebugInfo(void);

/* Start and stop, called by the start-up service only. */
AA_API void AaSysComInitEarly(void);
AA_API void AaSysComInit(void);
AA_API void AaSysComInitEe(void);
AA_API void AaSysComExitEe(void);
AA_API void AaSysComBeforeExitCe(void);
AA_API void AaSysComExit(void);
AA_API u32 AaSysComAddShellCommands(u32 isCe);

#endif
