#include "Clients.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"

namespace aaTrace {

namespace {
constexpr char step[] = "AaTraceSetFilters";
constexpr u32 onlyRadClient = 2; // a value of "AaTraceSwConfUsed"

// An R&D parameter, or a tag if the parameter has its default value. 0 means the fallback.
struct Setting {
    u32 radKey;
    const char* tag;
    u32 fallback = 0, least = 0, most = UINT32_MAX;

    std::optional<u32> radValue() const
    {
        if (!radKey)
            return {};
        SAaConfigRadParamData record{.tag = u16(radKey)};
        AaConfigRadGetSelectedRadsData(radKey >> 16, &record, 1);
        return record.currentValue != record.defaultValue ? std::optional(record.currentValue) : std::nullopt;
    }
    u32 value() const
    {
        u32 value = 0;
        AaConfigTagGetU32(tag, &value);
        value = radValue().value_or(value);
        return value ? std::clamp(value, least, most) : fallback;
    }
};
constexpr Setting ownDomainOnly{aaRadKey("AaTraceRestrictToOwnDomain"),
                                "qox.service.aatrace.restrict_target_to_own_domain"};
constexpr Setting throttleWindowUs{0, "qox.service.aatrace.timewindowsize"};
constexpr Setting aggBufferSize{aaRadKey("AaTraceAggBufferSize"),
                                "qox.service.aatrace.aggregated.buffer.size", 4000, 512, 64000};
constexpr Setting aggTimeoutMs{aaRadKey("AaTraceAggTimeout"), "qox.service.aatrace.aggregated.timeout", 200,
                               20, 20000};

TAaSysComSicad targetOf(const SAaTraceMonCtrlReq& request)
{
    return aaSysComAddress(request.targetTask, u16(request.targetBoard << 8 | request.targetCpu));
}

void setTarget(SAaTraceMonCtrlReq& request, TAaSysComSicad target)
{
    request.targetBoard = u8(target >> 24);
    request.targetCpu = u8(target >> 16);
    request.targetTask = u16(target);
}

EAaTraceStatus check(const SAaTraceMonCtrlReq& request)
{
    if (request.type == EMonitorType_None) {
        if (request.mode == EAaTraceMode_Off)
            return EAaTraceStatus_Ok;
        print.wrn("%s: Monitor type not set mode=%d", step, request.mode);
        return EAaTraceStatus_TypeNotSet;
    }
    if (request.mode == EAaTraceMode_Off || request.mode > EAaTraceMode_Received) {
        print.wrn("%s: Wrong Monitor mode %d", step, request.mode);
        return EAaTraceStatus_InvalidParameter;
    }
    if (request.format > EAaTraceFormat_Log) {
        print.wrn("%s: Invalid interface format %d", step, request.format);
        return EAaTraceStatus_InvalidParameter;
    }
    if (request.format == EAaTraceFormat_Log)
        return EAaTraceStatus_Ok;
    const TAaSysComSicad target = targetOf(request);
    if (!request.targetBoard || !request.targetCpu || !request.targetTask)
        print.wrn("%s: Invalid routing target (0x%x)", step, target);
    else if (ownDomainOnly.value() && domainOf(aaSysComNid(target)) != domainOf(AaSysComGetOwnNid()))
        print.wrn("%s: Target is in different domain (0x%x)", step, target);
    else
        return EAaTraceStatus_Ok;
    return EAaTraceStatus_InvalidTarget;
}
} // namespace

void propagateDomainRestriction()
{
    if (u32 value; AaSysComGetIsMasterNode() && !ownDomainOnly.radValue() &&
                   AaConfigTagGetU32(ownDomainOnly.tag, &value) == EAaConfigRet_Ok)
        AaConfigRadSetMasterValue(ownDomainOnly.radKey, value);
}

EAaTraceStatus Clients::configure(const SAaTraceMonCtrlReq& request, TAaSysComSicad sender)
{
    static constexpr char handler[] = "AaTraceMonCtrlMsgHandler";
    if (shared_.swConfUsed == onlyRadClient) {
        print.wrn("%s: AATRACE_MON_CTRL_REQ_MSG message received when ERadQox_AaTraceSwConfUsed R&D tag set "
                  "to 2. Ignore message!",
                  handler);
        return EAaTraceStatus_NotSupported;
    }
    print.inf("%s: Configuring message trace (request sender: 0x%x):", handler, sender);
    for (const bool isPlaceNeeded : {false, true}) {
        switchOffGone(isPlaceNeeded);
        for (const TAaSysComSicad owner : {sender, AASYSCOM_ADDRESS_INVALID})
            for (u32 number = 0; number < remoteClients; ++number)
                if (clients_[number].address == owner) {
                    print.inf("%s: Sender 0x%x use clientId %u", handler, sender, number);
                    return setFilters(request, number, sender);
                }
    }
    print.wrn("%s: No free configuration slot for sender 0x%x!", handler, sender);
    printConfiguration();
    return EAaTraceStatus_NoFreeClient;
}

void Clients::configureFromRad()
{
    SAaTraceMonCtrlReq request{};
    shared_.swConfUsed = AaConfigRadGetValue(aaRadKey("AaTraceSwConfUsed"));
    if (shared_.swConfUsed) {
        request = {.mode = EAaTraceMode_Both,
                   .type = EMonitorType_Raw,
                   .ids = {AaConfigRadGetValue(aaRadKey("AaTraceSwConfId1")),
                           AaConfigRadGetValue(aaRadKey("AaTraceSwConfId2")),
                           AaConfigRadGetValue(aaRadKey("AaTraceSwConfId3")),
                           AaConfigRadGetValue(aaRadKey("AaTraceSwConfId4"))},
                   .isRange = {AaConfigRadGetValue(aaRadKey("AaTraceSwConfRange1")) != 0,
                               AaConfigRadGetValue(aaRadKey("AaTraceSwConfRange2")) != 0},
                   .format = EAaTraceFormat_Log};
        setTarget(request, AASYSCOM_ADDRESS_NONE);
    }
    print.inf("%s: Configuring message trace from RAD", "AaTraceConfigureFromRadTags");
    setFilters(request, radClient, AASYSCOM_ADDRESS_NONE);
}

EAaTraceStatus Clients::setFilters(const SAaTraceMonCtrlReq& request, u32 number, TAaSysComSicad sender)
{
    if (request.type > EMonitorType_Raw) {
        print.wrn("%s: Invalid monitor type (%d)", step, request.type);
        return EAaTraceStatus_NotSupported;
    }
    EAaTraceStatus status = check(request);
    std::optional<Filter> filter;
    if (status == EAaTraceStatus_Ok && request.type == EMonitorType_Raw && !(filter = Filter::from(request)))
        status = EAaTraceStatus_InvalidParameter;
    refreshParameters();
    if (filter)
        publish(number, {{request.mode, request.format, targetOf(request)}, *filter, 0, sender});
    else
        switchOff(number);
    printConfiguration();
    return status;
}

void Clients::refreshParameters()
{
    const u32 windowUs = throttleWindowUs.value();
    print.dbg("%s: AaTrace timewindow = %d us", step, windowUs);
    const u64 window = u64(windowUs) * AaTickResolutionGet() / 1'000'000;
    const u32 maxPacketDumpSize = AaConfigRadGetValue(aaRadKey("AaTraceMaxPacketDumpSize"));
    shared_.tracingMode = AaConfigRadGetValue(aaRadKey("AaTraceTracingMode"));
    aggregator_.setLimits(aggBufferSize.value(), aggTimeoutMs.value());
    const AaSharedLock lock(&shared_.monParamsLock);
    shared_.throttle.window = window;
    shared_.maxPacketDumpSize = maxPacketDumpSize;
}

void Clients::switchOff(u32 number)
{
    publish(number, {});
    print.inf("%s: Message trace stopped, client=%u", __func__, number);
    if (!activeCount())
        print.inf("%s: No active clients. Turn off SysCom CallBack", __func__);
}

void Clients::watch(u32 number)
{
    for (AaSysComClient* client : {&requesters_[number], &targets_[number]})
        if (client->address())
            client->watch(ownNodeAddress(AATRACE_CONTROLLER_CPID));
}

void Clients::watch()
{
    for (u32 number = 0; number < remoteClients; ++number)
        watch(number);
    switchOffGone(false);
}

void Clients::hear(const AaMessage& users)
{
    for (auto* clients : {&requesters_, &targets_})
        for (AaSysComClient& client : *clients)
            client.hear(users);
}

// Ends the traces whose target is gone, because the next owner of the address would get them. Without a
// requester, or if a node is silent, a trace ends only if a place is needed, one at a time.
void Clients::switchOffGone(bool isPlaceNeeded)
{
    for (u32 number = 0; number < remoteClients; ++number) {
        const AaSysComClient &requester = requesters_[number], &target = targets_[number];
        if (target.isGone() ||
            (isPlaceNeeded && (target.isNodeSilent() || requester.isNodeSilent() || requester.isGone()))) {
            print.wrn("%s: Client 0x%x is gone", __func__, clients_[number].address);
            switchOff(number);
            if (isPlaceNeeded)
                return;
        }
    }
}

bool Clients::areThereRemote() const
{
    return std::ranges::any_of(std::span(clients_).first(remoteClients),
                               [](const Client& c) { return c.settings.mode != EAaTraceMode_Off; });
}

void Clients::publish(u32 number, const Client& client)
{
    clients_[number] = client;
    if (number < remoteClients) {
        if (!targets_[number].isGone()) // otherwise, the next owner of its address would get the indications
            aggregator_.flush(number);
        aggregator_.update(number, client.settings);
        requesters_[number] = AaSysComClient(client.address);
        targets_[number] = {};
        if (client.settings.mode != EAaTraceMode_Off && client.settings.format != EAaTraceFormat_Log)
            targets_[number] = AaSysComClient(client.settings.target);
        watch(number);
    }
    const AaSharedLock lock(&shared_.monParamsLock);
    Client& shared = shared_.clients[number];
    shared.settings = client.settings;
    shared.filter.replaceBy(client.filter);
    shared.sequence = 0;
    shared.address = client.address;
    shared_.traceActive = activeCount() != 0;
}

u32 Clients::activeCount() const
{
    return u32(
        std::ranges::count_if(clients_, [](const Client& c) { return c.settings.mode != EAaTraceMode_Off; }));
}

std::vector<SAaTraceStatusRecord> Clients::status() const
{
    constexpr u32 tracedTwice = 2;
    std::vector<SAaTraceStatusRecord> records;
    for (const Client& client : clients_)
        if (client.settings.mode != EAaTraceMode_Off) {
            SAaTraceMonCtrlReq request{
                .mode = client.settings.mode, .type = EMonitorType_Raw, .format = client.settings.format};
            setTarget(request, client.settings.target);
            client.filter.describe(request);
            records.push_back({request, client.address, shared_.tracingMode ? tracedTwice : 0});
        }
    return records;
}

void Clients::printConfiguration() const
{
    for (int number = 0; const Client& client : clients_) {
        print.inf("AaTrace client %d configuration:", number++);
        if (client.settings.mode == EAaTraceMode_Off) {
            print.inf("  Empty configuration");
            continue;
        }
        print.inf("  Client sicad: 0x%x", client.address);
        client.filter.printEntries();
        print.inf("  Monitor message target sicad: 0x%x", client.settings.target);
        print.inf("  Monitor mode: %i", client.settings.mode);
        print.inf("  Monitor interface format: %i", client.settings.format);
    }
    print.inf("Total AaTrace active clients number: %d", activeCount());
    if (const unsigned long long window = shared_.throttle.window) {
        print.dbg("CPU has %u ticks per second", AaTickResolutionGet());
        print.inf("AaTrace throttle timewindow: %llu ticks (max %llu message(s) per second)", window,
                  AaTickResolutionGet() * u64(shared_.throttle.passed.size()) / window);
    } else {
        print.inf("AaTrace throttle timewindow not set");
    }
    print.inf("AaTrace dump in SysLog limited to %u bytes per message", shared_.maxPacketDumpSize);
}

} // namespace aaTrace
