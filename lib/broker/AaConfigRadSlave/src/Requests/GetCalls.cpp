// Client functions that read whole records, from the master, another node or this process.
#include "AaConfigRadFiles.h"
#include "AaMem.h"
#include "MasterCall.h"

EAaConfigRet (*aaConfigRadGetGlobalNonDefaults)(u32, u32*,
                                                SAaConfigRadParamData**) = AaConfigRadGetGlobalNonDefaults;
EAaConfigRet (*aaConfigRadGetLocalNonDefaults)(u32, u32, u32*,
                                               SAaConfigRadParamData**) = AaConfigRadGetLocalNonDefaults;

using namespace AaConfig::Rad;

namespace {

using Request = SAaConfigRadParamsExtGetReq;
using Response = SAaConfigRadParamsExtGetResp;

bool isValid(const Request& request)
{
    return request.domain < u32(AaConfigRadGetMaxDomainCount()) &&
           (request.scope == EAaConfigRadScope_Global || request.node != 0);
}

std::optional<ParamData> askMaster(const char* function, TAaSysComMsgId id, const Request& request,
                                   const std::vector<u32>& indices = {})
{
    const MasterCall call(function);
    if (!call)
        return std::nullopt;
    const AaMessage answer = call.ask(messageWith(id, request, indices, call.master()));
    auto records = recordsOf<Response>(answer);
    if (!records)
        callPrint.err("%s: Payload is GLO_NULL", function);
    return answer.as<Response>().domain == request.domain ? records : std::nullopt;
}

// Copies the records into the caller's array, or into a new one if *params is NULL.
EAaConfigRet handOver(const char* function, const ParamData& records, u32* count,
                      SAaConfigRadParamData** params)
{
    if (!*params && !records.empty()) {
        *params = static_cast<SAaConfigRadParamData*>(AaMemAlloc(0, u32(records.size() * sizeof **params)));
        if (!*params) {
            callPrint.err("%s: No memory for params array allocation", function);
            return EAaConfigRet_NoMemory;
        }
    }
    std::ranges::copy(records, *params);
    *count = u32(records.size());
    return EAaConfigRet_Ok;
}

EAaConfigRet readOwn(const char* function, u32 domain, const std::vector<u32>& indices, ParamData& records)
{
    const ParamData all = aaConfigRadSnapshot(domain);
    if (all.empty() && !indices.empty()) {
        callPrint.err("%s: Domain %u not registered", function, domain);
        return EAaConfigRet_NotRegistered;
    }
    for (const u32 index : indices)
        if (index >= all.size()) {
            callPrint.err("%s: Invalid parameter index, domain: %u, index: %u, count: %u", function, domain,
                          index, u32(all.size()));
            return EAaConfigRet_Failure;
        }
    records = selected(all, indices);
    addStoredValues(EAaConfigRadStorage_Local, domain, records);
    return EAaConfigRet_Ok;
}

EAaConfigRet getValues(const char* function, const Request& request, u32* count,
                       SAaConfigRadParamData** params)
try {
    if (!count || !params || (*count == 0) != (*params == nullptr) || !isValid(request)) {
        callPrint.err("%s: Invalid parameter passed, params:%p node:%u", function, static_cast<void*>(params),
                      request.node);
        return EAaConfigRet_InvalidParameter;
    }
    std::vector<u32> indices;
    for (const SAaConfigRadParamData& wanted : std::span(*params, *count))
        indices.push_back(wanted.tag);

    ParamData records;
    if (request.scope == EAaConfigRadScope_Local && aaSysComIsOwnNode(request.node)) {
        if (const EAaConfigRet result = readOwn(function, request.domain, indices, records))
            return result;
    } else if (auto answered = askMaster(function, AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, request, indices)) {
        records = std::move(*answered);
    } else {
        return EAaConfigRet_Failure;
    }
    if (*count && records.size() != *count) {
        callPrint.err("%s: Expected number of parameters does not equal to received (exp: %u, recv: %u)",
                      function, *count, u32(records.size()));
        return EAaConfigRet_Failure;
    }
    return records.empty() ? EAaConfigRet_Failure : handOver(function, records, count, params);
} catch (const std::bad_alloc&) {
    callPrint.err("%s: Not enough memory for allocation of params struct", function);
    return EAaConfigRet_NoMemory;
}

EAaConfigRet getNonDefaults(const char* function, const Request& request, u32* count,
                            SAaConfigRadParamData** params)
try {
    if (!count || !params || *params || !isValid(request))
        return EAaConfigRet_InvalidParameter;
    *count = 0;
    const auto records = askMaster(function, AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG, request);
    return records ? handOver(function, *records, count, params) : EAaConfigRet_Failure;
} catch (const std::bad_alloc&) {
    callPrint.err("%s: No memory for params array allocation", function);
    return EAaConfigRet_NoMemory;
}

} // namespace

EAaConfigRet AaConfigRadGetGlobalValues(u32 domain, u32* count, SAaConfigRadParamData** params)
{
    return getValues(__func__, {EAaConfigRadScope_Global, 0, domain}, count, params);
}

EAaConfigRet AaConfigRadGetLocalValues(u32 domain, u32 node, u32* count, SAaConfigRadParamData** params)
{
    return getValues(__func__, {EAaConfigRadScope_Local, node, domain}, count, params);
}

EAaConfigRet AaConfigRadGetGlobalNonDefaults(u32 domain, u32* count, SAaConfigRadParamData** params)
{
    return getNonDefaults(__func__, {EAaConfigRadScope_Global, 0, domain}, count, params);
}

EAaConfigRet AaConfigRadGetLocalNonDefaults(u32 domain, u32 node, u32* count, SAaConfigRadParamData** params)
{
    return getNonDefaults(__func__, {EAaConfigRadScope_Local, node, domain}, count, params);
}
