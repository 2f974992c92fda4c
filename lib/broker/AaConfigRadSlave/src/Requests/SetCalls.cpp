// Client functions that change values through the master. The value in this process changes when the master
// informs this process's slave.
#include "MasterCall.h"

using namespace AaConfig::Rad;

namespace {

constexpr AaFeaturePrint changeLog{aaRadKey("AaConfigRadMasterChange")};

// Asks for one record only, because a whole domain may not fit into a message.
EAaConfigRet AaConfigRadGetMasterCurrentTagValue(const MasterCall& call, u32 tag, u32& value)
{
    const u32 domain = radDomainOf(tag), index = radIndexOf(tag);
    AaMessage request =
        messageWith(AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG,
                    SAaConfigRadParamsExtGetReq{EAaConfigRadScope_Global, 0, domain}, {index}, call.master());
    if (!request) {
        callPrint.err("%s: Could not create AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG", __func__);
        return EAaConfigRet_NoMemory;
    }
    const AaMessage answer = call.ask(std::move(request));
    const auto head = answer.as<SAaConfigRadParamsExtGetResp>();
    const auto params = recordsOf<SAaConfigRadParamsExtGetResp>(answer);
    if (!answer) {
        callPrint.err("%s: AACONFIG_RAD_PARAMS_EXT_GET_RESP_MSG 0x%04X receive timeout %u ms expired, no "
                      "response from Rad Master",
                      __func__, AACONFIG_RAD_PARAMS_EXT_GET_RESP_MSG, MasterCall::patienceMs);
    } else if (!params) {
        callPrint.err("%s: Unable to get payload from received AACONFIG_RAD_PARAMS_EXT_GET_RESP_MSG 0x%04X",
                      __func__, answer.id());
    } else if (head.domain != domain) {
        callPrint.err("%s: Expected domain=0x%X mismatch from RadMaster, received=0x%X noOfParams=%u "
                      "msgId=0x%04X sender=0x%08X receiver=0x%08X",
                      __func__, domain, head.domain, head.noOfParams, answer.id(), answer.sender(),
                      answer.receiver());
    } else if (params->empty()) {
        callPrint.err("%s: Rad param index=0x%X is too high, domain=0x%X msgId=0x%04X sender=0x%08X "
                      "receiver=0x%08X",
                      __func__, index, domain, answer.id(), answer.sender(), answer.receiver());
        constexpr EAaConfigRet indexBeyondDomain = 5;
        return indexBeyondDomain;
    } else {
        value = params->front().currentValue;
        return EAaConfigRet_Ok;
    }
    return EAaConfigRet_Failure;
}

EAaConfigRet AaConfigRadSendMsgToSetMasterTagValue(const MasterCall& call, u32 tag, u32 value)
{
    const SAaConfigSetRadParamsReq set{
        radDomainOf(tag), EAaConfigRadSettingType_Dynamic, 1, {{radIndexOf(tag), sizeof value, value}}};
    AaMessage request = AaMessage::with(AACONFIG_RAD_SET_PARAMS_REQ_MSG, set, call.master());
    if (!request) {
        callPrint.err("%s: tag = 0x%08x, value = 0x%08x: could not create AACONFIG_RAD_SET_PARAMS_REQ_MSG",
                      __func__, tag, value);
        return EAaConfigRet_NoMemory;
    }
    const AaMessage answer = call.ask(std::move(request));
    if (!answer)
        callPrint.err("%s: tag = 0x%08x, value = 0x%08x timeout from RadMaster", __func__, tag, value);
    else if (answer.size() < sizeof(SAaConfigSetRadParamsResp) ||
             answer.as<SAaConfigSetRadParamsResp>().status)
        callPrint.err("%s: tag = 0x%08x, value = 0x%08x could not be written to RadMaster", __func__, tag,
                      value);
    else
        return EAaConfigRet_Ok;
    return EAaConfigRet_Failure;
}

// An extended set. Each function checks its arguments; only the first wrong one is printed.
class Change {
public:
    Change(const char* function, u32 variant, u32 mask, u32 domain = 0)
        : function_(function), request_{variant, mask, EAaConfigRadScope_Global, 0, domain}
    {
        const u32 domains = u32(AaConfigRadGetMaxDomainCount());
        require(mask != 0 && mask <= allBits, "%s: Incorrect persistence parameter, val = %u", mask);
        require(variant == EAaConfigRadVariant_ResetAllDomains || domain < domains,
                "%s: Incorrect domain parameter, val = %u, maximum = %u", domain, domains);
    }

