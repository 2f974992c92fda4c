// The shell command "rad". Flags apply to the options after them; all other options are executed at once.
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaSysTime.h"
#include "Words.h"

void (*aaConfigRadShellCeStartup)(void) = AaConfigRadShellCeStartup;

namespace AaConfig::Rad::Shell {
namespace {

constexpr char logSizeTag[] = "qox.service.aaconfig.rad.shell.change.log.size";
u32 radShellLogSize = 0; // 0: the command is not logged

enum class EAaConfigRadShellNodeTarget { Master, OtherNode, OwnSlave };
using enum EAaConfigRadShellNodeTarget;

// Waits for the master's address, which the node learns after its shell opens. Returns 0 if none comes.
TAaSysComSicad awaitMaster()
{
    constexpr u32 periodMs = 50, patienceMs = 5000;
    TAaSysComSicad master;
    for (u32 waitedMs = 0; !(master = AaConfigRadSlaveGetMasterSicad()) && waitedMs < patienceMs;
         waitedMs += periodMs)
        AaSysTimeSleep(periodMs, EAaSysTimeScale_Milliseconds);
    return master;
}

class Command {
public:
    Command(i32 argc, char** argv) : argc_(argc), argv_(argv), options_(argc, argv, "xbmnscpfoau::d::r:w::")
    {
    }
    Result run();

private:
    bool takeFlag(int option);
    Result act(int option, Result before);
    Result read();
    Result write();
    Result restore();
    Result printDomains();
    Result printNonZero();
    void printNonDefaults();
    bool printNonDefaults(u32 domain);
    void printParam(const SAaConfigRadParams& param) const;

    Target target(const char* node = nullptr) const;
    Result domainsOfTarget(const Target& target, std::vector<DomainSlaves>& domains) const;
    bool refusesNode() const;
    const char* operand(i32 number) const;

