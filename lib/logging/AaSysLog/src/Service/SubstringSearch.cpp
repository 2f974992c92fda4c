// Searches for texts in the prints of the whole system. The master node has one device for each search. While
// there is any, an R&D parameter makes all other nodes send their prints to the master.
#include "AaClock.h"
#include "AaConfigRad.h"
#include "AaSysComClient.h"
#include "AaTagValues.h"
#include "Devices/StringSearch.h"
#include "Handlers.h"
#include "Output/ActiveDevices.h"
#include "SelfPrint.h"
#include <map>

using namespace aaSysLog::devices;

namespace {

enum EAaSysLogSubstringSearchStatus : u32 {
    searchDone = 0,
    searchInvalid = 1,
    searchDuplicate = 2,
    searchUnknownId = 3,
    searchDisabled = 4,
    searchTooMany = 5,
    searchDeviceFailed = 6
};
using Status = EAaSysLogSubstringSearchStatus;

constexpr size_t shortestSubstring = 10, longestSubstring = 79;

struct SSysLogSubstringSearchData {
    AaSysComClient client;
    u32 deviceId;
    std::string substring;
};

std::map<u32, SSysLogSubstringSearchData>& searches() // by request id
{
    static auto& all = *new std::map<u32, SSysLogSubstringSearchData>;
    return all;
}

u32 ownAddress()
{
    return AaSysComSicadGet(AASYSLOG_CPID, AaSysComGetOwnNid());
}

void endSearch(u32 id)
{
    Manager::remove(searches().at(id).deviceId); // such a device never fails, so it still exists
    searches().erase(id);
    if (searches().empty())
        AaConfigRadSetMasterValue(radSubstringSearchActive, 0);
}

// A client whose node is silent may only be cut off. So its search ends only if a new one needs its place.
void endSearchesOfGoneClients(size_t places = SIZE_MAX)
{
    for (auto next = searches().begin(); next != searches().end();) {
        const auto& [id, search] = *next++;
        if (search.client.isGone() || (searches().size() >= places && search.client.isNodeSilent()))
            endSearch(id);
    }
}

// Returns a word of the request in host order.
u32 inOrderOf(const AaMessage& request, u32 word)
{
    constexpr u32 bigEndianBytes = 2;
    return AaSysComMsgGetApf(request.get()) == bigEndianBytes ? aaBig(word) : word;
}

void sendResponse(const AaMessage& request, u32 id, Status status)
{
    request.replyWith(AASYSLOG_SUBSTRING_SEARCH_RESP_MSG, std::array<u32, 2>{status, id}).send(ownAddress());
    selfPrint(Inf, "%s Send AASYSLOG_SUBSTRING_SEARCH_RESP_MSG id=%u status=%u to=0x%X", __func__, id, status,
              request.sender());
}

bool checkIfSubstringSearchIsEnabled()
{
    constexpr u32 unset = 0xFFFFFFFF;
    u32 enabled = AaConfigRadGetValue(radSubstringSearchEnabled);
    if (enabled == unset &&
        (enabled = aaTagU32(SYSLOG_TAG("substring.search.enabled")).value_or(unset)) != unset)
        AaConfigRadSetValue(radSubstringSearchEnabled, enabled);
    if (enabled == unset)
        selfPrint(Err,
                  "%s AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG FAILED, substringSearchEnabled rad/tag "
                  "values are invalid",
                  __func__);
    else if (enabled == 0)
        selfPrint(Inf, "%s AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG FAILED, substring search disabled",
                  __func__);
    return enabled != unset && enabled != 0;
}

Status checkRequestValidity(u32 client, const std::string& substring)
{
    const std::string printable = convertStringToNotFindableForm(substring);
    if (!checkIfSubstringSearchIsEnabled())
        return searchDisabled;
    const size_t places = AaConfigRadGetValue(radSubstringSearchMaximum);
    endSearchesOfGoneClients(places);
    if (searches().size() >= places) {
        selfPrint(Wrn, "%s Cannot register substring search, too many registered substring searches",
                  __func__);
        return searchTooMany;
    }
    if (substring.size() < shortestSubstring || substring.size() > longestSubstring) {
        selfPrint(Err, "%s invalid substring for substring search (substring=%s)", __func__,
                  printable.c_str());
        return searchInvalid;
    }
    for (auto& [id, search] : searches())
        if (search.client.address() == client && search.substring == substring) {
            selfPrint(Err, "%s Cannot register substring search, already registered (%s)", __func__,
                      printable.c_str());
            return searchDuplicate;
        }
    return searchDone;
}

u32 addNewRequest(u32 client, const std::string& substring) // returns its id, 0 on failure
{
    u32 id = 1;
    while (searches().contains(id))
        ++id;
    const u32 deviceId = Manager::add(std::make_unique<StringSearch>(
        substring, AaConfigRadGetValue(radSubstringSearchDelay), ownAddress(), client, id));
    if (deviceId == 0) {
        selfPrint(Err, "%s Cannot add substring search device", "addNewDevice");
        return 0;
    }
    if (searches().empty())
        AaConfigRadSetMasterValue(radSubstringSearchActive, 1);
    auto& search = searches()[id] = {AaSysComClient(client), deviceId, substring};
    search.client.watch(ownAddress());
    return id;
}

Status stringUnregister(u32 client, u32 id)
{
    const auto search = searches().find(id);
    if (search == searches().end()) {
        selfPrint(Err,
                  "%s Received AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG from 0x%X with invalid id=%u",
                  __func__, client, id);
        return searchUnknownId;
    }
    if (search->second.client.address() != client) {
        selfPrint(
            Err,
            "%s Received AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG from 0x%X with invalid client 0x%X",
            __func__, client, search->second.client.address());
        return searchInvalid;
    }
    endSearch(id);
    return searchDone;
}

// A node's output settings from before a search replaced them. Settings that came in a message are not in the
// R&D parameters.
struct OutputBackup {
    u32 outputMode, sicAddressLocal;
    SAaSysLogCtrlParams settings;
};
std::optional<OutputBackup> backup;

void handleSubstringSearchRadEnabled(CSyslogService& service)
{
    SAaSysLogCtrlParams settings = service.wantedSettings.value_or(aaSyslogSettings(service));
    constexpr char step[] = "handling ERadQox_AaSysLogSubstringSearchActive enable";
    if (backup) {
        selfPrint(Wrn, "%s %s: Rads backup already exists", __func__, step);
    } else {
        backup = {AaConfigRadGetValue(radOutputMode), AaConfigRadGetValue(radSicAddressLocal), settings};
        selfPrint(Inf, "%s %s: made backup of Rads (outputMode = %d, addrLocal = 0x%X)", __func__, step,
                  backup->outputMode, backup->sicAddressLocal);
    }
    const u16 master = aaTagU16(aaTagMasterNid).value_or(0);
    if (master == 0)
        return selfPrint(Err, "%s %s: no masternid set", __func__, step);
    const u32 address = AaSysComSicadGet(AASYSLOG_CPID, master);
    AaConfigRadSetValue(radOutputMode, outputLocal);
    AaConfigRadSetValue(radSicAddressLocal, address);
    settings.outputMode = outputLocal;
    aaSyslogApplySoon(service, settings);
    selfPrint(Inf, "%s %s: reconfigured SysLog (outputMode = 5, addrLocal = 0x%X)", __func__, step, address);
}

void handleSubstringSearchRadDisabled(CSyslogService& service)
{
    constexpr char step[] = "handling ERadQox_AaSysLogSubstringSearchActive disable";
    if (!backup)
        return selfPrint(Err, "%s %s: Rads backup doesnt exists", __func__, step);
    AaConfigRadSetValue(radOutputMode, backup->outputMode);
    AaConfigRadSetValue(radSicAddressLocal, backup->sicAddressLocal);
    SAaSysLogCtrlParams settings = backup->settings;
    const SAaSysLogCtrlParams now = aaSyslogSettings(service);
    settings.inputLevel = now.inputLevel;
    settings.outputLevel = now.outputLevel;
    aaSyslogApplySoon(service, settings);
    selfPrint(Inf, "%s %s: restored SysLog configuration (outputMode = %d, addrLocal = 0x%X)", __func__, step,
              backup->outputMode, backup->sicAddressLocal);
    backup.reset();
}

} // namespace

