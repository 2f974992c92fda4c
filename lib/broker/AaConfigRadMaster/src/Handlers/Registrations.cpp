// Slaves and their domains come and go.
#include "Print.h"
#include "RadMaster.h"
#include <span>

namespace AaConfig::Rad {
namespace {

using RegistrationReq = AaConfig_RadDomainRegistrationReq;

constexpr u32 platformDomain = 1;

// What somebody asked for holds everywhere. A value of the master's files gives way to a slave's own file,
// and to what its process has set itself.
bool overrides(const Runtime::Parameter& master, const SAaConfigRadSyncParams& slave)
{
    using enum ValueSource::EValueSource;
    const bool isUntouched = !slave.flashSet && slave.currentValue == slave.defaultValue;
    return master.data.currentValue != slave.currentValue &&
           (master.currentValueSource == Request || (master.currentValueSource == File && isUntouched));
}

Params valuesToTakeOver(const Runtime::Domain& master, const Records<RegistrationReq>& records, auto&& isOwn)
{
    std::map<u32, SAaConfigRadSyncParams> byIndex;
    for (const SAaConfigRadSyncParams& record : records)
        byIndex.emplace(record.tag, record);
    Params params;
    for (const auto& [index, record] : byIndex)
        if (index < master.size() && overrides(master[index], record) &&
            !(record.currentValue != record.defaultValue && isOwn(index))) {
            print.dbg("%s: parameter 0x%X, value 0x%X will be overwritten", __func__, index,
                      record.currentValue);
            params.push_back({index, sizeof(u32), master[index].data.currentValue});
        }
    return params;
}

} // namespace

bool RadMaster::initDomain(u32 domain, const Params& defaults)
{
    if (!store_.initDomain(domain, defaults))
        return false;
    loadFileValues(domain, 0);
    return true;
}

void RadMaster::loadFileValues(u32 domain, u32 first)
{
    persistent_.getAllDomainLoadedValues(domain, store_, first);
    oneReset_.getAllDomainLoadedValues(domain, store_, first);
}

// The values that the slave has to take over; nothing when it is refused.
std::optional<Params> RadMaster::registerDomain(const AaMessage& message)
{
    const auto request = message.as<RegistrationReq>();
    const auto records = recordsOf<RegistrationReq>(message);
    const TAaSysComSicad sender = message.sender();
    const u32 domain = request.domain;
    if (!records || domain >= radKeyLimit) {
        print.wrn("%s: Invalid domain 0x%X or parameters count 0x%X from 0x%X (0x%X) - discarding", __func__,
                  domain, request.noOfParams, sender, request.requestor);
        return std::nullopt;
    }
    if (!proxy_.addSlaveForDomain(domain, request.requestor)) {
        print.wrn("%s: RadSlave 0x%X (0x%X) initialisation for domain 0x%X failed", __func__, sender,
                  request.requestor, domain);
        return std::nullopt;
    }
    // The platform's defaults are those of the master's own CE, whoever came first.
    const bool isOwnCe = sender == AaSysComSicadGet(AACONFIG_RAD_SLAVE_CPID, AaSysComSicadGetNid(address_));
    Params defaults;
    for (const SAaConfigRadSyncParams& record : *records)
        defaults.push_back({record.tag, record.size, record.defaultValue});
    if (store_.extendDomain(domain, defaults)) {
        loadFileValues(domain, defaults.front().tag);
    } else if (!store_.hasDomain(domain) || (isOwnCe && domain == platformDomain)) {
        if (!initDomain(domain, defaults)) {
            print.wrn("%s: Domain 0x%X initialization from 0x%X (0x%X) RadSlave failed", __func__, domain,
                      sender, request.requestor);
            if (!store_.hasDomain(domain))
                proxy_.removeSlaveForDomain(domain, request.requestor);
            return std::nullopt;
        }
    }
    return valuesToTakeOver(store_.parameters(domain), *records, [&](u32 index) {
        return ownValues_.contains({AaSysComSicadGetNid(request.requestor), radTag(domain, index)});
    });
}

void RadMaster::handleDomainRegReq(AaMessage& message)
{
    const auto request = message.as<RegistrationReq>();
    print.dbg("%s: AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG for domain 0x%X, parameters count 0x%X, from 0x%X, "
              "requestor 0x%X",
              __func__, request.domain, request.noOfParams, message.sender(), request.requestor);
    const auto values = registerDomain(message);
    const SAaConfigRadDomainRegistrationRsp response{request.domain,
                                                     values ? EAaConfigRadRegistrationStatus_Success
                                                            : EAaConfigRadRegistrationStatus_Failure,
                                                     EAaConfigRadSettingType_Dynamic};
    if (!messageWith(AACONFIG_RAD_DOMAIN_REGISTER_RSP_MSG, response, values.value_or(Params()),
                     message.sender())
             .send(message.receiver()))
        print.err("%s: Failed to get AACONFIG_RAD_DOMAIN_REGISTER_RSP_MSG payload", __func__);
    if (values)
        updateFile(request.domain, request.requestor);
}

// What was stored or restored for all nodes holds in their files. This one may have been off, or cut off. All
// else in its file is its own.
void RadMaster::updateFile(u32 domain, TAaSysComSicad slave)
{
    using SetReq = SAaConfigRadParamsExtSetReq;
    if (!proxy_.writesFiles(domain, slave))
        return;
    Params stored, restored;
    for (const Runtime::Parameter& parameter : store_.parameters(domain))
        if (const SAaConfigRadParamData& data = parameter.data; parameter.isStoredAnew)
            (data.setMask & persistentBit ? stored : restored)
                .push_back({data.tag, sizeof(u32), data.persistentValue});
    const size_t most = (AaSysComMsgGetMaxPayload() - sizeWith<SetReq>(0)) / sizeof(SetReq::params);
    for (const auto& [variant, params] :
         {std::pair(EAaConfigRadVariant_Set, &stored), std::pair(EAaConfigRadVariant_ResetParams, &restored)})
        for (std::span rest(*params); !rest.empty();) {
            const auto piece = rest.first(std::min(most, rest.size()));
            rest = rest.subspan(piece.size());
            proxy_.sendSet(
                messageWith(AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG,
                            SetReq{u32(variant), persistentBit, EAaConfigRadScope_Global, 0, domain},
                            {piece.begin(), piece.end()}, slave),
                address_);
        }
}

void RadMaster::updateDomainFromStorage(u32 domain, TAaSysComSicad slave)
{
    const Params params = valuesOf(nonDefault(store_.data(domain)), &SAaConfigRadParamData::currentValue);
    const SAaConfigSetRadParamsReq head{domain, EAaConfigRadSettingType_Dynamic};
    if (!params.empty() &&
        !proxy_.sendSet(messageWith(AACONFIG_RAD_SET_PARAMS_REQ_MSG, head, params, slave), address_))
        print.err("%s: Failed to get AACONFIG_RAD_SET_PARAMS_REQ_MSG payload", __func__);
}

// The slave's values are needed for a new domain only, and nobody is kept waiting for them.
void RadMaster::handleDomainRegInd(AaMessage& indication)
{
    const auto [domain, version] = indication.as<SAaConfigRadDomainRegistrationInd>();
    const TAaSysComSicad slave = indication.sender();
    if (domain >= radKeyLimit)
        return;
    print.dbg("%s: AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG from domain 0x%X, from 0x%X, version 0x%X", __func__,
              domain, slave, version);
    if (!proxy_.addSlaveForDomain(domain, slave))
        return print.wrn("%s: failed to add 0x%X slave for domain 0x%X", __func__, slave, domain);
    std::erase_if(asked_,
                  [&](const auto& asked) { return !proxy_.slavesOf(asked.second).contains(asked.first); });
    if (AaMessage::with(AACONFIG_RAD_GET_PARAMS_REQ_MSG, domain, slave).send(address_))
        asked_.insert({slave, domain});
    else
        print.err("%s: Failed to get AACONFIG_RAD_GET_PARAMS_REQ_MSG payload", __func__);
}

void RadMaster::handleGetParamsResp(AaMessage& response)
{
    const u32 domain = response.as<SAaConfigGetRadParamsResp>().domain;
    const auto params = recordsOf<SAaConfigGetRadParamsResp>(response);
    const TAaSysComSicad sender = response.sender();
    if (!params || domain >= radKeyLimit)
        return;
    const u32 count = u32(params->size()), known = u32(store_.parameters(domain).size());
    print.dbg(
        "%s: AACONFIG_RAD_GET_PARAMS_RESP_MSG for domain 0x%X, numOfParams 0x%X, receiver 0x%X, sender 0x%X",
        __func__, domain, count, response.receiver(), sender);
    if (asked_.erase({sender, domain})) {
        if (known || initDomain(domain, *params))
            updateDomainFromStorage(domain, sender);
    } else if (!known) {
        if (!initDomain(domain, *params))
            print.wrn("Failed to add domain 0x%X with 0x%X parameters", domain, count);
    } else if (count == known) {
        store_.setValues(domain, *params, SICSource(sender, EAaConfigRadSettingType_Dynamic), currentBit);
    } else {
        print.wrn("Incorrect number of params in GET_PARAMS_RESP_MSG - 0x%X, number of params in domain 0x%X "
                  "is 0x%X",
                  count, domain, known);
    }
}

void RadMaster::handleUnregisterDomainReq(AaMessage& request)
{
    const auto [requestor, domain] = request.as<SAaConfigRadDomainUnRegistrationReq>();
    const TAaSysComSicad sender = request.sender();
    print.dbg("%s: AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG for domain 0x%X, from 0x%X, requestor 0x%X",
              __func__, domain, sender, requestor);
    SAaConfigSetRadParamsResp response{domain, EAaConfigRadRegistrationStatus_Failure};
    if (!proxy_.removeSlaveForDomain(domain, requestor)) {
        print.wrn("%s: slave 0x%X (0x%X) did not registered 0x%X domain", __func__, sender, requestor,
                  domain);
    } else if (proxy_.slavesOf(domain).empty() && !store_.deleteDomain(domain)) {
        print.wrn("%s: failed to remove 0x%x domain from runtiem storage", __func__, domain);
    } else {
        print.inf("%s: Domain 0x%X from 0x%X (0x%X) un-registered", __func__, domain, sender, requestor);
        response.status = EAaConfigRadRegistrationStatus_Success;
    }
    if (requestor && !AaMessage::with(AACONFIG_RAD_DOMAIN_UNREGISTER_RSP_MSG, response, requestor)
                          .send(request.receiver()))
        print.err("%s: Failed to create AACONFIG_RAD_DOMAIN_UNREGISTER_RSP_MSG", __func__);
}

void RadMaster::handleSlaveResetInd(AaMessage& indication)
{
    const auto [slave, mode] = indication.as<SAaConfigRadSlaveResetInd>();
    print.dbg("Received AACONFIG_RAD_SLAVE_RESET_IND_MSG (0x%04X), receiver 0x%08X, sender 0x%08X (0x%08X), "
              "mode %u",
              indication.id(), indication.receiver(), indication.sender(), slave, mode);
    const auto isValid = [](u16 half) { return half != 0 && half != 0xFFFF; };
    if (!isValid(AaSysComSicadGetNid(slave)) || !isValid(AaSysComSicadGetCpid(slave)))
        print.err("%s: Invalid sicad 0x%08X in AACONFIG_RAD_SLAVE_RESET_IND_MSG message, sender: 0x%08X",
                  __func__, slave, indication.sender());
    else if (mode == EAaConfigRadResetMode_Slave)
        proxy_.removeSlave(slave);
    else if (mode == EAaConfigRadResetMode_Node)
        proxy_.removeNode(AaSysComSicadGetNid(slave));
    else
        print.err("%s: Invalid mode %u in AACONFIG_RAD_SLAVE_RESET_IND_MSG message, sender: 0x%08X", __func__,
                  mode, indication.sender());
}

void RadMaster::handleGlobalNodeList(AaMessage& list)
{
    const u32 count = list.as<u32>();
    if (count == 0)
        return print.wrn("%s: nodeCount equals zero", __func__);
    if (!aaFits(list.size(), sizeof count, sizeof(u32), count))
        return print.wrn("%s: %u nodes do not fit into %u bytes", __func__, count, list.size());
    std::set<TAaSysComNid> nodes;
    for (u32 i = 1; i <= count; ++i)
        nodes.insert(TAaSysComNid(list.as<u32>(i * sizeof(u32))));
    std::erase_if(ownValues_, [&](const auto& own) { return !nodes.contains(own.first); });
    proxy_.removeAllNodesExceptThese(nodes);
}

} // namespace AaConfig::Rad
