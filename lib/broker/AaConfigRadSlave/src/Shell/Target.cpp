#include "Target.h"
#include "AaFormat.h"
#include "AaShellLines.h"

namespace AaConfig::Rad::Shell {
namespace {

constexpr u32 listPatienceUs = 1'000'000;
constexpr u32 changePatienceUs = 20'000'000;

// Returns nothing if the command got no address, and an empty message if no answer came.
std::optional<AaMessage> ask(AaMessage request, u32 microseconds, const char* function = __builtin_FUNCTION())
{
    const AaAsker sender;
    if (!sender || !AaSysComGetOwnNid()) {
        complain(function, sender ? "Invalid own node id detected" : "Failed to register CPID");
        return std::nullopt;
    }
    const u16 answerId = request.id() + 1;
    AaMessage answer = exchange(sender, std::move(request), microseconds);
    if (!answer)
        callPrint.wrn("%s: Receiving SysCom message %hu failed", function, answerId);
    return answer;
}

bool parseDomains(const AaMessage& answer, std::vector<DomainSlaves>& domains)
{
    u32 offset = 0;
    const auto has = [&](u32 words) { return aaFits(answer.size(), offset, sizeof(u32), words); };
    const auto next = [&] { return answer.as<u32>(std::exchange(offset, offset + u32(sizeof(u32)))); };
    if (!has(1))
        return false;
    for (u32 left = next(); left; --left) {
        if (!has(2))
            return false;
        domains.push_back({next()});
        const u32 count = next();
        if (!has(count))
            return false;
        std::generate_n(std::back_inserter(domains.back().slaves), count, next);
    }
    return true;
}

} // namespace

void complain(const char* function, const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = aaFormatV(format, arguments);
    va_end(arguments);
    aaShellLine("%s", text.c_str());
    callPrint.wrn("%s: %s", function, text.c_str());
}

const char* tagName(u32 key)
{
    const char* name = aaConfigRadGetTagString(key);
    return name ? name : "Unknown";
}

Target::Target(TAaSysComCpid cpid, TAaSysComNid nid)
{
    if (cpid && nid)
        sicad_ = AaSysComSicadGet(cpid, nid);
    else
        complain(__func__, "Invalid sicad parameters: nid = 0x%04X, cpid = 0x%04X", nid, cpid);
}

Result Target::read(u32 domain, bool defaults, Params& params) const
{
    if (domain >= radMaxDomainSlots) {
        complain(__func__, "Given domain id %u is to large", domain);
        return EAaConfigRadShellRet_Invalid;
    }
    AaMessage request = AaMessage::with(
        defaults ? AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG : AACONFIG_RAD_GET_PARAMS_REQ_MSG, domain, sicad_);
    const bool wasCreated = bool(request);
    const auto answer = ask(std::move(request), listPatienceUs);
    if (!answer)
        return EAaConfigRadShellRet_Invalid;
    const auto records = recordsOf<SAaConfigGetRadParamsResp>(*answer);
    if (!records || answer->as<SAaConfigGetRadParamsResp>().domain != domain) {
        aaShellLine("Getting list of parameters for domain: %hu failed", u16(domain));
        return wasCreated ? EAaConfigRadShellRet_NoList : EAaConfigRadShellRet_NotDone;
    }
    for (const SAaConfigRadParams& record : *records)
        params.push_back({radTag(domain, radIndexOf(record.tag)), record.size, record.value});
    return EAaConfigRadShellRet_Ok;
}

Result Target::change(u32 key, u32 value, u32 settingType) const
{
    const u32 domain = radDomainOf(key);
    if (domain >= radMaxDomainSlots) {
        aaShellLine("Given domain id %u is out of <%u, %u) range", domain, 0, radMaxDomainSlots);
        callPrint.err("%s: Given domain id %u is out of <%u, %u) range", __func__, domain, 0,
                      radMaxDomainSlots);
        return EAaConfigRadShellRet_Invalid;
    }
    const SAaConfigSetRadParamsReq request{domain, settingType, 1, {{radIndexOf(key), sizeof value, value}}};
    const auto answer =
        ask(AaMessage::with(AACONFIG_RAD_SET_PARAMS_REQ_MSG, request, sicad_), changePatienceUs);
    if (!answer)
        return EAaConfigRadShellRet_Invalid;
    if (answer->size() < sizeof(SAaConfigSetRadParamsResp)) {
        aaShellLine("Changing parameter failed");
        return EAaConfigRadShellRet_NotDone;
    }
    if (const u32 status = answer->as<SAaConfigSetRadParamsResp>().status) {
        aaShellLine("Changing parameter failed");
        callPrint.wrn("%s: Parameter write failed. Parameter status of response msg: %u", __func__, status);
        return EAaConfigRadShellRet_Invalid;
    }
    aaShellLine("[0x%X] '%s' = 0x%X (%u) written succesfully for domain %u", key, tagName(key), value, value,
                domain);
    return EAaConfigRadShellRet_Ok;
}

Result Target::restoreFactoryValues() const
{
    constexpr u32 domainOfEveryProcess = 1;
    const SAaConfigSetRadParamsReq request{domainOfEveryProcess, EAaConfigRadSettingType_Factory};
    const auto answer =
        ask(AaMessage::with(AACONFIG_RAD_SET_PARAMS_REQ_MSG, request, sicad_), changePatienceUs);
    if (!answer)
        return EAaConfigRadShellRet_Invalid;
    if (answer->size() < sizeof(SAaConfigSetRadParamsResp)) {
        aaShellLine("Restoring parameter failed");
        return EAaConfigRadShellRet_NotDone;
    }
    if (const u32 status = answer->as<SAaConfigSetRadParamsResp>().status) {
        aaShellLine("Restoring parameters failed");
        callPrint.wrn("%s: Restoring parameters failed. Parameter status of response msg: %u", __func__,
                      status);
        return EAaConfigRadShellRet_NotDone;
    }
    aaShellLine("Restoring parameters done succesfully");
    return EAaConfigRadShellRet_Ok;
}

Result Target::listDomains(std::vector<DomainSlaves>& domains) const
{
    const auto answer =
        ask(AaMessage::create(AACONFIG_RAD_GET_DOMAIN_REGISTERED_REQ_MSG, 0, sicad_), changePatienceUs);
    if (!answer)
        return EAaConfigRadShellRet_Invalid;
    if (parseDomains(*answer, domains))
        return EAaConfigRadShellRet_Ok;
    domains.clear();
    aaShellLine("Getting master's domain list failed");
    return EAaConfigRadShellRet_NotDone;
}

} // namespace AaConfig::Rad::Shell