void stringRegisterReq(CSyslogService&, AaMessage& request)
{
    const u32 client = request.sender();
    if (request.size() == 0)
        return selfPrint(Err,
                         "%s Received corrupted (NULL) AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG from 0x%X",
                         __func__, client);
    const char* text = reinterpret_cast<const char*>(request.payload());
    const std::string substring(text, strnlen(text, std::min<size_t>(request.size(), longestSubstring + 1)));
    selfPrint(Inf, "%s Received AASYSLOG_SUBSTRING_SEARCH_REGISTER_REQ_MSG from 0x%X substring=%s", __func__,
              client, convertStringToNotFindableForm(substring).c_str());
    if (const Status status = checkRequestValidity(client, substring))
        return sendResponse(request, 0, status);
    const u32 id = addNewRequest(client, substring);
    sendResponse(request, id, id ? searchDone : searchDeviceFailed);
}

void stringUnregisterReq(CSyslogService&, AaMessage& request)
{
    const u32 id = inOrderOf(request, request.as<u32>());
    selfPrint(Inf, "%s Received AASYSLOG_SUBSTRING_SEARCH_UNREGISTER_REQ_MSG from 0x%X id=%u", __func__,
              request.sender(), id);
    sendResponse(request, id, stringUnregister(request.sender(), id));
}

void handleUserList(CSyslogService&, AaMessage& users)
{
    for (auto& [id, search] : searches())
        search.client.hear(users);
}

void handleSubstringSearchRad(CSyslogService& service, u32 key, u32 value)
{
    if (key == radSubstringSearchEnabled)
        return selfPrint(Dbg, "%s received ERadQox_AaSysLogSubstringSearchEnabled change ind, val = %d",
                         __func__, value);
    selfPrint(Inf, "%s received ERadQox_AaSysLogSubstringSearchActive change ind, val = %d", __func__, value);
    if (IsMasterNode())
        return;
    if (value == 1)
        handleSubstringSearchRadEnabled(service);
    else if (value == 0)
        handleSubstringSearchRadDisabled(service);
    else
        selfPrint(Err, "%s handling ERadQox_AaSysLogSubstringSearchActive: invalid value (%d)", __func__,
                  value);
}

u32 aaSyslogWatchSearches()
{
    constexpr u64 interval = aaSecond;
    static u64 next = 0;
    if (searches().empty())
        return AASYSCOM_WAIT_FOREVER;
    if (aaNow() >= next) {
        const AaCancelGuard cancel;
        const ServiceLock lock;
        for (auto& [id, search] : searches())
            search.client.watch(ownAddress());
        endSearchesOfGoneClients();
        next = aaNow() + interval;
    }
    return interval / 1000;
}

void aaSyslogEndSearchesAndStreamsOfLastRun()
{
    for (const u32 key : {radSubstringSearchActive, radRemoteServerMode})
        if (AaConfigRadGetValue(key) == 0)
            AaConfigRadSetMasterValue(key, 0);
}
