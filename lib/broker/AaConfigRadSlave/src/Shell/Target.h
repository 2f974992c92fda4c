// The slave or master that the shell command "rad" sends its requests to. All failures are printed here.
#pragma once
#include "Slave.h"

enum EAaConfigRadShellRet : i32 {
    EAaConfigRadShellRet_Ok = 0,
    EAaConfigRadShellRet_Invalid = -1, // wrong input, or no target
    EAaConfigRadShellRet_NotDone = -2, // request not sent, or a change not answered
    EAaConfigRadShellRet_NoList = -3
};

namespace AaConfig::Rad::Shell {

using Result = EAaConfigRadShellRet;

// Prints a line to the shell and, as a warning of this function, to the log.
void complain(const char* function, const char* format, ...) AA_PRINTF(2, 3);
// Returns the tag's name in this process, or "Unknown".
const char* tagName(u32 key);

struct DomainSlaves {
    u32 domain;
    std::vector<TAaSysComSicad> slaves;
};

class Target {
public:
    Target() = default;
    Target(TAaSysComCpid cpid, TAaSysComNid nid);
    explicit operator bool() const { return sicad_ != 0; }

    // Appends the domain's parameters. Their tags are whole keys.
    Result read(u32 domain, bool defaults, Params& params) const;
    Result change(u32 key, u32 value, u32 settingType) const;
    Result restoreFactoryValues() const;
    Result listDomains(std::vector<DomainSlaves>& domains) const; // of the master

private:
    TAaSysComSicad sicad_ = 0;
};

} // namespace AaConfig::Rad::Shell
