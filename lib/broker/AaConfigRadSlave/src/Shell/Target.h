// The slave or master that the shell command "rad" talks to. Whatever fails is told to the operator here.
#pragma once
#include "Slave.h"

enum EAaConfigRadShellRet : i32 {
    EAaConfigRadShellRet_Ok = 0,
    EAaConfigRadShellRet_Invalid = -1, // the input, or no target
    EAaConfigRadShellRet_NotDone = -2, // no request, or no answer to a change
    EAaConfigRadShellRet_NoList = -3
};

namespace AaConfig::Rad::Shell {

using Result = EAaConfigRadShellRet;

// A line to the shell and, as a warning of the function, to the log.
void complain(const char* function, const char* format, ...) AA_PRINTF(2, 3);
// As this process knows them, else "Unknown".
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

    // Appends the domain's parameters, their tags whole keys.
    Result read(u32 domain, bool defaults, Params& params) const;
    Result change(u32 key, u32 value, u32 settingType) const;
    Result restoreFactoryValues() const;
    Result listDomains(std::vector<DomainSlaves>& domains) const; // of the master

private:
    TAaSysComSicad sicad_ = 0;
};

} // namespace AaConfig::Rad::Shell
