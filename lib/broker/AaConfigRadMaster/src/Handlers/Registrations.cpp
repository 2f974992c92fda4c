// Registers and removes slaves and their domains.
#include "Print.h"
#include "RadMaster.h"

namespace AaConfig::Rad {
namespace {

using RegistrationReq = AaConfig_RadDomainRegistrationReq;

constexpr u32 platformDomain = 1;

// Whether the slave must take over the master's value. A value that was requested for all nodes applies
// everywhere, except on a node that got its own value later and still has it. A value from the master's files
// applies only if the slave has its default value and no value in its own files.
bool overrides(const Runtime::Parameter& master, const SAaConfigRadSyncParams& slave, TAaSysComNid node)
{
    using enum ValueSource::EValueSource;
    // A slave back at its default no longer holds a value of its own, so an entry in ownNodes
    // doesn't protect it.
    const bool isAtDefault = slave.currentValue == slave.defaultValue;
    // Example: the master has 7 by request and the slave's default is 5. A slave at 5 takes over
    // 7. A slave at 6 keeps it if its node is in ownNodes, and takes 7 if not. If the 7 came from
    // a file, the slave at 5 takes it only without flashSet, and the slave at 6 keeps its value.
    // Equal values need no change.
    return master.data.currentValue != slave.currentValue &&
           ((master.currentValueSource == Request && (isAtDefault || !master.ownNodes.contains(node))) ||
            (master.currentValueSource == File && isAtDefault && !slave.flashSet));
}

Params valuesToTakeOver(const Runtime::Domain& master, const Records<RegistrationReq>& records,
                        TAaSysComNid node)
{
    // The map sorts the records by tag and drops duplicates: emplace() keeps the first record of a
    // tag and ignores later ones.
    std::map<u32, SAaConfigRadSyncParams> byIndex;
    for (const SAaConfigRadSyncParams& record : records)
        byIndex.emplace(record.tag, record);
    Params params;
    // The tag is used as an index into the domain, so the bound must be tested before
    // master[index] is read. Records beyond the master's parameters are skipped.
    for (const auto& [index, record] : byIndex)
        if (index < master.size() && overrides(master[index], record, node)) {
            print.dbg("%s: parameter 0x%X, value 0x%X will be overwritten", __func__, index,
                      record.currentValue);
            params.push_back({index, sizeof(u32), master[index].data.currentValue});
        }
    return params;
}

void printDifferences(u32 domain, const Runtime::Domain& master, const Records<RegistrationReq>& records,
                      TAaSysComNid node)
{
    // This logs and changes nothing. A record counts if the slave currently runs with its file
    // value and the master has another one. The bound check stands before the indexing and must
    // stay there.
    for (const SAaConfigRadSyncParams& record : records)
        if (record.flashSet && record.currentValue == record.flashValue && record.tag < master.size() &&
            record.flashValue != master[record.tag].data.currentValue)
            print.inf("Node 0x%04X has 0x%X in its files for R&D parameter 0x%X, and the master has 0x%X",
                      node, record.flashValue, radTag(domain, record.tag),
                      master[record.tag].data.currentValue);
}

} // namespace

// File values are laid over a domain that already has its defaults, so the store must be
// initialised first. If that fails, no files are read.
bool RadMaster::initDomain(u32 domain, const Params& defaults)
{
    if (!store_.initDomain(domain, defaults))
        return false;
    loadFileValues(domain, 0);
    return true;
}

// Loads file values from parameter first onwards: 0 for a new domain, or the old count after an
// extension, which leaves the parameters already known alone. The one-reset file comes second, so
// keep this order for parameters that are in both files.
void RadMaster::loadFileValues(u32 domain, u32 first)
{
    persistent_.getAllDomainLoadedValues(domain, store_, first);
    oneReset_.getAllDomainLoadedValues(domain, store_, first);
}

// Returns the values that the slave must take over, or nothing if it is refused.
std::optional<Params> RadMaster::registerDomain(const AaMessage& message)
{
    const auto request = message.as<RegistrationReq>();
    const auto records = recordsOf<RegistrationReq>(message);
    const TAaSysComSicad sender = message.sender();
    const u32 domain = request.domain;
    // Both checks come before the proxy and the store are touched, so a refused message leaves no
    // trace. The records are missing if the count doesn't match the message.
    if (!records || domain >= radKeyLimit) {
        print.wrn("%s: Invalid domain 0x%X or parameters count 0x%X from 0x%X (0x%X) - discarding", __func__,
                  domain, request.noOfParams, sender, request.requestor);
        return std::nullopt;
    }
    // The slave is added before the store is prepared, so a failure further down may have to take
    // it out again.
    if (!proxy_.addSlaveForDomain(domain, request.requestor)) {
        print.wrn("%s: RadSlave 0x%X (0x%X) initialisation for domain 0x%X failed", __func__, sender,
                  request.requestor, domain);
        return std::nullopt;
    }
    // The defaults of the platform domain come from the master's own CE, even if it registers later.
    const bool isOwnCe = sender == AaSysComSicadGet(AACONFIG_RAD_SLAVE_CPID, AaSysComSicadGetNid(address_));
    Params defaults;
    for (const SAaConfigRadSyncParams& record : *records)
        defaults.push_back({record.tag, record.size, record.defaultValue});
    // The old count must be read before extendDomain() changes it. With 10 known parameters and a
    // slave that brings 12, file values are loaded from index 10 on, and the first 10 keep what
    // they have.
    const u32 known = u32(store_.parameters(domain).size());
    if (store_.extendDomain(domain, defaults))
        loadFileValues(domain, known);
    // A domain is initialised when it is new. The platform domain is initialised again when the
    // master's own CE registers, which replaces defaults that came from another node.
    if (!store_.hasDomain(domain) || (isOwnCe && domain == platformDomain)) {
        if (!initDomain(domain, defaults)) {
            print.wrn("%s: Domain 0x%X initialization from 0x%X (0x%X) RadSlave failed", __func__, domain,
                      sender, request.requestor);
            // The slave is taken out again only if the domain doesn't exist. If initialising an
            // existing domain again fails, the domain and its slaves stay.
            if (!store_.hasDomain(domain))
                proxy_.removeSlaveForDomain(domain, request.requestor);
            return std::nullopt;
        }
    }
    // The node is that of the requestor, which may differ from the sender of the message.
    const TAaSysComNid node = AaSysComSicadGetNid(request.requestor);
    if (proxy_.writesFiles(domain, request.requestor))
        printDifferences(domain, store_.parameters(domain), *records, node);
    // The comparison comes last because it needs the store with its defaults and file values in
    // place.
    return valuesToTakeOver(store_.parameters(domain), *records, node);
}

// Registration and synchronisation share one exchange: the response carries the status and also
// the values that the slave must take over. A refusal is answered too, with the failure status and
// no values.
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
    // What the slave missed is sent after the response, and only if the registration was accepted.
    if (values)
        proxy_.sendMissed(request.domain, request.requestor);
}

