// System-wide values that were stored or restored while this node was off. Its file of them is a copy of the
// master's, and so are the values that came from it.
#include "Slave.h"
#include <map>
#include <numeric>

namespace AaConfig::Rad {

using Request = SAaConfigRadParamsExtGetReq;
using Response = SAaConfigRadParamsExtGetResp;

static void ask(u32 domain, const std::vector<u32>& indices) // none: all
{
    messageWith(AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, Request{EAaConfigRadScope_Global, 0, domain}, indices,
                masterSicad)
        .send(slaveSicad);
}

void askForStoredValues(u32 domain)
{
    if (masterWritesGlobalFiles() || AaSysComSicadGetCpid(masterSicad) != AACONFIG_RAD_MASTER_CPID)
        return;
    const u32 count = u32(AaConfigRadGetTagCount(domain));
    const u32 most = u32((AaSysComMsgGetMaxPayload() - sizeWith<Response>(0)) / sizeof(Response::params));
    std::vector<u32> indices;
    for (u32 first = 0; first < count; first += most) {
        if (count > most) {
            indices.resize(std::min(most, count - first));
            std::iota(indices.begin(), indices.end(), first);
        }
        ask(domain, indices);
    }
}

// What the node's file has of these.
static ParamData readCopy(u32 domain, const ParamData& stored)
{
    ParamData copy;
    for (const SAaConfigRadParamData& record : stored)
        copy.push_back({record.tag});
    aaConfigRadReadConfigurationFileData(EAaConfigRadSettingType_Persistent, EAaConfigRadStorage_Global,
                                         domain, copy.data(), u32(copy.size()));
    return copy;
}

static void correctFile(u32 domain, const ParamData& stored, const ParamData& copy)
{
    Params missed, outdated;
    std::vector<u32> indices, difference;
    for (size_t i = 0; i < stored.size(); ++i) {
        const u32 value = stored[i].persistentValue;
        indices.push_back(stored[i].tag);
        const bool isStored = stored[i].setMask & persistentBit, isInCopy = copy[i].setMask & persistentBit;
        if (isStored && !(isInCopy && copy[i].persistentValue == value))
            missed.push_back({stored[i].tag, sizeof value, value});
        else if (!isStored && isInCopy)
            outdated.push_back({stored[i].tag});
        else
            continue;
        difference.insert(difference.end(),
                          {stored[i].tag, isStored, value, isInCopy, copy[i].persistentValue});
    }
    // Another process may have stored a newer value since the master answered: only what differs twice, from
    // the same copy, is wrong. Answers about other parameters may come in between.
    static auto& asked = *new std::map<std::pair<u32, std::vector<u32>>, std::vector<u32>>;
    const auto before = asked.extract({domain, indices});
    if (!difference.empty() && (!before || before.mapped() != difference)) {
        asked[{domain, indices}] = difference;
        return ask(domain, indices);
    }
    const auto change = [=](auto operation, const Params& params) {
        if (!params.empty() && changeParams(operation, domain, params, EAaConfigRadSettingType_Persistent,
                                            EAaConfigRadStorage_Global))
            print.wrn("%s: %zu stored values of domain %u differ from the master's", "handleStoredValues",
                      params.size(), domain);
    };
    change(aaConfigRadWriteParamsToFile, missed);
    change(aaConfigRadRemoveParamsFromFile, outdated);
}

void handleStoredValues(AaMessage& answer)
{
    const u32 domain = answer.as<Response>().domain;
    const auto stored = recordsOf<Response>(answer);
    if (!stored || stored->empty() || answer.sender() != masterSicad || masterWritesGlobalFiles())
        return;
    std::map<u32, SAaConfigRadParamData> byIndex;
    for (const SAaConfigRadParamData& record : *stored)
        byIndex.emplace(record.tag, record);
    const ParamData copy = readCopy(domain, *stored);
    std::vector<SAaConfigRadChange> masters = aaConfigRadSystemWideFileValues(domain); // as this process began
    for (const SAaConfigRadParamData& record : copy)
        if (record.setMask & persistentBit)
            masters.push_back({radTag(domain, record.tag), record.persistentValue});
    bool isChanged = false;
    for (const auto& [tag, value] : masters) {
        const auto known = byIndex.find(radIndexOf(tag));
        if (known == byIndex.end())
            continue;
        const SAaConfigRadParamData& record = known->second;
        const bool isOutdated = !(record.setMask & persistentBit) || record.persistentValue != value;
        if (isOutdated && record.currentValue != value && AaConfigRadGetValue(tag) == value)
            isChanged |= setValue(domain, {record.tag, sizeof value, record.currentValue});
    }
    if (isChanged)
        AaConfigRadNotifUpdateSubscribers(domain);
    if (isWritable())
        correctFile(domain, *stored, copy);
}

} // namespace AaConfig::Rad
