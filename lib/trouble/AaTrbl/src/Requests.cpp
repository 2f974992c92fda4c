#include "Requests.h"
#include "AaPayloadWords.h"
#include "AaSysMb.h"
#include "PreSnapshot.h"
#include "Print.h"
#include "TechLogServer.h"

namespace aaTrbl {

namespace {
// A collector that is silent for this long is taken as gone, because its files must not stay frozen.
constexpr u32 lookPeriodUs = 1'000'000, collectorPatienceUs = 15 * 60 * lookPeriodUs;

constinit thread_local const Transfer* ownTransfer = nullptr;

bool hasFlag(const AaMessage& step, EAaTrblStepFlag flag)
{
    return aaPayloadNumber(step, offsetof(SAaTrblStep, flags)) & flag;
}
} // namespace

void unpublish(TAaSysComSicad server)
{
    AaSysMbUnpublish(AATRBL_CLIENT_REGISTER_REQ_MSG, server, EAaSysMbZone_Global);
}

Requests::Requests(TAaSysComSicad address, const std::atomic<bool>& isStopping, bool watchesOthers)
    : address_(address), isStopping_(isStopping), watchesOthers_(watchesOthers), transfer_(isStopping)
{
    ownTransfer = &transfer_;
}

Requests::~Requests()
{
    ownTransfer = nullptr;
}

bool Requests::isTransferOfThisThread()
{
    return ownTransfer && ownTransfer->exists();
}

void Requests::run()
{
    static constexpr char name[] = "AaTrblHandleMessage";
    AaServer server(
        print, name,
        {
            {AATRBL_CLIENT_REGISTER_RESP_MSG, 0,
             [](AaMessage& m) {
                 print.dbg("%s(): Received response for registration message from 0x%x", "handleRegisterResp",
                           m.sender());
             }},
            {AASYSCOM_USER_LIST_RESP_MSG, 0, [&](AaMessage& m) { collector_.hear(m); }},
            {AATRBL_FILE_PREPARE_REQ_MSG, sizeof(u32), [&](AaMessage& m) { prepare(m); }},
            {AATRBL_FILE_STORE_REQ_MSG, sizeof(u32), [&](AaMessage& m) { store(m); }},
            {AATRBL_TRANSF_STOP_NOTIF_MSG, 0, [&](AaMessage& m) { stopTransfer(m); }},
            {AATRBL_TEST_TECHLOGSRV_RESTART_REQ_MSG, 0, [&](AaMessage& m) { restart(m); }},
            {AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG, sizeof(u32), [&](AaMessage& m) { list(m); }},
            {AATRBL_SELECTIVE_FILE_PREP_REQ_MSG, sizeof(SAaTrblSelection),
             [&](AaMessage& m) { prepareSelected(m); }},
            {AATRBL_CLIENT_REGISTER_REQ_MSG, 0, [&](AaMessage& m) { onAnnounced(m); }},
            {AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG, 0, [](AaMessage&) {}}, // only wakes: any program can send it
        });
    server.onShort = [&](AaMessage& m) { refuseShort(m); };
    server.onUnknown = [](AaMessage& m) {
        print.err("%s(): received an unknown message (id 0x%x, sender 0x%x).", name, m.id(), m.sender());
    };
    publish(address_);
    if (watchesOthers_)
        AaSysMbSubscribe(AATRBL_CLIENT_REGISTER_REQ_MSG, address_, EAaSysMbSubsMode_All, EAaSysMbZone_Local);
    for (; !isStopping_ && !server.isOver(); withdrawKilled()) {
        const u32 wait = watchesOthers_ || transfer_.exists() ? lookPeriodUs : AASYSCOM_WAIT_FOREVER;
        if (AaMessage message = AaMessage::receive(wait)) {
            print.dbg("%s(): received a message (id 0x%x, sender 0x%x).", name, message.id(),
                      message.sender());
            if (message.sender() == collector_.address()) {
                silentUs_ = 0;
                collector_.hear(message);
            }
            server.dispatch(message);
        } else if (transfer_.exists() && isCollectorGone()) {
            print.wrn("%s(): The collector is silent, releasing its files.", name);
            transfer_.end(false);
        } else {
            server.serve(0); // notices when SysCom ends
        }
    }
}

void Requests::onAnnounced(const AaMessage& announcement)
{
    const auto server = announcement.as<TAaSysComSicad>();
    if (watchesOthers_ && AaSysComSicadGetNid(server) == AaSysComSicadGetNid(address_)) {
        const TAaProEuId eu = AaSysComUserQueryEuid(AaSysComSicadGetCpid(server));
        others_[server] = isServer(eu) ? eu : 0; // 0: the server has already ended
    }
}

// Withdraws the announcements of killed processes: the broker keeps them, and collectors of other nodes would
// wait for an answer. If a new server already has the address, its announcement is published again.
void Requests::withdrawKilled()
{
    std::erase_if(others_, [&](const auto& entry) {
        const auto [server, eu] = entry;
        const TAaSysComCpid cpid = AaSysComSicadGetCpid(server);
        if (eu && AaSysComUserQueryEuid(cpid) == eu)
            return false;
        unpublish(server);
        if (isServer(AaSysComUserQueryEuid(cpid)))
            publish(server);
        return true;
    });
}

void Requests::publish(TAaSysComSicad server)
{
    void* publication = AaSysMbPrepare(sizeof server, AATRBL_CLIENT_REGISTER_REQ_MSG, server,
                                       EAaSysMbPublMode_KeptPerPublisher, EAaSysMbZone_Global);
    if (!publication)
        return print.wrn("handleStartup: prepare message is NULL");
    aaStore(publication, server);
    if (AaSysMbPublish(&publication) != EAaSysMbRetVal_NoError)
        AaSysMbRecall(&publication);
    print.dbg("handleStartup: Publishing AATRBL_CLIENT_REGISTER_REQ_MSG");
}

template <class T>
void Requests::answer(const AaMessage& request, TAaSysComMsgId id, const T& payload, const char* handler)
{
    if (!request.replyWith(id, payload).send(address_))
        print.err("%s(): resp NULL!", handler);
}

// Call it after each lookPeriodUs without a message.
bool Requests::isCollectorGone()
{
    silentUs_ += lookPeriodUs;
    collector_.watch(address_);
    return collector_.isGone() || collector_.isNodeSilent() || silentUs_ >= collectorPatienceUs;
}

// Starts a transfer for the sender if there is none. First ends the transfer of a collector that is gone.
void Requests::takeCollector(const AaMessage& request)
{
    if (transfer_.exists() && collector_.isGone())
        transfer_.end(false);
    if (!transfer_.exists()) {
        collector_ = AaSysComClient(request.sender());
        refused_.clear();
        silentUs_ = 0;
        collector_.watch(address_);
    }
    noteIfRefused(request);
}

// Returns true if the transfer belongs to another address. Another EU may have taken over that address since.
bool Requests::noteIfRefused(const AaMessage& request)
{
    if (!transfer_.exists() || request.sender() == collector_.address())
        return false;
    print.wrn("%s(): message 0x%x from 0x%x: the transfer is that of 0x%x.", __func__, request.id(),
              request.sender(), collector_.address());
    refused_.insert(request.sender());
    return true;
}

void Requests::prepare(const AaMessage& request)
{
    const u32 coverage = aaPayloadNumber(request);
    print.dbg("handlePrepareReq(): Received AATRBL_FILE_PREPARE_REQ_MSG.");
    print.inf("startTransfer(): coverage = %s.", AaTrblCoverageToStr(coverage));
    AaTrblCallPreSnapshotCb(coverage);
    takeCollector(request);
    answer(request, AATRBL_FILE_PREPARE_RESP_MSG, transfer_.freeze(coverage), "handlePrepareReq");
}

void Requests::list(const AaMessage& request)
{
    const u32 coverage = aaPayloadNumber(request);
    AaTrblCallPreSnapshotCb(coverage);
    takeCollector(request);
    Files files;
    const u32 status = transfer_.list(coverage, files);
    sendListing(request, status, files);
}

void Requests::sendListing(const AaMessage& request, u32 status, const Files& files)
{
    static constexpr char step[] = "handleSelectiveSnapshotStartReq";
    const u32 total = u32(files.size());
    for (u32 offset = 0; offset == 0 || offset < total; offset += AATRBL_MAX_FILES_PER_MSG) {
        print.dbg("%s(): %d registered files, offset=%d", step, total, offset);
        const u32 count = std::min<u32>(total - offset, AATRBL_MAX_FILES_PER_MSG);
        const SAaTrblListing head{status, offset + count == total, count};
        AaMessage part = request.createReply(AATRBL_SELECTIVE_SNAPSHOT_START_RESP_MSG,
                                             sizeof head + std::max(count, 1u) * sizeof(SAaTrblListingEntry));
        if (!part)
            return print.err("%s(): resp NULL!", step);
        aaStore(part.payload(), head);
        for (u32 i = 0; i < count; ++i) {
            const SAaTrblFileRecord& file = *files[offset + i];
            SAaTrblListingEntry entry{file.compression, file.priority};
            aaCopyText(entry.logicalName, file.logicalName.c_str());
            aaStore(part.payload() + sizeof head + i * sizeof entry, entry);
        }
        print.dbg("%s(): sending message (id 0x%x, Receiver 0x%x), last=%d.", step, part.id(),
                  part.receiver(), head.last);
        part.send(address_);
    }
}

void Requests::prepareSelected(const AaMessage& request)
{
    static constexpr char step[] = "handleSelectiveFilePrepReq";
    print.dbg("%s(): Received AATRBL_SELECTIVE_FILE_PREP_REQ_MSG.", step);
    const u32 count = aaPayloadNumber(request, offsetof(SAaTrblSelection, fileCount));
    if (count > AATRBL_MAX_FILES_PER_MSG ||
        !aaFits(request.size(), sizeof(SAaTrblSelection), AATRBL_NAME_SIZE, count))
        return refuseShort(request);
    std::vector<std::string> names;
    const char* field = reinterpret_cast<const char*>(request.payload()) + sizeof(SAaTrblSelection);
    for (u32 i = 0; i < count; ++i, field += AATRBL_NAME_SIZE)
        names.emplace_back(field, aaTextLength(field, AATRBL_NAME_SIZE));
    const SAaTrblFilePrepareResp result = noteIfRefused(request)
                                              ? SAaTrblFilePrepareResp{EAaTrblStatus_Error}
                                              : transfer_.freezeSelected(aaPayloadNumber(request), names);
    print.dbg("%s(): sending message (id 0x%x, Receiver 0x%x).", step, AATRBL_FILE_PREPARE_RESP_MSG,
              request.sender());
    answer(request, AATRBL_FILE_PREPARE_RESP_MSG, result, step);
}

void Requests::store(const AaMessage& request)
{
    answer(request, AATRBL_FILE_STORE_RESP_MSG,
           noteIfRefused(request)
               ? SAaTrblFileStoreResp{EAaTrblStatus_Error, true}
               : transfer_.store(aaPayloadNumber(request), !hasFlag(request, EAaTrblStepFlag_NotFetched)),
           "handleStoreReq");
}

void Requests::stopTransfer(const AaMessage& notice)
{
    static constexpr char step[] = "handleTransfStopNotif";
    print.dbg("%s(): Received AATRBL_TRANSF_STOP_NOTIF_MSG.", step);
    // Ignore the notice of a refused collector: it only ends its own attempt.
    if (transfer_.exists() && refused_.erase(notice.sender()))
        return;
    transfer_.end(notice.sender() == collector_.address() && !hasFlag(notice, EAaTrblStepFlag_NotFetched));
    print.inf("%s(): Transfer stopped.", step);
}

void Requests::restart(const AaMessage& request)
{
    print.dbg("handleTestRestartReq(): Received AATRBL_TEST_TECHLOGSRV_RESTART_REQ_MSG.");
    transfer_.end(true);
    unpublish(address_);
    publish(address_);
    if (!request.replyWith(AATRBL_TEST_TECHLOGSRV_RESTART_RESP_MSG, u32(1)).send(address_))
        print.err("%s(): respMsg NULL!", "handleTestRestartReq");
    publish(address_);
}

void Requests::refuseShort(const AaMessage& request)
{
    print.err("%s(): message 0x%x from 0x%x does not fit its %u bytes.", __func__, request.id(),
              request.sender(), request.size());
    if (request.id() == AATRBL_FILE_STORE_REQ_MSG)
        answer(request, AATRBL_FILE_STORE_RESP_MSG, SAaTrblFileStoreResp{EAaTrblStatus_Error}, __func__);
    else if (request.id() == AATRBL_SELECTIVE_SNAPSHOT_START_REQ_MSG)
        sendListing(request, EAaTrblListingStatus_Error, {});
    else
        answer(request, AATRBL_FILE_PREPARE_RESP_MSG, SAaTrblFilePrepareResp{EAaTrblStatus_Error}, __func__);
}

} // namespace aaTrbl