// Brings a slave that registered by indication up to the master's state. Its registration has no
// response that could carry values, so they go out as a set request. Values at their default are
// left out, and without others nothing is sent.
void RadMaster::updateDomainFromStorage(u32 domain, TAaSysComSicad slave)
{
    const Params params =
        valuesOf(nonDefault(store_.getDomainAllParametersData(domain)), &SAaConfigRadParamData::currentValue);
    const SAaConfigSetRadParamsReq head{domain, EAaConfigRadSettingType_Dynamic};
    if (!params.empty() &&
        !proxy_.sendSet(domain, slave, messageWith(AACONFIG_RAD_SET_PARAMS_REQ_MSG, head, params, slave)))
        print.err("%s: Failed to get AACONFIG_RAD_SET_PARAMS_REQ_MSG payload", __func__);
}

// Asks the slave for its values, which are needed for a new domain only, and does not wait for the answer.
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
    // Forgets questions to slaves that have since left the domain. Otherwise the set would keep
    // entries that are never answered, and a late answer would count as expected.
    std::erase_if(asked_,
                  [&](const auto& asked) { return !proxy_.slavesOf(asked.second).contains(asked.first); });
    // The pair is noted only once the question is sent. handleGetParamsResp() uses it to tell an
    // answer to this question from a response that nobody here asked for.
    if (AaMessage::with(AACONFIG_RAD_GET_PARAMS_REQ_MSG, domain, slave).send(address_))
        asked_.insert({slave, domain});
    else
        print.err("%s: Failed to get AACONFIG_RAD_GET_PARAMS_REQ_MSG payload", __func__);
}

// Handles the answer to handleDomainRegInd() as well as responses that were not asked for. The
// latter may create a domain or update its current values.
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
    // Erasing the pair makes it count once, so a second response from the same slave is treated as
    // not asked for.
    if (asked_.erase({sender, domain})) {
        // A known domain keeps its values. For a new one, the values that the slave reported
        // become the defaults. In both cases the slave then gets the master's non-default values.
        if (known || initDomain(domain, *params))
            updateDomainFromStorage(domain, sender);
    } else if (!known) {
        if (!initDomain(domain, *params))
            print.wrn("Failed to add domain 0x%X with 0x%X parameters", domain, count);
    } else if (count == known) {
        // The whole list is taken as current values, with the sender as their source, and the
        // files don't change. The counts must match: 12 values for a domain of 12 are stored,
        // while 10 are refused with a warning.
        store_.setValues(domain, *params, SICSource(sender, EAaConfigRadSettingType_Dynamic), currentBit);
    } else {
        print.wrn("Incorrect number of params in GET_PARAMS_RESP_MSG - 0x%X, number of params in domain 0x%X "
                  "is 0x%X",
                  count, domain, known);
    }
}

// The domain stays in the store while another slave still has it, and goes with the last one. The
// response starts as a failure and turns into a success only after both steps.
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
    // The answer goes to the requestor, not to the sender. A requestor of 0 means that no answer
    // is wanted.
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
    // Neither half of the address may be 0 or 0xFFFF. Both halves are checked before the mode, so
    // resetting a whole node needs a valid cpid as well, though only the node id is used then.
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

// The payload is a count followed by that many 32-bit node ids. Slaves on nodes that are not
// listed are dropped.
void RadMaster::handleGlobalNodeList(AaMessage& list)
{
    const u32 count = list.as<u32>();
    // An empty list is ignored, because acting on it would remove all nodes.
    if (count == 0)
        return print.wrn("%s: nodeCount equals zero", __func__);
    if (!aaFits(list.size(), sizeof count, sizeof(u32), count))
        return print.wrn("%s: %u nodes do not fit into %u bytes", __func__, count, list.size());
    std::set<TAaSysComNid> nodes;
    // Word 0 is the count, so the ids start at word 1. With a count of 3 they are at byte offsets
    // 4, 8 and 12, and the message needs 16 bytes.
    for (u32 i = 1; i <= count; ++i)
        nodes.insert(TAaSysComNid(list.as<u32>(i * sizeof(u32))));
    proxy_.removeAllNodesExceptThese(nodes);
}

} // namespace AaConfig::Rad