    const i32 argc_;
    char** const argv_;
    AaOptions options_;
    EAaConfigRadShellNodeTarget nodeTarget_ = OwnSlave;
    bool byName_ = false, bySubString_ = false, decimal_ = false, defaults_ = false;
    u32 settingType_ = EAaConfigRadSettingType_Dynamic;
};

Result Command::run()
{
    Result result = EAaConfigRadShellRet_Ok;
    for (int option; (option = options_.next()) != -1;) {
        callPrint.dbg("%s: rad -%c", "AaConfigRadShellCommand", option);
        if (option == 'x' || option == 'm') {
            const auto wanted = option == 'x' ? OtherNode : Master;
            if (nodeTarget_ != OwnSlave && nodeTarget_ != wanted) {
                aaShellLine("Use either 'node' or 'master' option");
                return EAaConfigRadShellRet_Invalid;
            }
            nodeTarget_ = wanted;
        } else if (!takeFlag(option)) {
            result = act(option, result);
        }
    }
    return result;
}

bool Command::takeFlag(int option)
{
    defaults_ |= option == 'b';
    byName_ |= option == 'n';
    bySubString_ |= option == 's';
    decimal_ |= option == 'c';
    if (option == 'p')
        settingType_ = EAaConfigRadSettingType_Persistent;
    if (option == 'o')
        settingType_ = EAaConfigRadSettingType_PersistentOneReset;
    return std::strchr("bnscpo", option);
}

Result Command::act(int option, Result before)
{
    switch (option) {
    case 'a':
        return refusesNode() ? EAaConfigRadShellRet_Invalid : printNonZero();
    case 'd':
        return refusesNode() ? EAaConfigRadShellRet_Invalid : printDomains();
    case 'u':
        if (!refusesNode())
            printNonDefaults();
        return before;
    case 'f':
        return restore();
    case 'r':
        return bySubString_ && refusesNode() ? EAaConfigRadShellRet_Invalid : read();
    case 'w':
        return write();
    case '?':
        if (options_.option == 'r') { // -r without a domain
            printReadHelp(argv_[0]);
            return before;
        }
        aaShellLine("Unknown option -%c", options_.option);
        [[fallthrough]];
    default:
        printHelp(argv_[0]);
        return before;
    }
}

Target Command::target(const char* node) const
{
    if (nodeTarget_ == OwnSlave)
        return {AaConfigRadSlaveGetCpid(), AASYSCOM_NODE_LOCAL};
    if (nodeTarget_ == Master) {
        const TAaSysComSicad master = awaitMaster();
        return {AaSysComSicadGetCpid(master), AaSysComSicadGetNid(master)};
    }
    const auto nid = parseNumber(node, 0xFFFF);
    return nid ? Target(AaConfigRadSlaveGetCpid(), TAaSysComNid(*nid)) : Target();
}

bool Command::refusesNode() const
{
    if (nodeTarget_ == OtherNode)
        aaShellLine("'node' option not allowed in this context");
    return nodeTarget_ == OtherNode;
}

// Returns a word after the option's argument, or NULL if there are too few. The first one has number 0.
const char* Command::operand(i32 number) const
{
    const i32 place = options_.index + number;
    return place < argc_ && argv_[place][0] != '-' ? argv_[place] : nullptr;
}

void Command::printParam(const SAaConfigRadParams& param) const
{
    if (decimal_)
        aaShellLine("[0x%X] (%u) '%s' = 0x%X (%u)", param.tag, param.tag, tagName(param.tag), param.value,
                    param.value);
    else
        aaShellLine("[0x%X] '%s' = 0x%X", param.tag, tagName(param.tag), param.value);
}

Result Command::read()
{
    const bool hasNode = nodeTarget_ == OtherNode;
    const char* domainWord = hasNode ? operand(0) : options_.argument;
    const char* valueWord = operand(hasNode ? 1 : 0);
    if (!domainWord) {
        printReadHelp(argv_[0]);
        return EAaConfigRadShellRet_Invalid;
    }
    const Target from = target(options_.argument);
    if (!from)
        return EAaConfigRadShellRet_Invalid;
    if (byName_ && bySubString_) {
        for (const SAaConfigRadParams& param : findParams(from, domainWord, true, defaults_))
            printParam(param);
        return EAaConfigRadShellRet_Ok;
    }
    const auto domain = byName_ ? findDomain(domainWord) : parseNumber(domainWord);
    if (!domain)
        return EAaConfigRadShellRet_Invalid;
    Params params;
    if (const Result result = from.read(*domain, defaults_, params)) {
        complain("AaConfigRadShellHandlePrintParamValues",
                 "Failed to read domain '%u' parameters. Error code: %u", *domain, result);
        return result;
    }
    if (params.empty()) {
        aaShellLine("No parameter found for domain %u", *domain);
        return EAaConfigRadShellRet_Ok;
    }
    const auto wanted = valueWord ? parseNumber(valueWord) : 0;
    if (!wanted)
        return EAaConfigRadShellRet_Invalid;
    for (const SAaConfigRadParams& param : params)
        if (!valueWord || (*wanted ? param.value == *wanted : param.value != 0))
            printParam(param);
    return EAaConfigRadShellRet_Ok;
}

// Executes -w. Its words are the last ones of the line: [node] parameter value.
Result Command::write()
{
    const bool hasFlagsBehind = options_.argument; // as in "-wp": the p would be lost
    if (argc_ < (nodeTarget_ == OtherNode ? 5 : 4) || hasFlagsBehind) {
        printWriteHelp(argv_[0]);
        return EAaConfigRadShellRet_Invalid;
    }
    if (bySubString_ && refusesNode())
        return EAaConfigRadShellRet_Invalid;
    const Target to = target(argv_[argc_ - 3]);
    if (!to)
        return EAaConfigRadShellRet_Invalid;
    if (defaults_)
        return to.restoreFactoryValues();
    const char* parameter = argv_[argc_ - 2];
    const auto value = parseNumber(argv_[argc_ - 1]);
    if (!value)
        return EAaConfigRadShellRet_Invalid;
    if (!byName_) {
        const auto key = parseNumber(parameter);
        return key ? to.change(*key, *value, settingType_) : EAaConfigRadShellRet_Invalid;
    }
    const Params matches = findParams(to, parameter, bySubString_, false);
    for (const SAaConfigRadParams& param : matches)
        if (const Result result = to.change(param.tag, *value, settingType_))
            return result;
    return matches.empty() ? EAaConfigRadShellRet_Invalid : EAaConfigRadShellRet_Ok;
}

Result Command::restore()
{
    if (nodeTarget_ == OtherNode && argc_ < 3) {
        aaShellLine("'node' missing");
        return EAaConfigRadShellRet_Invalid;
    }
    const Target to = target(argv_[argc_ - 1]);
    return to ? to.restoreFactoryValues() : EAaConfigRadShellRet_Invalid;
}

Result Command::domainsOfTarget(const Target& target, std::vector<DomainSlaves>& domains) const
{
    if (nodeTarget_ == Master)
        return target ? target.listDomains(domains) : EAaConfigRadShellRet_Invalid;
    for (u32 domain = 0; domain < radMaxDomainSlots; ++domain)
        if (domainName(domain))
            domains.push_back({domain});
    return EAaConfigRadShellRet_Ok;
}

Result Command::printDomains()
{
    std::vector<DomainSlaves> domains;
    if (const Result result = domainsOfTarget(nodeTarget_ == Master ? target() : Target(), domains))
        return result;
    if (nodeTarget_ == OwnSlave) {
        aaShellLine("Currently registered domains:");
        for (const DomainSlaves& entry : domains)
            if (const char* name = domainName(entry.domain))
                aaShellLine("[%u] '%s'", entry.domain, name);
        return EAaConfigRadShellRet_Ok;
    }
    aaShellLine("Currently registered domains on RadMaster:");
    callPrint.inf("%s: Currently registered domains on RadMaster:", __func__);
    callPrint.inf("%s: Number of Domains: %u", __func__, u32(domains.size()));
    for (const auto& [domain, slaves] : domains) {
        aaShellLine("  Domain %u", domain);
        callPrint.inf("%s:   Domain %u", __func__, domain);
        for (const TAaSysComSicad slave : slaves) {
            aaShellLine("    registered by RadSlave 0x%08x", slave);
            callPrint.inf("%s:     registered by RadSlave 0x%08x", __func__, slave);
        }
    }
    return EAaConfigRadShellRet_Ok;
}

Result Command::printNonZero()
{
    const Target from = target();
    std::vector<DomainSlaves> domains;
    if (const Result result = from ? domainsOfTarget(from, domains) : EAaConfigRadShellRet_Invalid)
        return result;
    for (const DomainSlaves& entry : domains) {
        Params params;
        if (from.read(entry.domain, defaults_, params) || params.empty())
            continue;
        const char* name = domainName(entry.domain);
        aaShellLine("Domain '%s' (id=%u) Parameters:", name ? name : "Unknown", entry.domain);
        for (const SAaConfigRadParams& param : params)
            if (param.value)
                printParam(param);
    }
    return EAaConfigRadShellRet_Ok;
}

bool Command::printNonDefaults(u32 domain)
{
    u32 count = 0;
    SAaConfigRadParamData* params = nullptr;
    if (nodeTarget_ == Master ? aaConfigRadGetGlobalNonDefaults(domain, &count, &params)
                              : aaConfigRadGetLocalNonDefaults(domain, AaSysComGetOwnNid(), &count, &params))
        return false;
    const ParamData records(params, params + count);
    AaMemUnRef(&params);
    for (const SAaConfigRadParamData& p : records) {
        const u32 key = radTag(domain, p.tag);
        if (decimal_)
            aaShellLine("[0x%X] (%u) Default val = 0x%X (%u); Current val = 0x%X (%u)", key, key,
                        p.defaultValue, p.defaultValue, p.currentValue, p.currentValue);
        else
            aaShellLine("[0x%X] Default val = 0x%X; Current val = 0x%X", key, p.defaultValue, p.currentValue);
    }
    return true;
}

void Command::printNonDefaults()
{
    if (nodeTarget_ == OwnSlave && !AaSysComGetOwnNid()) {
        aaShellLine("Internel error detected");
        return callPrint.wrn("%s: Invalid parameter detected: local nid = %u", __func__, 0);
    }
    std::vector<DomainSlaves> domains;
    domainsOfTarget(nodeTarget_ == Master ? target() : Target(), domains);
    for (const DomainSlaves& entry : domains)
        if (!printNonDefaults(entry.domain))
            return complain(__func__,
                            "Couldn't get %s non-default parameters for domain %d. Getting non-default "
                            "parameters for other domains aborted",
                            nodeTarget_ == Master ? "master" : "local", entry.domain);
}

} // namespace
} // namespace AaConfig::Rad::Shell

