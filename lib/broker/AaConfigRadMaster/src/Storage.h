// The system-wide values of all registered domains. Only the master's EU changes them. It takes the lock for
// that, because another thread reads them for a snapshot's list. Don't print while holding the lock.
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
    std::set<TAaSysComNid> ownNodes; // nodes that set or restored their own current value since then

    void setValue(u32 mask, ValueSource::EValueSource source, u32 value);
    void resetValue(u32 mask);
};
using Domain = std::vector<Parameter>; // by index

// A list of parameters is refused as a whole if it is empty or has an index beyond its domain.
class Storage {
public:
    // Sets the listed parameters to these defaults. A new domain gets as many parameters as the list has.
    bool initDomain(u32 domain, const Params& defaults);
    // Appends the parameters that the domain lacks, if their indices continue those of the domain.
    bool extendDomain(u32 domain, Params defaults);
    bool deleteDomain(u32 domain);

    bool setValues(u32 domain, const Params& params, const ValueSource& source, u32 mask);
    bool resetValues(u32 domain, const Params& params, u32 mask);
    bool resetDomainValues(u32 domain, u32 mask);
    void resetAllValues(u32 mask);
    void noteOwnValues(u32 domain, const Params& params, TAaSysComNid node);

    // Only for the master's EU. An unknown domain has no parameters.
    const Domain& parameters(u32 domain) const;
    bool hasDomain(u32 domain) const { return domains_.contains(domain); }
    ParamData getDomainAllParametersData(u32 domain) const;

    // For any thread. The tags are whole keys. Returns nothing if there is no domain at all.
    std::optional<ParamData> getAllNonDefaultParametersData() const;

private:
    Parameter initial(u32 domain, const SAaConfigRadParams& param);

    mutable std::mutex mutex_;
    std::map<u32, Domain> domains_;
    std::map<u32, Domain> deleted_; // a node that was off may have missed their stored values
};

} // namespace Runtime
} // namespace AaConfig::Rad