    Change& of(u32 count, const SAaConfigRadParams* params)
    {
        if (require(count, "%s: Incorrect numberOfParams parameter value = 0") &&
            require(params, "%s: params is NULL"))
            values_ = {params, count};
        return *this;
    }
    Change& of(u32 count, const SAaConfigRadParams* params, u32 nodeCount, const u16* nodes)
    {
        require(nodeCount && count, "%s: Incorrect numberOfNodes or numberOfParams parameter value");
        require(nodes && params, "%s: NULL parameter passed, nodes:%p params:%p", nodes, params);
        return of(count, params);
    }
    Change& of(u32 count, const u32* indices)
    {
        if (require(count && indices, "%s: NULL parameter or invalid numberOfParams = %u", count))
            indices_ = {indices, count};
        return *this;
    }

    EAaConfigRet everywhere()
    {
        const u16 noNode = 0;
        return sendTo({&noNode, 1});
    }
    EAaConfigRet on(u32 count, const u16* nodes)
    {
        if (!require(count, "%s: Incorrect numberOfNodes parameter value = 0") ||
            !require(nodes, "%s: nodes is NULL"))
            return EAaConfigRet_InvalidParameter;
        for (u32 i = 0; i < count; ++i)
            require(nodes[i], "%s: Invalid node at index = %u", i);
        request_.scope = EAaConfigRadScope_Local;
        return sendTo({nodes, count});
    }

private:
    template <class... Arguments>
    bool require(bool holds, const char* complaint, Arguments... arguments)
    {
        if (isValid_ && !holds)
            callPrint.err(complaint, function_, arguments...);
        return isValid_ &= holds;
    }

    EAaConfigRet sendTo(std::span<const u16> nodes)
    try {
        if (!isValid_)
            return EAaConfigRet_InvalidParameter;
        params_.assign(values_.begin(), values_.end());
        for (const u32 index : indices_)
            params_.push_back({index, 0, 0});
        const MasterCall call(function_);
        if (!call)
            return EAaConfigRet_Failure;
        for (const u16 node : nodes) {
            request_.node = node;
            printChange(node);
            if (!send(call)) {
                printFailure(node);
                return EAaConfigRet_Failure;
            }
        }
        return EAaConfigRet_Ok;
    } catch (const std::bad_alloc&) {
        callPrint.err("%s: Failed to allocate memory for request", function_);
        return EAaConfigRet_NoMemory;
    }

    bool send(const MasterCall& call) const
    {
        AaMessage request =
            messageWith(AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG, request_, params_, call.master());
        callPrint.dbg("%s: domain = %u, node = 0x%x, scope = %u, setMask = 0x%x, variant = %u, "
                      "sizeOfCreatedMessage = %u",
                      function_, request_.domain, request_.node, request_.scope, request_.mask,
                      request_.variant, request.size());
        for (const SAaConfigRadParams& param : params_)
            callPrint.dbg("%s: index = %u, size = %u, value = %u", function_, param.tag, param.size,
                          param.value);
        const AaMessage answer = call.ask(std::move(request));
        const auto [domain, status] = answer.as<SAaConfigSetRadParamsResp>();
        if (answer.size() < sizeof(SAaConfigSetRadParamsResp)) {
            callPrint.err("%s: Failed, NULL response message received", function_);
            return false;
        }
        if (status || domain != request_.domain) {
            callPrint.err("%s: Failed, status = %u, requested domain = %u, received domain = %u", function_,
                          status, request_.domain, domain);
            return false;
        }
        callPrint.dbg("%s: Params successfully set", function_);
        return true;
    }

    void printChange(u16 node) const
    {
        if (!node)
            return;
        if (listsParams(request_.variant))
            callPrint.dbg("%s: Extended set for node = 0x%x", function_, node);
        else if (request_.variant == EAaConfigRadVariant_ResetDomain)
            callPrint.dbg("%s: Restore defaults for domain = %d on node = 0x%x", function_, request_.domain,
                          node);
        else
            callPrint.dbg("%s: Restore defaults for all domains on node = 0x%x", function_, node);
    }

