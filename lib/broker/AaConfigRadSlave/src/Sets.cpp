// Executes requests that change this process's parameters and the node's files.
//
// The global files of every node contain the system-wide values. On the master's node, the master writes
// them. On any other node, the slave that the master selects writes them. The local files contain the values
// that were set for this node only.
//
// An older version of a program lacks the parameters of a newer one. This is no failure if the master sets
// them for all nodes.
#include "AaSysTime.h"
#include "Slave.h"

namespace AaConfig::Rad {
namespace {

using SetReq = SAaConfigSetRadParamsReq;
using ExtSetReq = SAaConfigRadParamsExtSetReq;

bool isLeftToMaster(const char* function, u32 storage)
{
    if (storage != EAaConfigRadStorage_Global || !masterWritesGlobalFiles())
        return false;
    print.dbg("%s: RadMaster on same node - nothing to write", function);
    return true;
}

// Calls change(setting type) for each file in the mask. Returns true if all calls returned 0.
template <class Change>
bool changeFiles(u32 mask, Change&& change)
{
    const bool oneReset = !(mask & oneResetBit) || change(EAaConfigRadSettingType_PersistentOneReset) == 0;
    const bool persistent = !(mask & persistentBit) || change(EAaConfigRadSettingType_Persistent) == 0;
    return oneReset && persistent;
}

bool removeFiles(u32 mask, bool withGlobal)
{
    if (!isWritable())
        return true;
    const auto remove = [=](u32 storage) {
        return changeFiles(mask, [=](u32 type) {
            return AaConfigRadSelectConfigFile(type, storage) ? aaConfigRadRemoveFile(type, storage) : 0;
        });
    };
    const bool local = remove(EAaConfigRadStorage_Local);
    return (!withGlobal || masterWritesGlobalFiles() || remove(EAaConfigRadStorage_Global)) && local;
}

// Restores the defaults of all domains. pause lets the subscribers of a domain run before the next one.
void restoreAllDomains(bool pause)
{
    for (u32 domain = 0; domain < u32(AaConfigRadGetMaxDomainCount()); ++domain)
        if (AaConfigRadGetTagCount(domain) && AaConfigRadSetDefaultValues(domain) == EAaConfigRet_Ok && pause)
            AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
}

bool setOrPrint(const char* function, u32 domain, const SAaConfigRadParams& param)
{
    const bool done = setValue(domain, param);
    if (!done)
        print.err("%s: AaConfigRadSetValue for R&D tag 0x%08X failed", function, radTag(domain, param.tag));
    return done;
}

bool setAndStore(const SetReq& request, const Params& params, bool isFromMaster)
{
    constexpr char function[] = "handleSetRDParamsReq";
    if (params.empty())
        return true;
    bool done = true;
    for (const SAaConfigRadParams& param : params)
        done &= setOrPrint(function, request.domain, param) || isFromMaster;
    print.dbg("%s: set %u parameters", function, request.noOfParams);
    AaConfigRadNotifUpdateSubscribers(request.domain);
    if (!done || !isStored(request.settingType))
        return done;
    if (!isWritable()) {
        if (isFromMaster)
            print.inf("%s: Read-only file system - nothing to write", function);
        else
            print.err("%s: Read-only file system - cannot store changes to configuration file", function);
        return isFromMaster;
    }
    const u32 storage = isFromMaster ? EAaConfigRadStorage_Global : EAaConfigRadStorage_Local;
    return isLeftToMaster(function, storage) || changeParams(aaConfigRadWriteParamsToFile, request.domain,
                                                             params, request.settingType, storage) == 0;
}

// Also true for a master that is not known again after a lost link: its values are not this node's own.
bool isFromMaster(const AaMessage& message)
{
    return message.sender() == masterSicad ||
           AaSysComSicadGetCpid(message.sender()) == AACONFIG_RAD_MASTER_CPID;
}

// Sends the set to the node's other processes through the master. They don't write the files again.
void syncNode(const AaMessage& message, u32 settingType)
{
    const TAaSysComSicad master = masterSicad;
    if (AaSysComSicadGetCpid(message.sender()) == AACONFIG_RAD_MASTER_CPID ||
        AaSysComSicadGetCpid(master) != AACONFIG_RAD_MASTER_CPID)
        return;
    AaMessage copy(AaSysComMsgCreateCopyTo(message.get(), master));
    if (!copy)
        return print.err("%s: Couldn't send sync node message", __func__);
    AaSysComMsgSetId(copy.get(), AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG);
    aaStore<u32>(copy.payload() + offsetof(SetReq, settingType),
                 isFactory(settingType) ? EAaConfigRadSettingType_FactoryAllDomains
                                        : EAaConfigRadSettingType_Dynamic);
    copy.send(slaveSicad);
}

bool serveSet(const AaMessage& message, const SetReq& request)
{
    bool done;
    const auto params = recordsOf<SetReq>(message);
    if (isFactory(request.settingType) && message.size() >= sizeWith<SetReq>(0)) {
        restoreAllDomains(true);
        done = removeFiles(storedBits, true);
    } else if (!params) {
        print.err("%s: payLoad error in request message", __func__);
        return false;
    } else if (request.settingType == EAaConfigRadSettingType_Dynamic || isStored(request.settingType)) {
        done = setAndStore(request, *params, isFromMaster(message));
    } else {
        print.err("%s: Invalid setting type = %u in AACONFIG_RAD_SET_PARAMS_REQ_MSG", __func__,
                  request.settingType);
        return false;
    }
    syncNode(message, request.settingType);
    return done;
}

bool validateExtSetReq(const ExtSetReq& request, const std::optional<Params>& params)
{
    const auto spills = [](const SAaConfigRadParams& param) { return param.tag >= radKeyLimit; };
    if (request.variant < EAaConfigRadVariant_Set || request.variant > EAaConfigRadVariant_ResetAllDomains)
        print.wrn("%s: Invalid variant 0x%X in EXT_SET_REQ_MSG", __func__, request.variant);
    else if (!params ||
             (listsParams(request.variant) && (params->empty() || std::ranges::any_of(*params, spills))))
        print.wrn("%s: Invalid number of params 0x%X for 0x%X variant in EXT_SET_REQ_MSG", __func__,
                  request.noOfParams, request.variant);
    else if (request.mask == 0 || request.mask > allBits)
        print.wrn("%s: Invalid mask 0x%X in EXT_SET_REQ_MSG", __func__, request.mask);
    else if (request.scope != EAaConfigRadScope_Local && request.scope != EAaConfigRadScope_Global)
        print.wrn("%s: Invalid scope 0x%X in EXT_SET_REQ_MSG", __func__, request.scope);
    else if (request.scope == EAaConfigRadScope_Local && request.node != AaSysComGetOwnNid())
        print.wrn("%s: Invalid node 0x%X for scope 0x%X in EXT_SET_REQ_MSG", __func__, request.node,
                  request.scope);
    else if (request.domain >= radKeyLimit)
        print.wrn("%s: Invalid domain 0x%X in EXT_SET_REQ_MSG", __func__, request.domain);
    else
        return true;
    return false;
}

bool handleExtSetReqActual(const ExtSetReq& request, const Params& params)
{
    if (request.mask & currentBit) {
        print.dbg("%s: Current values will be set", __func__);
        for (const SAaConfigRadParams& param : params)
            if (!setOrPrint(__func__, request.domain, param) && request.scope == EAaConfigRadScope_Local)
                return false;
    }
    print.dbg("%s: %u parameters have been set", __func__, request.noOfParams);
    AaConfigRadNotifUpdateSubscribers(request.domain);
    if (request.mask & storedBits)
        print.dbg("%s: Persistent values will be set", __func__);
    return true;
}

bool handleExtResetCurrent(const ExtSetReq& request, const Params& params)
{
    std::vector<u16> indices;
    for (const SAaConfigRadParams& param : params)
        indices.push_back(u16(param.tag));
    if (AaConfigRadRestoreDefaultValues(request.domain, indices.data(), request.noOfParams)) {
        print.err("%s: Failed to reset %u parameters in domain %u", __func__, request.noOfParams,
                  request.domain);
        return false;
    }
    print.inf("%s: %u parameters in domain %u restored", __func__, request.noOfParams, request.domain);
    return true;
}

bool changeCurrentValues(const ExtSetReq& request, const Params& params)
{
    if (request.variant == EAaConfigRadVariant_Set)
        return handleExtSetReqActual(request, params);
    if (!(request.mask & currentBit))
        return true;
    if (request.variant == EAaConfigRadVariant_ResetParams)
        return handleExtResetCurrent(request, params);
    if (request.variant == EAaConfigRadVariant_ResetDomain)
        return AaConfigRadSetDefaultValues(request.domain) == EAaConfigRet_Ok;
    restoreAllDomains(false);
    return true;
}

bool changeStoredValues(const ExtSetReq& request, const Params& params, bool isFromMaster)
{
    const bool isGlobal = request.scope == EAaConfigRadScope_Global;
    const u32 storage = isGlobal ? EAaConfigRadStorage_Global : EAaConfigRadStorage_Local;
    if (!(request.mask & storedBits))
        return true;
    if (request.variant == EAaConfigRadVariant_ResetAllDomains)
        return removeFiles(request.mask, isGlobal);
    if (isLeftToMaster(__func__, storage))
        return true;
    if (!isWritable()) {
        print.inf("%s: Read-only file system - nothing to write", __func__);
        return isFromMaster || request.variant == EAaConfigRadVariant_ResetDomain;
    }
    return changeFiles(request.mask, [&](u32 type) {
        if (request.variant == EAaConfigRadVariant_ResetDomain)
            return aaConfigRadRemoveDomainFromFile(request.domain, type, storage);
        return changeParams(request.variant == EAaConfigRadVariant_Set ? aaConfigRadWriteParamsToFile
                                                                       : aaConfigRadRemoveParamsFromFile,
                            request.domain, params, type, storage);
    });
}

} // namespace

bool isWritable()
{
    return aaConfigRadHasWriteAccesToFileSystem() == 1;
}

bool masterWritesGlobalFiles()
{
    return AaSysComSicadGetNid(masterSicad) == AaSysComSicadGetNid(slaveSicad);
}

u32 changeParams(u32 (*operation)(SStoreValueList*, u32, u32), u32 domain, const Params& params,
                 u32 settingType, u32 storage)
{
    const AaConfigRadValueList list(domain, params);
    return list ? operation(list.get(), settingType, storage) : u32(EAaConfigRet_NoMemory);
}

bool setValue(u32 domain, const SAaConfigRadParams& param)
{
    return domain < radKeyLimit && param.tag < radKeyLimit &&
           AaConfigRadSetValue(radTag(domain, param.tag), param.value) == EAaConfigRet_Ok;
}

void handleSetRDParamsReq(AaMessage& message)
{
    if (!message.size())
        return print.err("%s: payLoad error in request message", __func__);
    const auto request = message.as<SetReq>();
    print.dbg("%s: domain: %d, settingType: %d, noOfParams: %d", __func__, request.domain,
              request.settingType, request.noOfParams);
    const SAaConfigSetRadParamsResp response{request.domain, statusOf(serveSet(message, request))};
    if (message.replyWith(AACONFIG_RAD_SET_PARAMS_RESP_MSG, response).send(slaveSicad))
        print.dbg("%s: AACONFIG_RAD_SET_PARAMS_RESP_MSG sent to 0x%x", __func__, message.sender());
    else
        print.err("%s: No Memory for response message, AaSysComMsgCreateReply failed", __func__);
}

void handleExtSetRDParamsReq(AaMessage& message)
{
    if (!message.size())
        return print.err("%s: Failed to get EXT_SET_REQ_MSG payload", __func__);
    const auto request = message.as<ExtSetReq>();
    const auto params = recordsOf<ExtSetReq>(message);
    print.dbg("%s: domain: 0x%X, variant: 0x%X, mask: 0x%X, scope: 0x%X, node: 0x%X, noOfParams: 0x%X",
              __func__, request.domain, request.variant, request.mask, request.scope, request.node,
              request.noOfParams);
    const bool done = validateExtSetReq(request, params) && changeCurrentValues(request, *params) &&
                      changeStoredValues(request, *params, isFromMaster(message));
    const SAaConfigSetRadParamsResp response{request.domain, statusOf(done)};
    if (message.replyWith(AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG, response).send())
        print.dbg("%s: AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG sent to 0x%x", __func__, message.sender());
    else
        print.err("%s: Failed to created EXT_SET_RESP_MSG", __func__);
}

} // namespace AaConfig::Rad