using namespace AaConfig::Rad;

i32 AaConfigRadShellCommand(i32 argc, char** argv)
{
    if (argc > 1)
        return Shell::Command(argc, argv).run();
    Shell::printHelp(argv[0]);
    return EAaConfigRadShellRet_Invalid;
}

void AaConfigRadShellCeStartup(void)
{
    if (AaConfigTagIsSet(Shell::logSizeTag))
        if (const EAaConfigRet status = AaConfigTagGetU32(Shell::logSizeTag, &Shell::radShellLogSize))
            callPrint.wrn("%s: Getting of %s failed with status %u", __func__, Shell::logSizeTag, status);
}

void AaConfigRadAddShellCommands(void)
{
    if (const i32 result =
            AaShellAddCommand("rad", "QOX R&D parameter configuration", AaConfigRadShellCommand))
        return callPrint.wrn("%s: rad shell command adding failed, result = %d", __func__, result);
    if (!Shell::radShellLogSize)
        return;
    if (const i32 result =
            AaShellEnableCommandLogging("rad", aaRadKey("AaConfigRadShellChange"), Shell::radShellLogSize))
        callPrint.wrn("%s: rad shell command logging enabling failed, result = %u", __func__, result);
    else
        callPrint.inf("%s: rad shell command logging enabled, log size = %u bytes", __func__,
                      Shell::radShellLogSize);
}
