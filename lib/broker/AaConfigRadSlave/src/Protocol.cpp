#include "AaForeignWords.h"
#include "Slave.h"

namespace AaConfig::Rad {

// Each payload has a small number that shows the byte order: its first word or, if that is 0, its second one.
// In the first three messages, an address comes before this number.
void toHostOrder(const AaMessage& message)
{
    const u32 first = message.as<u32>(), second = message.as<u32>(sizeof first);
    switch (message.id()) {
    case AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG:
    case AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG:
    case AACONFIG_RAD_SLAVE_RESET_IND_MSG:
        if (aaIsForeignAddress(message, first) || aaIsForeignNumber(message, second))
            aaTurnWords(message);
        break;
    case AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG:
    case AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG:
        // The master passes these on in its own byte order, with the requester as sender. So only the scope
        // shows the order.
        if (const u32 scope = aaSwap(first);
            scope == EAaConfigRadScope_Local || scope == EAaConfigRadScope_Global)
            aaTurnWords(message);
        break;
    default:
        if (aaIsForeignNumber(message, first ? first : second))
            aaTurnWords(message);
    }
}

AaMessage createMessage(TAaSysComMsgId id, u64 size, TAaSysComSicad receiver)
{
    if (size > AaSysComMsgGetMaxPayload()) {
        callPrint.wrn("%s: Requested message 0x%04X of size %zu is too big, receiver 0x%08X, MAX_SIZE %zu",
                      __func__, id, size_t(size), receiver, size_t(AaSysComMsgGetMaxPayload()));
        return {};
    }
    AaMessage message = AaMessage::create(id, u32(size), receiver);
    if (!message)
        callPrint.wrn("%s: Failed to create message 0x%04X, size %zu, receiver 0x%08X", __func__, id,
                      size_t(size), receiver);
    return message;
}

Params valuesOf(const ParamData& records, u32 SAaConfigRadParamData::*value)
{
    Params params;
    params.reserve(records.size());
    for (const SAaConfigRadParamData& record : records)
        params.push_back({record.tag, sizeof(u32), record.*value});
    return params;
}

ParamData selected(const ParamData& all, const std::vector<u32>& indices)
{
    if (indices.empty())
        return all;
    ParamData records;
    for (const u32 index : indices) {
        if (index >= all.size())
            return {};
        records.push_back(all[index]);
    }
    return records;
}

ParamData nonDefault(ParamData all)
{
    std::erase_if(all, [](const SAaConfigRadParamData& p) { return p.currentValue == p.defaultValue; });
    return all;
}

void answerRead(const AaMessage& request, const ParamData& records, TAaSysComSicad sender)
{
    const TAaSysComMsgId id = request.id() + 1;
    const SAaConfigRadParamsExtGetResp head{request.as<SAaConfigRadParamsExtGetReq>().domain};
    if (!messageWith(id, head, records, request.sender()).send(sender))
        messageWith(id, head, {}, request.sender()).send(sender);
}

} // namespace AaConfig::Rad
