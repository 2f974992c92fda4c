// Answers requests that read this process's parameters. Each answer uses one snapshot of the domain, so its
// size and its records agree even while other threads change values.
#include "Slave.h"

namespace AaConfig::Rad {

void addStoredValues(u32 storage, u32 domain, ParamData& records)
{
    for (const u32 settingType :
         {EAaConfigRadSettingType_Persistent, EAaConfigRadSettingType_PersistentOneReset})
        aaConfigRadReadConfigurationFileData(settingType, storage, domain, records.data(),
                                             u32(records.size()));
}

void handleGetRDParamsReq(AaMessage& request)
{
    using Response = SAaConfigGetRadParamsResp;
    if (request.size() < sizeof(SAaConfigGetRadParamsReq))
        return print.err("%s: payLoad error in request message", __func__);
    const bool wantsDefaults = request.id() == AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG;
    const u32 domain = request.as<SAaConfigGetRadParamsReq>().domain;
    const Params params =
        valuesOf(aaConfigRadSnapshot(domain),
                 wantsDefaults ? &SAaConfigRadParamData::defaultValue : &SAaConfigRadParamData::currentValue);
    print.dbg("%s: domain = %u, no of parameters = %u", __func__, domain, u32(params.size()));
    if (!messageWith(request.id() + 1, Response{domain}, params, request.sender(), sizeWith<Response>(0))
             .send(slaveSicad))
        print.err(wantsDefaults ? "%s: Could not create AACONFIG_RAD_GET_DEFAULT_PARAMS_RESP_MSG"
                                : "%s: Could not create AACONFIG_RAD_GET_PARAMS_RESP_MSG",
                  __func__);
}

static bool validateExtGetReq(const SAaConfigRadParamsExtGetReq& request, u32 size)
{
    const u64 expected = sizeWith<SAaConfigRadParamsExtGetReq>(std::max(1u, request.noOfParams));
    if (request.scope != EAaConfigRadScope_Local)
        print.wrn("%s: Invalid scope 0x%X in EXT_GET_REQ_MSG", __func__, request.scope);
    else if (!aaSysComIsOwnNode(request.node))
        print.wrn("%s: Invalid node 0x%X in EXT_GET_REQ_MSG", __func__, request.node);
    else if (size != expected)
        print.err("%s: Invalid EXT_GET_REQ_MSG message size, expected: %zu, actual: %u", __func__,
                  size_t(expected), size);
    else
        return true;
    return false;
}

void handleExtGetRDParamsReq(AaMessage& message)
{
    if (!message.size())
        return print.wrn("%s: payload error in request message", __func__);
    const auto request = message.as<SAaConfigRadParamsExtGetReq>();
    ParamData records;
    if (validateExtGetReq(request, message.size()))
        records =
            selected(aaConfigRadSnapshot(request.domain), *recordsOf<SAaConfigRadParamsExtGetReq>(message));
    addStoredValues(EAaConfigRadStorage_Local, request.domain, records);
    answerRead(message, records, slaveSicad);
}

void handleNonDefGetRDParamsReq(AaMessage& message)
{
    if (!message.size())
        return print.wrn("%s: payload error in request message", __func__);
    const auto request = message.as<SAaConfigRadParamsExtGetReq>();
    const bool isLocal = request.scope == EAaConfigRadScope_Local;
    ParamData records;
    if (message.size() >= offsetof(SAaConfigRadParamsExtGetReq, noOfParams) &&
        aaSysComIsOwnNode(request.node) && (isLocal || request.scope == EAaConfigRadScope_Global))
        records = nonDefault(aaConfigRadSnapshot(request.domain));
    addStoredValues(isLocal ? EAaConfigRadStorage_Local : EAaConfigRadStorage_Global, request.domain,
                    records);
    print.dbg("%s: domain = %u, no of parameters = %u", __func__, request.domain, u32(records.size()));
    answerRead(message, records, slaveSicad);
}

} // namespace AaConfig::Rad
