// Changes values: first in the store, then in the files, then in the slaves. A failure skips the rest.
#include "Print.h"
#include "RadMaster.h"

namespace AaConfig::Rad {
namespace {

using SetReq = SAaConfigSetRadParamsReq;
using ExtSetReq = SAaConfigRadParamsExtSetReq;

// The first failed check logs its reason and refuses the request. True also means that the records
// are present, which lets handleExtSetReq() dereference them. A variant that lists parameters
// needs at least one, and local scope needs a node.
bool isValid(const ExtSetReq& request, bool hasRecords)
{
    // The name is fixed because __func__ would put isValid in the log instead of the handler.
    constexpr char function[] = "handleExtSetReq";
    const bool isLocal = request.scope == EAaConfigRadScope_Local;
    if (!request.variant || !request.mask || request.mask > allBits ||
        !(isLocal || request.scope == EAaConfigRadScope_Global))
        print.wrn("%s: Invalid arguments in EXT_SET_REQ: variant 0x%X, mask 0x%X, scope 0x%X", function,
                  request.variant, request.mask, request.scope);
    else if (!hasRecords || (listsParams(request.variant) && !request.noOfParams))
        print.wrn("%s: Invalid number of parameters 0x%X in EXT_SET_REQ with 0x%X variant", function,
                  request.noOfParams, request.variant);
    else if (isLocal && !request.node)
        print.wrn("%s: Invalid node 0x%X in EXT_SET_REQ with local scope ", function, request.node);
    else if (request.domain >= radKeyLimit)
        print.wrn("%s: Invalid domain 0x%X in EXT_SET_REQ", function, request.domain);
    else if (request.variant > EAaConfigRadVariant_ResetAllDomains)
        print.err("%s: Invalid variant in AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG: 0x%X", function,
                  request.variant);
    else
        return true;
    return false;
}

} // namespace

// Does the master's part of a change; the callers inform the slaves afterwards. The variant picks
// the operation and the mask picks where it applies. The files are reached only if the store
// accepted the change, except when everything is reset.
bool RadMaster::change(u32 variant, u32 mask, u32 domain, const Params& params, const ValueSource& source)
{
    // A file whose bit is not in the mask counts as done. With currentBit alone neither file is
    // touched and the result is true. With persistentBit added, the operation runs on persistent_
    // only. If it fails there, oneReset_ is skipped.
    const auto inFiles = [&](auto&& operation) {
        return (!(mask & persistentBit) || operation(persistent_)) &&
               (!(mask & oneResetBit) || operation(oneReset_));
    };
    switch (variant) {
    case EAaConfigRadVariant_Set:
        return store_.setValues(domain, params, source, mask) &&
               inFiles([&](Flash::Storage& file) { return file.setStoredValues(domain, params); });
    case EAaConfigRadVariant_ResetParams:
        return store_.resetValues(domain, params, mask) &&
               inFiles([&](Flash::Storage& file) { return file.resetStoredValues(domain, params); });
    case EAaConfigRadVariant_ResetDomain:
        return store_.resetDomainValues(domain, mask) &&
               inFiles([&](Flash::Storage& file) { return file.resetStoredDomainValues(domain); });
    // This is the reset of all domains, which uses neither domain nor params. isValid() refuses
    // variants above it, so a new variant needs its own case here, or it would reset everything.
    default:
        store_.resetAllValues(mask);
        return inFiles([](Flash::Storage& file) { return file.resetAllStoredValues(); });
    }
}

bool RadMaster::set(const AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const ValueSource source = SICSource(message.sender(), request.settingType);
    // A factory setting resets all domains in the store and both files, whatever domain the
    // request names. Its records are not looked at.
    if (isFactory(request.settingType))
        return change(EAaConfigRadVariant_ResetAllDomains, allBits, request.domain, {}, source);
    if (request.settingType != EAaConfigRadSettingType_Dynamic && !isStored(request.settingType)) {
        print.wrn(
            "%s: Invalid settingType=%u in received AACONFIG_RAD_SET_PARAMS_REQ_MSG sender=0x%X domain=%u",
            __func__, request.settingType, message.sender(), request.domain);
        return false;
    }
    // The current value changes in each case, and the setting type adds at most one file. Dynamic
    // gives currentBit alone, and Persistent gives currentBit and persistentBit.
    const u32 mask = currentBit |
                     (request.settingType == EAaConfigRadSettingType_Persistent ? persistentBit : 0) |
                     (request.settingType == EAaConfigRadSettingType_PersistentOneReset ? oneResetBit : 0);
    const auto params = recordsOf<SetReq>(message);
    return params && change(EAaConfigRadVariant_Set, mask, request.domain, *params, source);
}

void RadMaster::handleSetParamsReq(AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const TAaSysComSicad sender = message.sender();
    // A malformed request is logged and gets no response. A well-formed one that can't be carried
    // out is answered with the failed status.
    if (message.size() < sizeof request)
        return print.wrn("%s: Invalid payload size=%u in AACONFIG_RAD_SET_PARAMS_REQ_MSG  received from 0x%X",
                         __func__, message.size(), sender);
    print.dbg("%s: Received AACONFIG_RAD_SET_PARAMS_REQ_MSG for domain=0x%X noOfParams=%u settingType=%u "
              "sender=0x%X",
              __func__, request.domain, request.noOfParams, request.settingType, sender);
    if (request.domain >= radKeyLimit || request.noOfParams >= radKeyLimit)
        return print.wrn("%s: Invalid parameter in AACONFIG_RAD_SET_PARAMS_REQ_MSG received from 0x%X "
                         "domain=%u noOfParams=%u",
                         __func__, sender, request.domain, request.noOfParams);
    // The order matters here. If the slaves don't keep up, the master changes nothing, and if its
    // own change fails, the slaves hear nothing. Otherwise the status is what informing the slaves
    // returns.
    const SAaConfigSetRadParamsResp response{request.domain,
                                             proxy_.doSlavesKeepUp(request.domain) && set(message)
                                                 ? proxy_.informDomainSlavesAboutParamsChange(message)
                                                 : u32(EAaConfigRadParamStatus_Failed)};
    print.dbg("%s: Sending AACONFIG_RAD_SET_PARAMS_RESP_MSG to 0x%X domain=%u status=%u", __func__, sender,
              response.domain, response.status);
    if (!message.replyWith(AACONFIG_RAD_SET_PARAMS_RESP_MSG, response).send())
        print.err("%s: Failed to create AACONFIG_RAD_SET_PARAMS_RESP_MSG to 0x%X domain=%u", __func__, sender,
                  response.domain);
}

// Passes on a change of one node's values. The system-wide values don't change.
void RadMaster::handleSyncNodeParamsReq(AaMessage& message)
{
    const auto request = message.as<SetReq>();
    const auto params = recordsOf<SetReq>(message);
    // A factory setting may come without valid records, while the other types need them. This
    // check is what allows the dereference of params below.
    if (message.size() < sizeof request || !(isFactory(request.settingType) || params))
        return print.err(
            "%s: Invalid payload size=%u in AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG received from 0x%X",
            __func__, message.size(), message.sender());
    // Notes that the node now has its own values, so that a later registration doesn't overwrite
    // them with the master's. It is done even if the slaves don't keep up and the message isn't
    // passed on.
    if (!isFactory(request.settingType))
        store_.noteOwnValues(request.domain, *params, AaSysComSicadGetNid(message.sender()));
    if (proxy_.doSlavesKeepUp(request.domain))
        proxy_.informDomainSlavesAboutParamsChangeSync(message);
}

void RadMaster::handleExtSetReq(AaMessage& message)
{
    const auto request = message.as<ExtSetReq>();
    const auto params = recordsOf<ExtSetReq>(message);
    print.dbg("%s: AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG for domain 0x%X, receiver 0x%X, sender 0x%X", __func__,
              request.domain, message.receiver(), message.sender());
    // The status starts as failed and changes only when the request reaches the proxy, so a
    // refused request gets an answer too.
    SAaConfigSetRadParamsResp response{request.domain, EAaConfigRadParamStatus_Failed};
    if (isValid(request, params.has_value()) && proxy_.doSlavesKeepUp(request.domain)) {
        const bool isLocal = request.scope == EAaConfigRadScope_Local;
        // Own values matter for the current value only, so a local change that touches just the
        // files isn't noted.
        if (isLocal && listsParams(request.variant) && (request.mask & currentBit))
            store_.noteOwnValues(request.domain, *params, TAaSysComNid(request.node));
        // A local request skips change(), so the system-wide store and files stay as they are and
        // the request just goes to the proxy. A global one must succeed in the master before the
        // slaves get it.
        if (isLocal || change(request.variant, request.mask, request.domain, *params,
                              ExtSICSource(message.sender(), request.mask)))
            response.status = proxy_.handleExtSetReq(message);
    }
    print.dbg("%s: domain 0x%X, status 0x%X", __func__, response.domain, response.status);
    if (!message.replyWith(AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG, response).send())
        print.err("%s: Failed to created AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG", __func__);
}

} // namespace AaConfig::Rad
