// The EU that manages the node's trace configuration.
#include "Controller.h"
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaPayloadWords.h"
#include "AaServiceEu.h"
#include "Clients.h"

namespace aaTrace {

namespace {
constexpr char name[] = "AaTraceControllerProcess";
constexpr TAaSysComMsgId AATRACE_MASTER_NID_NOTIF_MSG = 0x1423;
constexpr u32 radSwitch = aaRadKey("AaTraceSwConfUsed");
constexpr TAaSysComSicad localController = aaSysComAddress(AATRACE_CONTROLLER_CPID, AASYSCOM_NODE_LOCAL);

void AaTraceControllerProcess();
constinit AaServiceEu controller({"AaTraceMasterCtrlProc", {AATRACE_CONTROLLER_CPID}, 2048, 20},
                                 AaTraceControllerProcess);

void send(AaMessage message, const char* function)
{
    if (!message.send(ownNodeAddress(AATRACE_CONTROLLER_CPID)))
        print.wrn("%s: Message pointer GLO_NULL", function);
}

void swapFields(SAaTraceMonCtrlReq& request)
{
    for (const std::span<u32> words : std::initializer_list<std::span<u32>>{{&request.mode, 1},
                                                                            {&request.type, 1},
                                                                            {&request.format, 1},
                                                                            request.ids,
                                                                            request.heavyIds,
                                                                            request.heavyDividers})
        for (u32& word : words)
            word = aaSwap(word);
    request.targetTask = aaSwap(request.targetTask);
}

SAaTraceMonCtrlReq normalised(const AaMessage& message)
{
    auto request = message.as<SAaTraceMonCtrlReq>();
    const u32 apf = aaMsg::apf(message.get());
    if (apf == AaSysComApf_Host || apf == AaSysComApf_ForeignWords)
        request.targetTask = aaSysComCpid(message.sender());
    else if (!AaSysComIsHostAndMsgEndianSame(message.get()))
        swapFields(request);
    if (apf == AaSysComApf_ForeignWords) // the transport swapped these bytes as words
        AaSysComEnd32Swap(request.isRange, sizeof request.isRange / sizeof(u32));
    return request;
}

void configure(Clients& clients, const AaMessage& request)
{
    u32 status = EAaTraceStatus_InvalidParameter;
    if (request.size() < sizeof(SAaTraceMonCtrlReq))
        print.wrn("%s: Request of %u bytes from 0x%x is too short", "AaTraceMonCtrlMsgHandler",
                  request.size(), request.sender());
    else
        status = clients.configure(normalised(request), request.sender());
    send(AaMessage::with(AATRACE_MON_CTRL_RESP_MSG, status, request.sender()), "AaTraceSendRespMsg");
}

void stopAll(Clients& clients, TAaSysComSicad requester)
{
    std::vector<TAaSysComSicad> told{requester};
    for (u32 number = 0; number < remoteClients; ++number)
        if (clients[number].settings.mode != EAaTraceMode_Off) {
            told.push_back(clients[number].address);
            clients.switchOff(number);
        }
    for (const TAaSysComSicad receiver : told)
        send(AaMessage::create(AATRACE_STOP_ALL_INSTANCES_IND_MSG, 0, receiver),
             "sendStopAllInstancesIndMsg");
}

void tellStatus(const Clients& clients, TAaSysComSicad requester)
{
    const std::vector<SAaTraceStatusRecord> records = clients.status();
    const std::array head{u32(0), aaBig(u32(records.size()))};
    AaMessage answer = AaMessage::create(AATRACE_STATUS_RESP_MSG,
                                         u32(sizeof head + std::span(records).size_bytes()), requester);
    if (answer) {
        aaStore(answer.payload(), head);
        u8* next = answer.payload() + sizeof head;
        for (SAaTraceStatusRecord record : records) {
            if (!aaHostIsBigEndian)
                swapFields(record.configuration);
            aaStore(next, SAaTraceStatusRecord{record.configuration, aaBig(record.client),
                                               aaBig(record.tracingMode)});
            next += sizeof record;
        }
        aaMsg::setApf(answer.get(), AaSysComApf_Big);
    }
    send(std::move(answer), "AaTraceStatusReqMesgHandler");
}

void AaTraceApiOmTestMsgHandler(AaMessage& request)
{
    constexpr u32 loopBack = 105;
    if (request.size() < sizeof(u32))
        return print.wrn("%s: Corrupted API_OM_TEST_MSG payload size=%u", __func__, request.size());
    if (const u32 type = aaPayloadWord(request); type != loopBack)
        return print.err("%s: Parameter error, API_OM_TEST_MSG contains invalid loop_type 0x%x, sender:0x%x",
                         __func__, type, request.sender());
    AaMessage answer = request.createReply(API_OM_TEST_RESP_MSG, request.size());
    if (!answer)
        return print.wrn("%s: API_OM_TEST_RESP_MSG message creation failed", __func__);
    std::ranges::copy(request.bytes(), answer.payload());
    if (!AaSysComIsHostAndMsgEndianSame(request.get()))
        aaMsg::setApf(answer.get(), aaMsg::apf(request.get()));
    send(std::move(answer), __func__);
}

void onRadSynchronised(const char* tag, const void*, u32)
{
    print.dbg("%s: tag %s callback triggered", __func__, tag);
    if (AaMessage::create(AATRACE_MASTER_NID_NOTIF_MSG, 0, localController).send(ownNodeAddress(monitorCpid)))
        print.dbg("%s: sent master nid notification message", __func__);
    else
        print.wrn("%s: Failed to create master nid notification message", __func__);
}

void awaitRadMaster()
{
    constexpr u32 domain = 63;
    char tag[AACONFIG_TAG_NAME_SIZE];
    if (const i32 length = AaConfigRadGetDomainSynchedTagString(tag, sizeof tag, domain);
        length < 1 || length >= i32(sizeof tag))
        return print.err("%s: Failed to get RAD Synched tag name", __func__);
    print.dbg("%s: registering %s callback", __func__, tag);
    if (const u32 result = u32(AaConfigTagRegisterOneShot(tag, onRadSynchronised)))
        print.err("%s: Failed to register %s callback, retCode = %u", __func__, tag, result);
}

void AaTraceControllerProcess()
{
    Aggregator aggregator;
    Clients clients(*controlData, aggregator);
    AaConfigRadSubscribeNotifs(radSwitch, localController);
    clients.configureFromRad();
    awaitRadMaster();
    AaServer server(
        print, name,
        {
            {AATRACE_MON_IND_MSG, 0, [&](AaMessage& m) { aggregator.add(m); }},
            {AATRACE_AGG_TIMER_MSG, 0, [&](AaMessage&) { aggregator.onTick(); }},
            {AATRACE_MON_CTRL_REQ_MSG, 0, [&](AaMessage& m) { configure(clients, m); }},
            {AATRACE_STOP_ALL_INSTANCES_REQ_MSG, 0, [&](AaMessage& m) { stopAll(clients, m.sender()); }},
            {AATRACE_STATUS_REQ_MSG, 0, [&](AaMessage& m) { tellStatus(clients, m.sender()); }},
            {AACONFIG_RAD_CHANGE_NOTIF_MSG, 0,
             [&](AaMessage&) {
                 print.inf("%s: AaTraceRadParams changed. %d", "AaTraceRadChangeMsgHandler", radSwitch);
                 clients.configureFromRad();
             }},
            {AASYSCOM_USER_LIST_RESP_MSG, 0, [&](AaMessage& m) { clients.hear(m); }},
            {AATRACE_MASTER_NID_NOTIF_MSG, 0, [](AaMessage&) { propagateDomainRestriction(); }},
            {AATRACE_START_RAMDISK_REQ_MSG, 0, AaTraceStartRamdiskMsgHandler},
            {AATRACE_STOP_RAMDISK_REQ_MSG, 0, AaTraceStopRamdiskMsgHandler},
            {API_OM_TEST_MSG, 0, AaTraceApiOmTestMsgHandler},
            controller.stopRow(server),
        });
    server.onUnknown = [](AaMessage& m) {
        print.wrn("AaTraceControllerProcess: Unknown message received 0x%x from 0x%x", m.id(), m.sender());
    };
    constexpr u32 lookPeriodUs = 1'000'000;
    for (u64 nextLook = 0; server.serve(clients.areThereRemote() ? lookPeriodUs : AASYSCOM_WAIT_FOREVER);)
        if (const u64 now = aaNow(); now >= nextLook) {
            clients.watch();
            nextLook = now + aaSecond;
        }
    for (u32 number = 0; number < allClients; ++number)
        clients.switchOff(number);
    AaConfigRadUnSubscribeNotifs(radSwitch, localController);
}
} // namespace

bool startController()
{
    u32 error;
    const AaServiceEu::Start result = controller.start(&error);
    if (result == AaServiceEu::Start::NoEu)
        print.err("%s: Creating AaTraceControllerProcess failed, errcode %d", "AaTraceInitCe", error);
    else if (result == AaServiceEu::Start::NoCpid)
        print.err("%s: Failed to reserve AaTraceControllerProcess CPID: 0x%x", name, AATRACE_CONTROLLER_CPID);
    return result == AaServiceEu::Start::Running;
}

void stopController()
{
    controller.stop();
}

} // namespace aaTrace
