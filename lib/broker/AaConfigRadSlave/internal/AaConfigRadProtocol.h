// Reads and creates the R&D messages that end with records. Use only these functions to access records.
#pragma once
#include "AaConfigRadInternal.h"
#include "AaConfigRadMessages.h"
#include "AaMessage.h"
#include "AaSysComOwnNode.h"
#include <optional>
#include <vector>

static_assert(sizeof(SAaConfigRadParams) == 12 && sizeof(SAaConfigRadParamData) == 24 &&
                  sizeof(SAaConfigRadSyncParams) == 24 && sizeof(AaConfig_RadDomainRegistrationReq) == 40 &&
                  sizeof(SAaConfigRadDomainRegistrationRsp) == 28 &&
                  sizeof(SAaConfigGetRadParamsResp) == 20 && sizeof(SAaConfigSetRadParamsReq) == 24 &&
                  sizeof(SAaConfigRadParamsExtGetReq) == 20 && sizeof(SAaConfigRadParamsExtGetResp) == 32 &&
                  sizeof(SAaConfigRadParamsExtSetReq) == 36,
              "other nodes send and read these");

namespace AaConfig::Rad {

constexpr u32 currentBit = EAaConfigRadParamSetMask_Current;
constexpr u32 oneResetBit = EAaConfigRadParamSetMask_OneReset;
constexpr u32 persistentBit = EAaConfigRadParamSetMask_Persistent;
constexpr u32 storedBits = oneResetBit | persistentBit;
constexpr u32 allBits = currentBit | storedBits;

using Params = std::vector<SAaConfigRadParams>;
using ParamData = std::vector<SAaConfigRadParamData>;

template <class Payload>
using Records = std::vector<std::remove_extent_t<decltype(Payload::params)>>;

// Returns the message's records, or nothing if the payload is too short for all of them.
template <class Payload>
std::optional<Records<Payload>> recordsOf(const AaMessage& message)
{
    constexpr size_t head = offsetof(Payload, params), each = sizeof(Payload::params);
    const u32 count = message.as<Payload>().noOfParams;
    if (!aaFits(message.size(), head, each, count))
        return std::nullopt;
    Records<Payload> records(count);
    if (count)
        std::memcpy(records.data(), message.payload() + head, count * each);
    return records;
}

template <class Payload>
constexpr u64 sizeWith(u64 count)
{
    return offsetof(Payload, params) + count * sizeof(Payload::params);
}

// Call this for every received message before you read its payload.
void toHostOrder(const AaMessage& message);

// Creates a message with a payload of zeros. Returns an empty one, after a print, on failure.
AaMessage createMessage(TAaSysComMsgId id, u64 size, TAaSysComSicad receiver);

// Creates a message with this head and these records, and fills in their number.
template <class Payload>
AaMessage messageWith(TAaSysComMsgId id, Payload head, const Records<Payload>& records,
                      TAaSysComSicad receiver, u64 leastSize = sizeof(Payload))
{
    AaMessage message = createMessage(id, std::max(leastSize, sizeWith<Payload>(records.size())), receiver);
    if (!message)
        return message;
    head.noOfParams = u32(records.size());
    u8* const payload = message.payload();
    std::memcpy(payload, &head, offsetof(Payload, params));
    if (!records.empty())
        std::memcpy(payload + offsetof(Payload, params), records.data(), records.size() * sizeof head.params);
    return message;
}

// Returns one of the values of each record, in the form that sets and answers use.
Params valuesOf(const ParamData& records, u32 SAaConfigRadParamData::*value);
// Returns the records with these indices, or all if there are no indices. An unknown index returns none.
ParamData selected(const ParamData& all, const std::vector<u32>& indices);
ParamData nonDefault(ParamData all);

// Answers an extended or a non-default read. If the records don't fit into one message, the answer has none.
void answerRead(const AaMessage& request, const ParamData& records, TAaSysComSicad sender);

constexpr bool isFactory(u32 settingType)
{
    return settingType == EAaConfigRadSettingType_Factory ||
           settingType == EAaConfigRadSettingType_FactoryAllDomains;
}
constexpr bool isStored(u32 settingType)
{
    return settingType == EAaConfigRadSettingType_Persistent ||
           settingType == EAaConfigRadSettingType_PersistentOneReset;
}
constexpr bool listsParams(u32 variant)
{
    return variant == EAaConfigRadVariant_Set || variant == EAaConfigRadVariant_ResetParams;
}
constexpr EAaConfigRadParamStatus statusOf(bool done)
{
    return done ? EAaConfigRadParamStatus_Success : EAaConfigRadParamStatus_Failed;
}

} // namespace AaConfig::Rad
