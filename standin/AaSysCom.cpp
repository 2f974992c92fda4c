// Until SysCom comes: nobody is registered, no message can be created.
#include "AaSysCom.h"
#include "AaSysComLink.h"
#include "AaSysDispatcher.h"

#define WEAK __attribute__((weak))

WEAK TAaSysComSicad AaSysComSicadGet(TAaSysComCpid cpid, TAaSysComNid nid) {
    return {};
}
WEAK TAaSysComCpid AaSysComSicadGetCpid(TAaSysComSicad address) {
    return {};
}
WEAK TAaSysComNid AaSysComSicadGetNid(TAaSysComSicad address) {
    return {};
}
WEAK TAaSysComSicad AaSysComNmapGetSicad(u8 board, u8 cpu, u16 task) {
    return {};
}
WEAK TAaSysComSicad AaSysComNmapGetSicAddress(u8 board, u8 cpu, u16 task) {
    return {};
}
WEAK u8 AaSysComNmapGetBoard(TAaSysComSicad address) {
    return {};
}
WEAK u8 AaSysComNmapGetCpu(TAaSysComSicad address) {
    return {};
}
WEAK u16 AaSysComNmapGetTask(TAaSysComSicad address) {
    return {};
}
WEAK TAaSysComNid AaSysComGetOwnNid() {
    return {};
}
WEAK TAaSysComNid AaSysComGetLogicalNid() {
    return {};
}
WEAK u32 AaSysComGetIsMasterNode() {
    return {};
}
WEAK void* AaSysComMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateInitialized(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateP(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateInitializedX(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver, u32 mtm) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateInitializedReply(TAaSysComMsgId id, u32 size, const void* repliedMessage) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateCopy(void* message) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateCopyTo(void* message, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateCopyRe(void* message, const void* otherMessage) {
    return nullptr;
}
WEAK void* AaSysComMsgCreateCopyFromBulk(const void* bulkMessage) {
    return nullptr;
}
WEAK void AaSysComMsgDestroy(void** message) {}
WEAK void AaSysComMsgTake(void* message) {}
WEAK u32 AaSysComMsgGetOwner(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetPayloadSize(void** message, u32 size) {}
WEAK void AaSysComMsgShrinkPayloadSize(void** message, u32 size) {}
WEAK void AaSysComMsgSend(void** message) {}
WEAK void AaSysComMsgSendS(void** message, TAaSysComSicad sender) {}
WEAK void AaSysComMsgSendWithPriority(void** message, u32 priority) {}
WEAK void AaSysComMsgSendWithSocketFiltering(void** message) {}
WEAK void AaSysComMsgSendViaLink(void** message, u32 unused, u32 linkId) {}
WEAK u32 AaSysComMsgSendC(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                          TAaSysComSicad sender, u32 bigEndian) {
    return {};
}
WEAK u32 AaSysComMsgSendC32(TAaSysComMsgId id, const void* data, u32 size, TAaSysComSicad receiver,
                            TAaSysComSicad sender) {
    return {};
}
WEAK void AaSysComMsgEcho(void** message) {}
WEAK void AaSysComMsgForward(void** message, TAaSysComSicad receiver) {}
WEAK void AaSysComMsgRelay(void** message, TAaSysComSicad receiver) {}
WEAK void AaSysComMsgRedirect(void** message, TAaSysComSicad address) {}
WEAK void* AaSysComMsgReceive(u32 timeout) {
    return nullptr;
}
WEAK void* AaSysComMsgReceiveSelective(u32 timeout, const u16* filter) {
    return nullptr;
}
WEAK void* AaSysComMsgReceiveX(void** payload, u16* payloadSize, u16* id, u32* sender, u32* receiver,
                               u32 timeout) {
    return nullptr;
}
WEAK void* AaSysComMsgReceiveWithQueueInfo(u32 timeout, u32* queueingTime, u32* queueLength, u32* poolUsage) {
    return nullptr;
}
WEAK void* AaSysComMsgReceiveSelectiveWithQueueInfo(u32 timeout, const u16* filter, u32* queueingTime,
                                                    u32* queueLength, u32* poolUsage) {
    return nullptr;
}
WEAK void* AaSysComMsgReceiveFromEu(u32 euId) {
    return nullptr;
}
WEAK TAaSysComMsgId AaSysComMsgGetId(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetId(void* message, TAaSysComMsgId id) {}
WEAK TAaSysComSicad AaSysComMsgGetReceiver(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetReceiver(void** message, TAaSysComSicad receiver) {}
WEAK TAaSysComSicad AaSysComMsgGetSender(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetSender(void* message, TAaSysComSicad sender) {}
WEAK void* AaSysComMsgGetPayload(void* message) {
    return nullptr;
}
WEAK u32 AaSysComMsgGetPayloadSize(const void* message) {
    return {};
}
WEAK u32 AaSysComMsgGetPayloadSizeExt(const void* message) {
    return {};
}
WEAK u32 AaSysComMsgIsLarge(const void* message) {
    return {};
}
WEAK void* AaSysComMsgGetBulkMsg(void* message) {
    return nullptr;
}
WEAK u32 AaSysComMsgGetBulkMsgLength(const void* message) {
    return {};
}
WEAK void* AaSysComSicMsgGetMessage(void* message) {
    return nullptr;
}
WEAK u32 AaSysComSicMsgGetLength(const void* message) {
    return {};
}
WEAK void* AaSysComMsgGetPtrFromPayload(void* payload) {
    return nullptr;
}
WEAK u32 AaSysComMsgGetMaxPayload() {
    return {};
}
WEAK u32 AaSysComMsgGetMaxHeaderSize() {
    return {};
}
WEAK u32 AaSysComMsgGetMef(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetMef(void* message, u32 mef) {}
WEAK u32 AaSysComMsgGetApf(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetApf(void* message, u32 apf) {}
WEAK void AaSysComMsgSetApf2B(void* message) {}
WEAK u32 AaSysComMsgGetMtm(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetMtm(void* message, u32 mtm) {}
WEAK void AaSysComMsgResetTraceFlag(void* message) {}
WEAK void* AaSysComMsgGetTrailer(void* message) {
    return nullptr;
}
WEAK u32 AaSysComMsgGetTtlValue(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetTtlValue(void* message, u32 ttl) {}
WEAK u32 AaSysComMsgCheckTtl(void* message) {
    return {};
}
WEAK u32 AaSysComMsgIsCrcOk(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetDscp(void* message, u32 dscp) {}
WEAK u32 AaSysComMsgGetDscp(const void* message, u8* dscp) {
    return {};
}
WEAK void AaSysComMsgClearDscp(void* message) {}
WEAK void AaSysComMsgSetDeliveryOrderBit(void* message) {}
WEAK void AaSysComMsgClearDeliveryOrderBit(void* message) {}
WEAK u32 AaSysComMsgIsDeliveryOrderBitActive(const void* message) {
    return {};
}
WEAK void AaSysComMsgSetIdGroup(void* message, u32 group) {}
WEAK u32 AaSysComMsgGetIdGroup(const void* message) {
    return {};
}
WEAK u32 AaSysComIsHostAndMsgEndianSame(const void* message) {
    return {};
}
WEAK void AaSysComEnd16Swap(void* firstField, u32 count) {}
WEAK void AaSysComEnd32Swap(void* firstField, u32 count) {}
WEAK void AaSysComEnd64Swap(void* firstField, u32 count) {}
WEAK void AaSysComEnd64ToHost(const void* message, void* firstField, u32 count) {}
WEAK void AaSysComEndBytesToHost(const void* message, void* firstByte, u32 bytes) {}
WEAK void AaSysComMsgByteStringSwap(const void* message, void* start, u32 bytes) {}
WEAK void AaSysComMsgSwapTwoConsecutiveWords(void* start) {}
WEAK void AaSysComMsgMultiSwapTwoConsecutiveWords(void* start, u32 pairs) {}
WEAK void AaSysComSetRawData(void* payloadPosition, const void* source, u32 length) {}
WEAK void AaSysComGetRawData(const void* payloadPosition, void* target, u32 length) {}
WEAK void AaSysComWordOrientedMsgToHost(void** message) {}
WEAK void AaSysComIfFinalTargetSwapToHost(void** message) {}
WEAK void AaSysComEeEnableLargeMessageSupport() {}
WEAK void AaSysComEuEnableLargeMessageSupport() {}
WEAK u32 AaSysComMsgGetMaxLargePayload() {
    return {};
}
WEAK void* AaSysComLargeMsgCreate(TAaSysComMsgId id, u32 size, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComLargeMsgCreateReply(TAaSysComMsgId id, u32 size, const void* repliedMessage) {
    return nullptr;
}
WEAK void* AaSysComLargeMsgCreateCopy(void* message) {
    return nullptr;
}
WEAK void* AaSysComLargeMsgCreateCopyTo(void* message, TAaSysComSicad receiver) {
    return nullptr;
}
WEAK void* AaSysComLargeMsgCreateCopyRe(void* message, const void* otherMessage) {
    return nullptr;
}
WEAK TAaSysComCpid AaSysComEuUserRegister(TAaSysComCpid cpid) {
    return {};
}
WEAK TAaSysComCpid AaSysComUserRegister(TAaSysComCpid cpid, u32 euId) {
    return {};
}
WEAK TAaSysComCpid AaSysComUserDeregister(TAaSysComCpid cpid) {
    return {};
}
WEAK u32 AaSysComUserQueryEuid(TAaSysComCpid cpid) {
    return {};
}
WEAK TAaSysComCpid AaSysComUserSetName(TAaSysComCpid cpid, const char* name) {
    return {};
}
WEAK const char* AaSysComUserQueryName(TAaSysComCpid cpid) {
    return nullptr;
}
WEAK u32 AaSysComNumberOfUsersQuery() {
    return {};
}
WEAK void AaSysComUsersQuery(u32* users) {}
WEAK u32 AaSysComUserListQuery(u32* users, u32 capacity) {
    return {};
}
WEAK void AaSysComCleanupCpids() {}
WEAK void AaSysComEuCpidsCleanup() {}
WEAK u32 AaSysComDynamicCpidRangeIsSet() {
    return {};
}
WEAK u32 AaSysComOwnNidIsSet() {
    return {};
}
WEAK u32 AaSysComMsgQueueCreate() {
    return {};
}
WEAK void AaSysComMsgQueueDelete() {}
WEAK u32 AaSysComMsgQueueExists() {
    return {};
}
WEAK u32 AaSysComComunicationInit(TAaSysComCpid* cpid, u32* queueCreated) {
    return {};
}
WEAK u32 AaSysComComunicationUnInit(TAaSysComCpid* cpid, u32* queueCreated) {
    return {};
}
WEAK void AaSysComEuEnableCleanup() {}
WEAK u32 AaSysComMsgEnableCachingEu() {
    return {};
}
WEAK void AaSysComLimitCachedMsgSizeEU(u32 size) {}
WEAK u32 AaSysComGetQueueLength(u32 euId) {
    return {};
}
WEAK u32 AaSysComGetEEofEU(u32 euId) {
    return {};
}
WEAK u32 AaSysComGetIpcMessagePoolUsage() {
    return {};
}
WEAK i32 AaSysComGetIpcMessages(struct SIpcMsgInfo* messages, u32 capacity) {
    return {};
}
WEAK i32 AaSysComGetIpcMessagePoolTotalSize() {
    return {};
}
WEAK i32 AaSysComGetIpcMessagePoolFreeSize() {
    return {};
}
WEAK u32 AaSysComGetIpcLargeMessagePoolUsage() {
    return {};
}
WEAK u32 AaSysComEuCreateAndStart(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry, u32 stackSize,
                                  TAaProEuPriority priority, const void* argument, u32 argumentSize) {
    return {};
}
WEAK u32 AaSysComEuCreateAndStartToPool(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                        u32 stackSize, u32 pool, TAaProEuPriority priority,
                                        const void* argument, u32 argumentSize) {
    return {};
}
WEAK u32 AaSysComEuCreateAndStartWithPolicy(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                            u32 stackSize, EAaProEuSchedulingPolicy policy,
                                            TAaProEuPriority priority, i32 niceness, const void* argument,
                                            u32 argumentSize, u32 join) {
    return {};
}
WEAK u32 AaSysComEuCreateAndStartExternalJoin(TAaProEuId* euId, const char* name, TAaProEuEntryPoint entry,
                                              u32 stackSize, EAaProEuSchedulingPolicy policy,
                                              TAaProEuPriority priority, i32 niceness, const void* argument,
                                              u32 argumentSize) {
    return {};
}
WEAK u32 AaSysComLinkRegister(u32 linkId, TAaSysComCpid linkCpid, u32 headerArea, u32 trailerArea,
                              u32 maxPduSize) {
    return {};
}
WEAK u32 AaSysComLinkDeregister(u32 linkId) {
    return {};
}
WEAK u32 AaSysComHopRegister(TAaSysComSicad destination, u32 metric, u32 linkId) {
    return {};
}
WEAK u32 AaSysComHopDeregister(u32 hopId) {
    return {};
}
WEAK u32 AaSysComHopGetId(TAaSysComSicad destination, u32 linkId, u32* hopId) {
    return {};
}
WEAK void AaSysComHopAttachQos(u32 hopId, u32 qos) {}
WEAK u32 AaSysComHopGetAddedHopsCopy(SAaSysComHop** hops) {
    return {};
}
WEAK void AaSysComHopFreeAddedHopsCopy(SAaSysComHop** hops) {}
WEAK u32 AaSysComBindRegister(TAaSysComSicad destination, u32 linkId) {
    return {};
}
WEAK u32 AaSysComBindGetId(TAaSysComSicad destination, u32 linkId, u32* bindId) {
    return {};
}
WEAK void AaSysComMsgDropHistoryAddMsg(const void* message, TAaSysComCpid cpid, u32 kind, u32 major,
                                       i32 minor) {}
WEAK u32 AaSysComMsgDropHistoryGetSize() {
    return {};
}
WEAK u32 AaSysComMsgDropHistoryGetPoolSize() {
    return {};
}
WEAK u32 AaSysComMsgDropHistoryGetListCopy(SAaSysComMsgDropHistoryElement** copy) {
    return {};
}
WEAK void AaSysComMsgDropHistoryFreeListCopy(SAaSysComMsgDropHistoryElement** copy) {}
WEAK u32 AaSysComMsgDropHistoryPrintAll(TAaSysComMsgDropHistoryVisitor visitor, void* context) {
    return {};
}
WEAK u32 AaSysComMsgDropHistoryHistoryElementAsString(char* buffer, u32 size,
                                                      const SAaSysComMsgDropHistoryElement* record,
                                                      u32 verbose) {
    return {};
}
WEAK const char* AaSysComMsgDropHistoryGetErrorTypeAsString(u32 kind) {
    return nullptr;
}
WEAK u32 AaSysComRegisterForErrors(TAaSysComSicad subscriber) {
    return {};
}
WEAK u32 AaSysComDeregisterForErrors(TAaSysComSicad subscriber) {
    return {};
}
WEAK void AaSysComReportCommError(TAaSysComCpid reporter, u32 errorCode, void** message) {}
WEAK u32 AaSysComEventListenerMsgSet(u32 event, TAaSysComMsgEventListener listener) {
    return {};
}
WEAK u32 AaSysComEventListenerMsgRemove(u32 event, TAaSysComMsgEventListener listener) {
    return {};
}
WEAK u32 AaSysComEventListenerStatisticSet(TAaSysComStatisticListener listener) {
    return {};
}
WEAK u32 AaSysComEventListenerStatisticRemove(TAaSysComStatisticListener listener) {
    return {};
}
WEAK void AaSysComStatsEnable() {}
WEAK void AaSysComStatsDisable() {}
WEAK void AaSysComCountStatisticsEnable() {}
WEAK void AaSysComGwStatsEnable() {}
WEAK void AaSysComGwStatsDisable() {}
WEAK u32 AaSysComMsgStatsGetMessageSendCounter(TAaSysComMsgId id) {
    return {};
}
WEAK u32 AaSysComMsgStatsGetMessageSendByEuidCounter(u32 euId) {
    return {};
}
WEAK u32 AaSysComMsgStatsGetMaxEuid() {
    return {};
}
WEAK void AaSysComMsgHeaderPrint(u32 severity, u32 feature, const char* text, const void* message) {}
WEAK void AaSysComMessageLog(const void* message, u32 severity, u32 feature, const char* format, ...) {}
WEAK void AaSysComMessageLogV(const void* message, u32 severity, u32 feature, const char* format,
                              va_list arguments) {}
WEAK void AaSysComRaiseNonFatal(u32 code, const char* format, ...) {}
WEAK void AaSysComSetPmTimestamp(void* message, u32 point) {}
WEAK void AaSysComDummyPrint() {}
WEAK u32 AaSysComControlCalculateEchoRouteMsgLen(u32 receiverCount, u32 echoDataSize) {
    return {};
}
WEAK void AaSysComControlSetReceiverCountToEchoRouteReqMsg(void* routeReq, u32 count) {}
WEAK void AaSysComControlSetSequenceNumberToEchoRouteReqMsg(void* routeReq, u32 number) {}
WEAK void AaSysComControlSetReceiverAddressToEchoRouteReqMsg(void* routeReq, u32 index,
                                                             TAaSysComSicad address) {}
WEAK void AaSysComControlSetLinkForReceiverToEchoRouteReqMsg(void* routeReq, u32 index, u32 linkId) {}
WEAK void AaSysComControlSetReceiverTimeStampToEchoRouteReqMsg(void* routeReq, u32 index) {}
WEAK void AaSysComControlSetEchoDataSizeToEchoRouteReqMsg(void* routeReq, u32 size) {}
WEAK void AaSysComControlSetEchoDataToEchoRouteReqMsg(void* routeReq, const void* data, u32 size) {}
WEAK u32 AaSysComControlGetEchoDataSizeFromEchoRouteReqMsg(const void* routeReq, u32* size) {
    return {};
}
WEAK void AaSysComControlGetEchoDataFromEchoRouteReqMsg(const void* routeReq, void* data, u32* size) {}
WEAK void AaSysComControlSendEchoRouteReqMsg(void** message, u32 linkId) {}
WEAK void AaSysComControlInitializeEPDebugDataBuffer(void* buffer) {}
WEAK void AaSysComControlPrintEPDebugInfo() {}
WEAK void AaSysComInitEarly() {}
WEAK void AaSysComInit() {}
WEAK void AaSysComInitEe() {}
WEAK void AaSysComExitEe() {}
WEAK void AaSysComBeforeExitCe() {}
WEAK void AaSysComExit() {}
WEAK u32 AaSysComAddShellCommands(u32 isCe) {
    return {};
}

WEAK u32 AaSysComUdsLinkAddRoute(const SAaSysComUdsLinkRouteRegReq* route, EAaSysComUdsLinkStatus* status) {
    return {};
}
WEAK EAaSysComUdsLinkStatus AaSysComUdsLinkRemoveRoute(u32 routeId) {
    return {};
}
WEAK u32 AaSysComLinkSendSocketStatsRequest(TAaSysComNid nodeId, struct SAaPEXOSysComSocketStats* stats) {
    return {};
}
WEAK void AaSysComLinkInitCE() {}
WEAK u32 AaSysComLinkAddShellCommands() {
    return {};
}

WEAK SAaSysDispatcherInstance* AaSysDispatcherSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName,
                                                          u32 stackSize, u32 priority,
                                                          TAaSysDispatcherFunction initFunction,
                                                          void* initArgument,
                                                          TAaSysDispatcherHandler errorHandler) {
    return nullptr;
}
WEAK u32 AaSysDispatcherSicEuDestroy(SAaSysDispatcherInstance** instance,
                                     TAaSysDispatcherFunction exitFunction, void* exitArgument) {
    return {};
}
WEAK u32 AaSysDispatcherSicBind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                const SSysDispatcherSicHandler* handlers) {
    return {};
}
WEAK u32 AaSysDispatcherSicUnbind(SAaSysDispatcherInstance* instance, u16 cpid, u32 count,
                                  const u16* messageIds) {
    return {};
}
WEAK u32 AaSysDispatcherSicEuCpidBind(SAaSysDispatcherInstance* instance, u16 cpid) {
    return {};
}
WEAK u32 AaSysDispatcherSicEuCpidUnbind(SAaSysDispatcherInstance* instance, u16 cpid) {
    return {};
}
WEAK SAaSysDispatcherWithParamInstance*
AaSysDispatcherWithParamSicEuCreate(u32 cpidCount, const u16* cpids, const char* euName, u32 stackSize,
                                    u32 priority, TAaSysDispatcherFunction initFunction, void* initArgument,
                                    TAaSysDispatcherWithParamHandler errorHandler, void* errorParameter) {
    return nullptr;
}
WEAK u32 AaSysDispatcherWithParamSicEuDestroy(SAaSysDispatcherWithParamInstance** instance,
                                              TAaSysDispatcherFunction exitFunction, void* exitArgument) {
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid, u32 count,
                                         const SSysDispatcherWithParamSicHandler* handlers) {
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicEuCpidBind(SAaSysDispatcherWithParamInstance* instance, u16 cpid) {
    return {};
}
WEAK u32 AaSysDispatcherWithParamSicEuCpidUnbind(SAaSysDispatcherWithParamInstance* instance, u16 cpid) {
    return {};
}
