// Answers requests that read values. Requests about one node go on to that node's first slave.
#include "Print.h"
#include "RadMaster.h"

namespace AaConfig::Rad {

using ExtGetReq = SAaConfigRadParamsExtGetReq;

void RadMaster::handleMasterIndReq(AaMessage& request)
{
    print.dbg("%s: AACONFIG_RAD_MASTER_IND_REQ_MSG from 0x%X", __func__, request.sender());
    request.createReply(AACONFIG_RAD_MASTER_IND_MSG, 0).send(address_);
}

// The serialized domains go out as raw 32-bit words. The payload size is the word count times
// four, so 3 words make a reply of 12 bytes.
void RadMaster::handleRegisteredDomainsReq(AaMessage& request)
{
    print.dbg("%s: AACONFIG_RAD_GET_DOMAIN_REGISTERED_REQ_MSG from 0x%X", __func__, request.sender());
    const std::vector<u32> words = proxy_.serialize();
    AaMessage reply = createMessage(AACONFIG_RAD_GET_DOMAIN_REGISTERED_RSP_MSG, std::span(words).size_bytes(),
                                    request.sender());
    // The reply can fail to be created, so it is tested before the copy writes into its payload.
    if (!reply)
        return print.err("%s: Failed to get AACONFIG_RAD_GET_DOMAIN_REGISTERED_RSP_MSG payload", __func__);
    std::memcpy(reply.payload(), words.data(), std::span(words).size_bytes());
    reply.send(request.receiver());
}

// Two request ids share this body. The id picks the member that valuesOf() reads from the stored
// records: the default value or the current one.
void RadMaster::handleGetParamsReq(AaMessage& request)
{
    const bool wantsDefaults = request.id() == AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG;
    const char* name = wantsDefaults ? "AACONFIG_RAD_GET_DEFAULT_PARAMS" : "AACONFIG_RAD_GET_PARAMS";
    const u32 domain = request.as<SAaConfigGetRadParamsReq>().domain;
    print.dbg("%s: %s_REQ_MSG for domain 0x%X, receiver 0x%X, sender 0x%X", __func__, name, domain,
              request.receiver(), request.sender());
    const Params params =
        valuesOf(store_.getDomainAllParametersData(domain),
                 wantsDefaults ? &SAaConfigRadParamData::defaultValue : &SAaConfigRadParamData::currentValue);
    // The response id is computed as the request id plus one, so both requests need their response
    // id directly after their own. Renumbering one of them breaks this.
    if (!messageWith(request.id() + 1, SAaConfigGetRadParamsResp{domain}, params, request.sender())
             .send(request.receiver()))
        print.err("%s: Failed to get %s_RESP_MSG payload", __func__, name);
}

// The checks run from the cheapest to the store lookup, and the first that fails logs its reason.
// A refused request is still answered, with an empty list, so the asker isn't left waiting.
void RadMaster::handleExtGetReq(AaMessage& message)
{
    const auto request = message.as<ExtGetReq>();
    print.dbg("%s: AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG for domain 0x%X, receiver 0x%X, sender 0x%X", __func__,
              request.domain, message.receiver(), message.sender());
    // A request that names no parameters must still have room for one record, so noOfParams 0 and
    // 1 expect the same size.
    const size_t size = message.size(), expected = sizeWith<ExtGetReq>(std::max(1u, request.noOfParams));
    if (size == expected)
        print.dbg("%s: EXT_GET_REQ_MSG message size OK", __func__);
    ParamData records;
    if (size < sizeof request) {
        print.wrn("%s: Invalid EXT_GET_REQ_MSG message size, minimum: %u, actual: %zu", __func__,
                  u32(sizeof request), size);
    } else if (size != expected) {
        print.wrn("%s: Invalid EXT_GET_REQ_MSG message size, expected: %zu, actual: %zu", __func__, expected,
                  size);
    } else if (request.scope == EAaConfigRadScope_Local) {
        // True means that the request was passed on and nothing is left to answer here. Otherwise
        // control falls through to the empty answer below.
        if (proxy_.handleExtGetReq(message))
            return;
    } else if (request.scope != EAaConfigRadScope_Global) {
        print.wrn("%s: Invalid scope in AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG", __func__);
    } else if (!store_.hasDomain(request.domain)) {
        print.err("%s: Failed to get number of params in domain 0x%X", __func__, request.domain);
    } else {
        // The dereference relies on the size check above, so keep this branch behind it.
        records = selected(store_.getDomainAllParametersData(request.domain), *recordsOf<ExtGetReq>(message));
    }
    answerRead(message, records, message.receiver());
}

void RadMaster::handleNonDefaultGetReq(AaMessage& message)
{
    const auto request = message.as<ExtGetReq>();
    print.dbg("%s: AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG for domain 0x%X, receiver 0x%X, sender 0x%X",
              __func__, request.domain, message.receiver(), message.sender());
    // This request needs no records, so a message that ends just before noOfParams is long enough.
    // The scope of a shorter one is taken as 0.
    const u32 scope = message.size() >= offsetof(ExtGetReq, noOfParams) ? request.scope : 0;
    if (scope == EAaConfigRadScope_Local && proxy_.handleExtGetReq(message))
        return;
    // Global scope lists the stored values that differ from their defaults. Other scopes, and a
    // local request that the proxy did not take, get an empty list.
    answerRead(message,
               scope == EAaConfigRadScope_Global
                   ? nonDefault(store_.getDomainAllParametersData(request.domain))
                   : ParamData(),
               message.receiver());
}

} // namespace AaConfig::Rad
