/*
 * Keeps the values of one file in memory and in step with it. At the start the file fills one of
 * two maps, from which a domain's values are later copied into the runtime store. Changes go to
 * the file first and to the map only after that has worked, so the map of stored values never runs
 * ahead of the file.
 */
#include "FlashStorage.h"
#include "AaConfigRadFileText.h"
#include "Print.h"

namespace AaConfig::Rad::Flash {

// Returns a copy, empty for an unknown domain. Unlike operator[], this adds no entry and so also
// works in const methods.
template <class Domains>
static auto valuesIn(const Domains& domains, u32 domain)
{
    const auto known = domains.find(domain);
    return known == domains.end() ? typename Domains::mapped_type() : known->second;
}

void Storage::loadValuesFromFile()
{
    const bool isPersistent = kind_ == Kind::Persistent;
    const std::string path = isPersistent ? path_ : aaConfigRadOneShotCopy(path_);
    print.dbg("%s: Load storage", "load");
    RadFile file(path_.empty() ? nullptr : path.c_str());
    if (!file.isOpen())
        return print.inf("%s: '%s' does not exist", "load", path.c_str());
    // If an index occurs twice in a domain, the later value wins. Values for one reset go to
    // loaded_, so stored_ starts empty for that kind.
    while (file.next())
        if (file.isParameter())
            (isPersistent ? stored_ : loaded_)[file.domain()][file.index()] = file.value();
    print.inf("%s: '%s' is read", "load", path.c_str());
    startPrint.dbg("%s: %s storage has been initialized properly", __func__,
                   isPersistent ? "Persistent" : "OneReset");
}

void Storage::getAllDomainLoadedValues(u32 domain, Runtime::Storage& store, u32 first) const
{
    const bool isPersistent = kind_ == Kind::Persistent;
    Params params;
    // Indexes below first or beyond the domain's parameters are skipped: with first 10 and 20
    // parameters, 10 to 19 remain.
    for (const auto& [index, value] : valuesIn(isPersistent ? stored_ : loaded_, domain))
        if (index >= first && index < store.parameters(domain).size())
            params.push_back({index, sizeof value, value});
    if (!params.empty())
        store.setValues(domain, params, FileSource(path_),
                        isPersistent ? currentBit | persistentBit : currentBit);
}

bool Storage::setStoredValues(u32 domain, const Params& params)
{
    const AaConfigRadValueList list(domain, params);
    // The file functions return nonzero on failure; stored_ is then still unchanged.
    if (!list || aaConfigRadWriteParamsToFilePath(list.get(), path_.c_str()))
        return false;
    for (const SAaConfigRadParams& param : params)
        stored_[domain][param.tag] = param.value;
    return true;
}

bool Storage::resetStoredValues(u32 domain, const Params& params)
{
    // Only values that the file holds are removed. If 1 and 2 are asked for and only 2 is stored,
    // the file function gets just 2; if neither is stored, the file is not touched.
    const Domain values = valuesIn(stored_, domain);
    Params held = params;
    std::erase_if(held, [&](const SAaConfigRadParams& param) { return !values.contains(param.tag); });
    if (held.empty())
        return true;
    const AaConfigRadValueList keys(domain, held);
    if (!keys || aaConfigRadRemoveParamsFromFilePath(keys.get(), path_.c_str()))
        return false;
    for (const SAaConfigRadParams& param : held)
        stored_[domain].erase(param.tag);
    return true;
}

bool Storage::resetStoredDomainValues(u32 domain)
{
    Params all;
    // Only the index matters for a removal, so the value stays unset.
    for (const auto& entry : valuesIn(stored_, domain))
        all.push_back({entry.first});
    return resetStoredValues(domain, all);
}

bool Storage::resetAllStoredValues()
{
    // Without a path there is no file to remove, only the map to clear.
    if (!path_.empty() && aaConfigRadRemoveFilePath(path_.c_str()))
        return false;
    stored_.clear();
    return true;
}

} // namespace AaConfig::Rad::Flash
