#include "Words.h"
#include "AaShellLines.h"
#include <cstdlib>

namespace AaConfig::Rad::Shell {
namespace {

bool hasNameLength(const char* kind, const std::string& name)
{
    constexpr u32 shortest = 1, longest = 47;
    if (name.size() >= shortest && name.size() <= longest)
        return true;
    complain(__func__, "Invalid length of %s parameter: %zu. Acceptable length between [%u; %u]", kind,
             name.size(), shortest, longest);
    return false;
}

// Splits "domain/tag". The domain is empty if the pattern has none.
bool split(const std::string& pattern, std::string& domain, std::string& tag)
{
    const size_t slash = pattern.find('/');
    if (slash != pattern.rfind('/')) {
        complain(__func__, "Expected parameter pattern: 'domain/tag' or 'tag'");
        return false;
    }
    tag = pattern;
    if (slash != pattern.npos) {
        domain = pattern.substr(0, slash);
        tag = pattern.substr(slash + 1);
    }
    return (slash == pattern.npos || hasNameLength("domain", domain)) && hasNameLength("tag", tag);
}

} // namespace

std::optional<u32> parseNumber(const char* text, unsigned long most)
{
    char* end = nullptr;
    const unsigned long long number = std::strtoull(text, &end, 0);
    if (!*text)
        aaShellLine("An empty value was detected, when parsing arguments");
    else if (number > most)
        aaShellLine("Given value %s is out of range. This value must be in the range 0 - %lu", text, most);
    else if (*end)
        aaShellLine("Given value %s is not in decimal, hexadecimal and octal format", text);
    else
        return u32(number);
    return std::nullopt;
}

const char* domainName(u32 domain)
{
    return domain < u32(AaConfigRadGetMaxDomainCount()) ? aaConfigRadGetDomainString(radTag(domain, 0))
                                                        : nullptr;
}

std::optional<u32> findDomain(const std::string& name)
{
    for (u32 domain = 0; domain < u32(AaConfigRadGetMaxDomainCount()); ++domain)
        if (const char* known = domainName(domain); known && name == known)
            return domain;
    complain(__func__, "Domain '%s' is not registered", name.c_str());
    return std::nullopt;
}

Params findParams(const Target& target, const std::string& pattern, bool bySubString, bool defaults)
{
    std::string domain, tag;
    Params params;
    if (!split(pattern, domain, tag))
        return {};
    if (!domain.empty()) {
        const auto number = findDomain(domain);
        if (!number || target.read(*number, defaults, params))
            return {};
    } else if (bySubString) {
        for (u32 number = 0; number < u32(AaConfigRadGetMaxDomainCount()); ++number)
            if (domainName(number)) // the others have no names to match
                target.read(number, defaults, params);
    } else {
        aaShellLine("Domain and tag are required");
        return {};
    }
    std::erase_if(params, [&](const SAaConfigRadParams& param) {
        const char* name = aaConfigRadGetTagString(param.tag);
        return !name || (bySubString ? !strcasestr(name, tag.c_str()) : tag != name);
    });
    if (params.empty())
        aaShellLine(bySubString ? "No matching '%s' found" : "No matching %s found", pattern.c_str());
    return params;
}

// clang-format off
void printHelp(const char* command)
{
    aaShellUsage(command, "QOX AaConfig R&D Parameter Command", {
        "    %s [option]...",
        "",
        "    -a    Prints all non zero parameter values.",
        "    -d    Prints currently registered domains.",
        "    -f    Restore factory default values.",
        "    -r    Print parameters.",
        "    -w    Change parameters.",
        "    -p    R&D parameter change is done permanently.",
        "    -o    R&D parameter change is done permanently oneshot only.",
        "    -n    R&D parameter is identified by name.",
        "    -s    R&D parameter is searched by string.",
        "    -c    Print result also in decimal format.",
        "    -b    Print default parameters.",
        "    -m    Address RadMaster instead of RadSlave.",
        "    -x    Address RadSlave on other node (only with '-r', '-w' and '-f').",
        "    -u    Prints all non default R&D parameters.",
        "",
        "Command option without parameters may print more help!",
        ""});
}

void printReadHelp(const char* command)
{
    aaShellPage(command, {
        "",
        "Command: Read R&D parameter values",
        "Usage:   %s -r [domain] [value]",
        "         ;Use value zero (0) to print all non zero values",
        "         ;and non zero to print all specified values.",
        "",
        "         %s -xr [node] [domain] [value]",
        "         ;node may be DSP",
        "",
        "Examples:",
        "         %s -r 0            ;Read domain id 0 all parameters",
        "         %s -r 0 0          ;Read domain id 0 all non zero parameters",
        "         %s -r 1 2          ;Read domain id 1 all parameters which value is 2",
        "         %s -nr QOX         ;Read domain QOX all parameters",
        "         %s -nsr hw         ;Read all domains parameters which name contains 'hw' (case insentive)",
        "         %s -nsr QOX/a      ;Read all QOX domain parameters values which tags name contains 'a' (case insentive)",
        "         %s -br 0           ;Read domain id 0 all default parameters",
        "         %s -mr ...         ;Read parameters from RadMaster instead of RadSlave",
        "         %s -xr 0x1251 ...  ;Read parameters from RadSlave on specified node",
        ""});
}

void printWriteHelp(const char* command)
{
    aaShellPage(command, {
        "",
        "Command: Write R&D parameter values",
        "Usage:   %s -w [parameter] [value]",
        "",
        "         %s -xw [node] [parameter] [value]",
        "         ;node may be DSP",
        "",
        "Examples:",
        "         %s -w 0x112 1          ;Change parameter id 112 (hex) value to 1",
        "         %s -w 112 0x10         ;Change parameter id 112 (dec) value to 16",
        "         %s -ow 112 10          ;Change parameter id 112 value to 10 permanently oneshot only",
        "         %s -pw 112 10          ;Change parameter id 112 value to 10 permanently",
        "         %s -nw QOX/AaSysCom 2  ;Change QOX domain AaSysCom parmeter value to 2",
        "         %s -nsw hw 4           ;Change all domains parameters values which tags name contains 'hw' (case insentive)",
        "         %s -nsw QOX/a 5        ;Change all QOX domain parameters values which tags name contains 'a' (case insentive)",
        "         %s -mw ...             ;Change parameter on RadMaster instead of RadSlave only",
        "         %s -xw 0x1251 ...      ;Change parameter of RadSlave on specified node",
        ""});
}
// clang-format on

} // namespace AaConfig::Rad::Shell
