#include "Collection.h"
#include "AaFile.h"
#include "AaFormat.h"
#include "AaPayloadWords.h"
#include "AaPortableName.h"
#include "AaSysComMsg.h"
#include "AaSysMb.h"
#include "AaSysTime.h"
#include "Print.h"

namespace aaTrbl {

namespace {
constexpr u32 detectionSeconds = 2, inquiryPeriodSeconds = 5, patienceSeconds = 120, oneSecond = 1'000'000;

std::string nameAt(const AaMessage& message, u32 offset)
{
    const auto field = message.as<std::array<char, AATRBL_NAME_SIZE>>(offset);
    return {field.data(), aaTextLength(field.data(), field.size() - 1)};
}

TAaSysComSicad announced(const AaMessage& announcement)
{
    const TAaSysComSicad server = aaPayloadWord(announcement);
    return aaIsForeignAddress(announcement, server) ? aaSwap(server) : server;
}
} // namespace

// Ends all transfers, so that no file stays frozen.
Collection::~Collection()
{
    const AaCancelGuard cancel;
    endAll();
}

void Collection::endAll()
{
    while (!filesOf_.empty())
        end(filesOf_.begin()->first);
}

void Collection::run()
{
    if (options_.zipPath && AaFileExists(options_.zipPath))
        AaFileRemove(options_.zipPath);
    if (!*own_)
        return say_("No dynamic cpid available!");
    say_("Inquire techlog clients");
    if (options_.detect) {
        for (const TAaSysComSicad server : announcedServers())
            begin(server);
    } else {
        const TAaSysComSicad server = AaSysComSicadGet(AATRBL_STATIC_SERVER_CPID, options_.node);
        say_("Send ghost client registeration for address 0x%X", server);
        begin(server);
    }
    converse();
    askRefusingAgain();
    const TAaSysComCpid cpid = aaSysComCpid(own_->address());
    own_.reset();
    if (AaSysComUserQueryEuid(cpid) != AaProEuCurrent())
        say_("AaSysComUserDeregister succeed!");
    else
        say_("AaSysComUserDeregister failed!");
    if (options_.zipPath)
        tellArchive();
}

std::set<TAaSysComSicad> Collection::announcedServers()
{
    const u32 zone =
        options_.nodes == CollectionOptions::Nodes::Own ? EAaSysMbZone_Local : EAaSysMbZone_Global;
    AaSysMbSubscribe(AATRBL_CLIENT_REGISTER_REQ_MSG, own_->address(), EAaSysMbSubsMode_All, zone);
    AaSysTimeSleep(detectionSeconds, EAaSysTimeScale_Seconds);
    AaSysMbUnsubscribe(AATRBL_CLIENT_REGISTER_REQ_MSG, own_->address(), zone);
    std::set<TAaSysComSicad> servers;
    while (const AaMessage announcement = own_->await({AATRBL_CLIENT_REGISTER_REQ_MSG}, 0))
        if (const TAaSysComSicad server = announced(announcement))
            servers.insert(server);
    servers.erase(own_->address()); // announced by a killed process
    return servers;
}

// Drops the servers that have ended. On this node, the end of their process shows that. On another node, a
// server counts as ended if an inquiry finds other servers there but not this one, or if several inquiries in
// a row find none there. A busy node may miss one inquiry.
void Collection::forgetGone(bool inquires)
{
    constexpr u32 mostMissed = 3;
    if (inquires) {
        std::set<TAaSysComNid> nodes;
        const std::set<TAaSysComSicad> servers = announcedServers();
        std::ranges::transform(servers, std::inserter(nodes, nodes.end()), aaSysComNid);
        for (auto& [server, progress] : filesOf_)
            progress.inquiriesMissed = servers.contains(server)              ? 0
                                       : nodes.contains(aaSysComNid(server)) ? mostMissed
                                                                             : progress.inquiriesMissed + 1;
    }
    std::erase_if(filesOf_, [&](const auto& each) {
        const auto& [server, progress] = each;
        if (!progress.server.isGone() && progress.inquiriesMissed < mostMissed)
            return false;
        say_("Client 0x%X is gone!", server);
        send(AATRBL_TRANSF_STOP_NOTIF_MSG, 0, server);
        return true;
    });
}

void Collection::converse()
{
    for (u32 silentSeconds = 0; !filesOf_.empty();) {
        if (const AaMessage answer =
                own_->await({AATRBL_FILE_PREPARE_RESP_MSG, AATRBL_FILE_STORE_RESP_MSG}, oneSecond)) {
            answer.id() == AATRBL_FILE_PREPARE_RESP_MSG ? onPrepared(answer) : onStored(answer);
            silentSeconds = 0;
        } else if (++silentSeconds >= patienceSeconds) {
            say_("No message events in %d micro seconds!", patienceSeconds * oneSecond);
            return endAll(); // otherwise, the next attempts would wait for the same servers
        } else {
            const bool inquires = options_.detect && silentSeconds % inquiryPeriodSeconds == 0;
            forgetGone(inquires);
            silentSeconds += inquires ? detectionSeconds : 0;
        }
    }
}

// Asks the servers again that had another collector. If two collectors run at once, each gets some servers
// first and the others later.
void Collection::askRefusingAgain()
{
    constexpr u32 firstPause = 3, longestPause = 48; // in seconds
    for (u32 pause = firstPause; !refusing_.empty() && pause <= longestPause; pause *= 2) {
        AaSysTimeSleep(pause, EAaSysTimeScale_Seconds);
        for (const TAaSysComSicad server : std::exchange(refusing_, {}))
            begin(server);
        converse();
    }
    for (const TAaSysComSicad server : refusing_)
        say_("Not all of node 0x%X was collected, client 0x%X has another collector", aaSysComNid(server),
             server);
}

void Collection::begin(TAaSysComSicad server)
{
    using enum CollectionOptions::Nodes;
    const TAaSysComNid node = aaSysComNid(server);
    say_("Detected client node 0x%X", node);
    if (options_.nodes != All && node != (options_.nodes == One ? options_.node : AaSysComGetOwnNid()))
        return;
    filesOf_[server] = {.server = AaSysComClient(server)};
    send(AATRBL_CLIENT_REGISTER_RESP_MSG, 0, server);
    AaSysTimeSleep(10, EAaSysTimeScale_Milliseconds);
    if (options_.reset)
        send(AATRBL_TRANSF_STOP_NOTIF_MSG, 0, server);
    send(AATRBL_FILE_PREPARE_REQ_MSG, options_.coverage, server);
    say_("Request file preparation for node 0x%X", node);
}

void Collection::onPrepared(const AaMessage& answer)
{
    const TAaSysComSicad server = answer.sender();
    const TAaSysComNid node = aaSysComNid(server);
    if (!filesOf_.contains(server))
        return say_("File prepare resp, client node 0x%x not found!", node);
    const u32 status = answer.size() < sizeof(u32) ? u32(EAaTrblStatus_Error) : aaPayloadNumber(answer);
    if (status == EAaTrblStatus_FreezedOk) {
        say_("Client node 0x%X logs freezed", node);
        filesOf_[server].frozen = aaPayloadNumber(answer, offsetof(SAaTrblFilePrepareResp, fileCount));
        return requestStore(server);
    }
    if (std::exchange(filesOf_[server].isProbed, true)) {
        if (status == EAaTrblStatus_Error)
            refusing_.insert(server);
        filesOf_.erase(server); // without a notice, which could end another collector's transfer
        return;
    }
    if (status == EAaTrblStatus_NoFiles)
        say_("Client node 0x%x has no files", node);
    else
        say_("Client node 0x%x file prepare failed with status %d!", node, status);
    // The status is the same if the server has another collector and if a file cannot be prepared. Only in
    // the second case, there is a transfer of this collector, and an empty selection ends it without an
    // error. A node without a broker may not support selections.
    if (status != EAaTrblStatus_NoFiles && options_.detect)
        send(AATRBL_SELECTIVE_FILE_PREP_REQ_MSG, SAaTrblSelection{options_.coverage}, server);
    else
        end(server);
}

void Collection::onStored(const AaMessage& answer)
{
    const TAaSysComSicad server = answer.sender();
    const TAaSysComNid node = aaSysComNid(server);
    if (!filesOf_.contains(server))
        return say_("File store resp, client node 0x%x not found!", node);
    const u32 status = answer.size() < offsetof(SAaTrblFileStoreResp, size) ? u32(EAaTrblStatus_Error)
                                                                            : aaPayloadNumber(answer);
    Progress& progress = filesOf_[server];
    if (status != EAaTrblStatus_FileUploadable) {
        say_("Client node 0x%x file store failed with status %d!", node, status);
        return end(server);
    }
    const std::string physicalName = nameAt(answer, offsetof(SAaTrblFileStoreResp, physicalName));
    say_("Client node 0x%X has file '%s' ready for upload", node, physicalName.c_str());
    const std::string name = localName(node, nameAt(answer, offsetof(SAaTrblFileStoreResp, logicalName)));
    const std::string place = fetchFile(options_, say_, node, name, physicalName);
    progress.isLastHere = !place.empty();
    if (place.empty())
        progress.missing += " " + name;
    else if (options_.zipPath && place != options_.zipPath)
        progress.outside += " " + place;
    ++progress.offered;
    if (!aaPayloadNumber(answer, offsetof(SAaTrblFileStoreResp, last)))
        return requestStore(server);
    tellResult(server);
    end(server);
}

void Collection::tellResult(TAaSysComSicad server) const
{
    const Progress& progress = filesOf_.at(server);
    const TAaSysComNid node = aaSysComNid(server);
    if (!progress.missing.empty())
        say_("Not all of node 0x%X was collected, these files stay there:%s", node, progress.missing.c_str());
    else if (progress.offered < progress.frozen)
        say_("Not all of node 0x%X was collected, it could not store %u file(s)", node,
             progress.frozen - progress.offered);
    else if (progress.outside.empty())
        return say_("Successfully collected node 0x%X logs.", node);
    if (!progress.outside.empty())
        say_("Not all of node 0x%X is in the archive, these files lie beside it:%s", node,
             progress.outside.c_str());
}

void Collection::tellArchive() const
{
    const i64 size = AaFileExists(options_.zipPath) ? AaFileGetSizeOf(options_.zipPath) : 0;
    if (size > 0)
        say_("Archive '%s' has %lld bytes", options_.zipPath, static_cast<long long>(size));
    else
        say_("There is no archive '%s'!", options_.zipPath);
}

// Returns a unique name, because several instances of an application offer files of the same name.
std::string Collection::localName(TAaSysComNid node, const std::string& logicalName)
{
    constexpr size_t longest = 60;
    const std::string portable = aaPortableName(logicalName).substr(0, longest);
    std::string name = aaFormat("%X_%s", node, portable.c_str());
    for (u32 number = 2; !names_.insert(name).second; ++number)
        name = aaFormat("%X_%u_%s", node, number, portable.c_str());
    return name;
}

void Collection::requestStore(TAaSysComSicad server)
{
    Progress& progress = filesOf_[server];
    const u32 flags = std::exchange(progress.isLastHere, false) ? 0 : EAaTrblStepFlag_NotFetched;
    send(AATRBL_FILE_STORE_REQ_MSG, SAaTrblStep{progress.offered == 0, flags}, server);
    say_("Request file %d store for node 0x%X", progress.offered, aaSysComNid(server));
}

void Collection::end(TAaSysComSicad server)
{
    const u32 flags = filesOf_[server].isLastHere ? 0 : EAaTrblStepFlag_NotFetched;
    send(AATRBL_TRANSF_STOP_NOTIF_MSG, SAaTrblStep{0, flags}, server);
    filesOf_.erase(server);
}

template <class T>
void Collection::send(TAaSysComMsgId id, const T& payload, TAaSysComSicad server)
{
    if (!own_->send(AaMessage::with(id, payload, server)))
        print.err("%s: AaSysComMsgCreate failed, requestHnd=NULL!", "AaTrblShellCommand");
}

} // namespace aaTrbl
