#include "Storage.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "Logs.h"

namespace AaConfig::Rad {

using enum ValueSource::EValueSource;

static const char* getSettingType(u32 settingType)
{
    constexpr const char* names[] = {"factory", "dynamic", "persistent", "factory all domains",
                                     "persistent over one reset"};
    return settingType < std::size(names) ? names[settingType] : "invalid";
}

ValueSource FileSource(const std::string& path)
{
    return {File, "FILE " + path};
}

ValueSource SICSource(TAaSysComSicad sender, u32 settingType)
{
    return {Request, aaFormat("SIC 0x%X, setting type: %s", sender, getSettingType(settingType))};
}

ValueSource ExtSICSource(TAaSysComSicad sender, u32 mask)
{
    return {Request, aaFormat("SIC 0x%X, set mask: 0x%X", sender, mask)};
}

namespace Runtime {

static bool liesWithin(const Params& params, size_t count)
{
    return !params.empty() &&
           std::ranges::all_of(params, [=](const SAaConfigRadParams& p) { return p.tag < count; });
}

void Parameter::setValue(u32 mask, ValueSource::EValueSource source, u32 value)
{
    const bool isRequested = source != File;
    if (mask & currentBit) {
        data.currentValue = value;
        currentValueSource = source;
        if (isRequested) {
            changedAt = aaNow();
            ownNodes.clear();
        }
    }
    if (mask & oneResetBit)
        data.oneResetValue = value;
    if (mask & persistentBit) {
        data.persistentValue = value;
        storedAt = isRequested ? aaNow() : storedAt;
    }
    data.setMask |= mask;
}

void Parameter::resetValue(u32 mask)
{
    setValue(mask & currentBit, Default, data.defaultValue);
    setValue(mask & storedBits, Default, 0);
    data.setMask &= ~mask;
}

const Domain& Storage::parameters(u32 domain) const
{
    static const Domain& none = *new Domain;
    const auto known = domains_.find(domain);
    return known == domains_.end() ? none : known->second;
}

ParamData Storage::getDomainAllParametersData(u32 domain) const
{
    ParamData records;
    records.reserve(parameters(domain).size());
    for (const Parameter& parameter : parameters(domain))
        records.push_back(parameter.data);
    return records;
}

Parameter Storage::initial(u32 domain, const SAaConfigRadParams& param)
{
    Parameter parameter{{param.tag, param.value, param.value}};
    if (const Domain& former = deleted_[domain]; param.tag < former.size()) {
        parameter.changedAt = parameter.storedAt = former[param.tag].storedAt; // it is current again
        parameter.ownNodes = former[param.tag].ownNodes;
    }
    return parameter;
}

bool Storage::initDomain(u32 domain, const Params& defaults)
{
    if (!liesWithin(defaults, hasDomain(domain) ? parameters(domain).size() : defaults.size()))
        return false;
    const AaMutexLock lock(mutex_);
    Domain& all = domains_[domain];
    if (all.empty())
        for (u32 index = 0; index < defaults.size(); ++index)
            all.push_back({{index}});
    for (const SAaConfigRadParams& param : defaults)
        all[param.tag] = initial(domain, param);
    return true;
}

bool Storage::extendDomain(u32 domain, Params defaults)
{
    size_t next = parameters(domain).size();
    std::erase_if(defaults, [=](const SAaConfigRadParams& param) { return param.tag < next; });
    if (!next || !liesWithin(defaults, radKeyLimit))
        return false;
    for (const SAaConfigRadParams& param : defaults)
        if (param.tag != next++)
            return false;
    const AaMutexLock lock(mutex_);
    for (const SAaConfigRadParams& param : defaults)
        domains_[domain].push_back(initial(domain, param));
    return true;
}

bool Storage::deleteDomain(u32 domain)
{
    if (!hasDomain(domain))
        return false;
    const AaMutexLock lock(mutex_);
    deleted_[domain] = std::move(domains_.extract(domain).mapped());
    return true;
}

bool Storage::setValues(u32 domain, const Params& params, const ValueSource& source, u32 mask)
{
    const Domain& before = parameters(domain);
    const bool isValid = liesWithin(params, before.size());
    if (mask & currentBit) {
        Logging::RadChangeLogger log(domain, source);
        for (const SAaConfigRadParams& param : params)
            log.logRadChangeWithBuffering(radTag(domain, param.tag),
                                          param.tag < before.size() ? before[param.tag].data.currentValue : 0,
                                          param.value);
        log.logStatus(isValid);
    }
    if (!isValid)
        return false;
    const AaMutexLock lock(mutex_);
    Domain& all = domains_[domain];
    for (const SAaConfigRadParams& param : params)
        all[param.tag].setValue(mask, source.source, param.value);
    return true;
}

bool Storage::resetValues(u32 domain, const Params& params, u32 mask)
{
    if (!liesWithin(params, parameters(domain).size()))
        return false;
    const AaMutexLock lock(mutex_);
    Domain& all = domains_[domain];
    for (const SAaConfigRadParams& param : params)
        all[param.tag].resetValue(mask);
    return true;
}

bool Storage::resetDomainValues(u32 domain, u32 mask)
{
    if (!hasDomain(domain))
        return false;
    const AaMutexLock lock(mutex_);
    for (Parameter& parameter : domains_[domain])
        parameter.resetValue(mask);
    return true;
}

void Storage::resetAllValues(u32 mask)
{
    for (const auto& entry : domains_)
        resetDomainValues(entry.first, mask);
}

void Storage::noteOwnValues(u32 domain, const Params& params, TAaSysComNid node)
{
    if (const auto known = domains_.find(domain); known != domains_.end())
        for (const SAaConfigRadParams& param : params)
            if (param.tag < known->second.size())
                known->second[param.tag].ownNodes.insert(node);
}

std::optional<ParamData> Storage::getAllNonDefaultParametersData() const
{
    const AaMutexLock lock(mutex_);
    if (domains_.empty())
        return std::nullopt;
    ParamData records;
    for (const auto& entry : domains_)
        for (SAaConfigRadParamData record : nonDefault(getDomainAllParametersData(entry.first))) {
            record.tag = radTag(entry.first, record.tag);
            records.push_back(record);
        }
    return records;
}

} // namespace Runtime
} // namespace AaConfig::Rad