    void printFailure(u16 node) const
    {
        if (!node)
            return;
        if (listsParams(request_.variant))
            callPrint.err("%s: Failed to set parameters for node = 0x%x", function_, node);
        else if (request_.variant == EAaConfigRadVariant_ResetDomain)
            callPrint.err("%s: Failed to restore defaults for domain %d on node = 0x%x", function_,
                          request_.domain, node);
        else
            callPrint.err("%s: Failed to restore defaults for all domains on node 0x%x", function_, node);
    }

    const char* function_;
    SAaConfigRadParamsExtSetReq request_;
    std::span<const SAaConfigRadParams> values_; // from the caller: either the values or the indices
    std::span<const u32> indices_;
    Params params_;
    bool isValid_ = true;
};

} // namespace

EAaConfigRet AaConfigRadSetMasterValue(u32 tag, u32 value)
{
    const MasterCall call(__func__);
    if (!call) {
        callPrint.err("%s: AaConfigRadCheckPreconditionsAndInitSysCom failed", __func__);
        return EAaConfigRet_Failure;
    }
    char euBuffer[AAPRO_EU_NAME_LENGTH], eeBuffer[AAPRO_EE_NAME_LENGTH];
    const char* euName = AaProEuGetNameCurrent(euBuffer, sizeof euBuffer) ? euBuffer : "unknown";
    const char* eeName = AaProEeGetNameCurrent(eeBuffer, sizeof eeBuffer) ? eeBuffer : "unknown";
    callPrint.inf("%s: tag = 0x%08x, value = 0x%08x, euName = %s", __func__, tag, value, euName);

    u32 previous = 0;
    EAaConfigRet result = AaConfigRadGetMasterCurrentTagValue(call, tag, previous);
    if (result == EAaConfigRet_Ok)
        result = AaConfigRadSendMsgToSetMasterTagValue(call, tag, value);
    changeLog.dbg("Changes for domain 0x%X, from API, eeName %s, euName %s , setting type: %s",
                  radDomainOf(tag), eeName, euName, "dynamic");
    changeLog.dbg("[0x%X] (0x%X) -> (0x%X)", tag, previous, value);
    changeLog.dbg("Status: %s", result == EAaConfigRet_Ok ? "SUCCESS" : "FAILED");
    return result;
}

EAaConfigRet AaConfigRadSetGlobalValues(u32 setMask, u32 domain, u32 count, SAaConfigRadParams* params)
{
    return Change(__func__, EAaConfigRadVariant_Set, setMask, domain).of(count, params).everywhere();
}

EAaConfigRet AaConfigRadSetLocalValues(u32 setMask, u32 nodeCount, u16* nodes, u32 domain, u32 count,
                                       SAaConfigRadParams* params)
{
    return Change(__func__, EAaConfigRadVariant_Set, setMask, domain)
        .of(count, params, nodeCount, nodes)
        .on(nodeCount, nodes);
}

EAaConfigRet AaConfigRadRestoreGlobalDefaults(u32 setMask, u32 domain, u32 count, u32* indices)
{
    return Change(__func__, EAaConfigRadVariant_ResetParams, setMask, domain).of(count, indices).everywhere();
}

EAaConfigRet AaConfigRadRestoreLocalDefaults(u32 setMask, u32 nodeCount, u16* nodes, u32 domain, u32 count,
                                             u32* indices)
{
    return Change(__func__, EAaConfigRadVariant_ResetParams, setMask, domain)
        .of(count, indices)
        .on(nodeCount, nodes);
}

EAaConfigRet AaConfigRadRestoreDomainGlobalDefaults(u32 setMask, u32 domain)
{
    return Change(__func__, EAaConfigRadVariant_ResetDomain, setMask, domain).everywhere();
}

EAaConfigRet AaConfigRadRestoreDomainLocalDefaults(u32 setMask, u32 domain, u32 nodeCount, u16* nodes)
{
    return Change(__func__, EAaConfigRadVariant_ResetDomain, setMask, domain).on(nodeCount, nodes);
}

EAaConfigRet AaConfigRadRestoreAllDomainsGlobalDefaults(u32 setMask)
{
    return Change(__func__, EAaConfigRadVariant_ResetAllDomains, setMask).everywhere();
}

EAaConfigRet AaConfigRadRestoreAllDomainsLocalDefaults(u32 setMask, u32 nodeCount, u16* nodes)
{
    return Change(__func__, EAaConfigRadVariant_ResetAllDomains, setMask).on(nodeCount, nodes);
}
