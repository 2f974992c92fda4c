// The system-wide values of all registered domains. The master's EU alone changes them; the lock is for the
// thread that writes a snapshot's list, and nothing is printed under it.
#pragma once
#include "AaConfigRadProtocol.h"
#include <map>
#include <set>

namespace AaConfig::Rad {

// Where a value came from; the text is for the change log.
struct ValueSource {
    enum class EValueSource { Default, File, Request };
    EValueSource source;
    std::string text;
};
ValueSource FileSource(const std::string& path);
ValueSource SICSource(TAaSysComSicad sender, u32 settingType);
ValueSource ExtSICSource(TAaSysComSicad sender, u32 mask);

namespace Runtime {

struct Parameter {
    SAaConfigRadParamData data;
    ValueSource::EValueSource currentValueSource = ValueSource::EValueSource::Default;
    // When a request last set or restored the current and the persistent value for all nodes. 0: never since
    // the master started.
    u64 changedAt = 0, storedAt = 0;
    std::set<TAaSysComNid> ownNodes; // nodes that got a current value of their own since then

    void setValue(u32 mask, ValueSource::EValueSource source, u32 value);
    void resetValue(u32 mask);
};
using Domain = std::vector<Parameter>; // by index

// A list that is empty or has one index beyond its domain is refused as a whole.
class Storage {
public:
    // The listed parameters begin anew with these defaults. A new domain has as many as are listed.
    bool initDomain(u32 domain, const Params& defaults);
    // Appends parameters, if they go on where the domain ends.
    bool extendDomain(u32 domain, const Params& defaults);
    bool deleteDomain(u32 domain);

    bool setValues(u32 domain, const Params& params, const ValueSource& source, u32 mask);
    bool resetValues(u32 domain, const Params& params, u32 mask);
    bool resetDomainValues(u32 domain, u32 mask);
    void resetAllValues(u32 mask);
    void noteOwnValues(u32 domain, const Params& params, TAaSysComNid node);

    // For the master's EU. A domain that is not there has no parameters.
    const Domain& parameters(u32 domain) const;
    bool hasDomain(u32 domain) const { return domains_.contains(domain); }
    ParamData data(u32 domain) const;

    // For any thread; the tags are whole keys. Nothing when there is no domain at all.
    std::optional<ParamData> allNonDefaultParameters() const;

private:
    mutable std::mutex mutex_;
    std::map<u32, Domain> domains_;
};

} // namespace Runtime
} // namespace AaConfig::Rad
