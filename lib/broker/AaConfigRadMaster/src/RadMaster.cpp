#include "RadMaster.h"
#include "AaConfig.h"
#include "AaSysComServer.h"
#include "AaSysMb.h"
#include "Print.h"

namespace AaConfig::Rad {

RadMaster::RadMaster(TAaSysComSicad address)
    : address_(address), persistent_(Flash::Storage::Kind::Persistent, confFilePath),
      oneReset_(Flash::Storage::Kind::OneReset, oneConfFilePath)
{
}

bool RadMaster::handleMasterStartUp()
{
    persistent_.loadValuesFromFile();
    oneReset_.loadValuesFromFile();
    if (AaSysMbSubscribe(AASYSMB_GLOBAL_NODE_LIST_MSG, address_, EAaSysMbSubsMode_All, EAaSysMbZone_Global))
        print.wrn("%s: Failed to subscribe on GlobalNodeList change", __func__);
    void* indication = AaSysMbPrepare(0, AACONFIG_RAD_MASTER_IND_MSG, address_, EAaSysMbPublMode_KeptPerId,
                                      EAaSysMbZone_Global);
    if (!indication || AaSysMbPublish(&indication))
        return false;
    print.dbg("%s: AACONFIG_RAD_MASTER_IND_MSG published", __func__);
    return true;
}

void RadMaster::serve()
{
    const auto by = [this](void (RadMaster::*handle)(AaMessage&)) {
        return [this, handle](AaMessage& message) {
            print.dbg("%s: msgId=0x%X, sender=0x%X, receiver=0x%X", "dispatchMessage", message.id(),
                      message.sender(), message.receiver());
            toHostOrder(message);
            proxy_.removeDeadSlaves();
            (this->*handle)(message);
        };
    };
    const auto lateAnswer = [this](AaMessage& answer) {
        toHostOrder(answer);
        proxy_.noteAnswer(answer);
    };
    // Handlers with a minimum size of 0 check the size themselves. They answer a short request with a
    // failure, or print what is missing.
    AaServer server(
        print, "AaConfigRadMaster",
        {
            {AACONFIG_RAD_DOMAIN_REGISTER_REQ_MSG, 0, by(&RadMaster::handleDomainRegReq)},
            {AACONFIG_RAD_DOMAIN_REGISTER_IND_MSG, sizeof(SAaConfigRadDomainRegistrationInd),
             by(&RadMaster::handleDomainRegInd)},
            {AACONFIG_RAD_GET_PARAMS_RESP_MSG, 0, by(&RadMaster::handleGetParamsResp)},
            {AACONFIG_RAD_DOMAIN_UNREGISTER_REQ_MSG, sizeof(SAaConfigRadDomainUnRegistrationReq),
             by(&RadMaster::handleUnregisterDomainReq)},
            {AACONFIG_RAD_SLAVE_RESET_IND_MSG, sizeof(SAaConfigRadSlaveResetInd),
             by(&RadMaster::handleSlaveResetInd)},
            {AASYSMB_GLOBAL_NODE_LIST_MSG, sizeof(u32), by(&RadMaster::handleGlobalNodeList)},
            {AACONFIG_RAD_MASTER_IND_REQ_MSG, 0, by(&RadMaster::handleMasterIndReq)},
            {AACONFIG_RAD_GET_DOMAIN_REGISTERED_REQ_MSG, 0, by(&RadMaster::handleRegisteredDomainsReq)},
            {AACONFIG_RAD_GET_PARAMS_REQ_MSG, sizeof(SAaConfigGetRadParamsReq),
             by(&RadMaster::handleGetParamsReq)},
            {AACONFIG_RAD_GET_DEFAULT_PARAMS_REQ_MSG, sizeof(SAaConfigGetRadParamsReq),
             by(&RadMaster::handleGetParamsReq)},
            {AACONFIG_RAD_PARAMS_EXT_GET_REQ_MSG, 0, by(&RadMaster::handleExtGetReq)},
            {AACONFIG_RAD_PARAMS_NON_DEFAULT_GET_REQ_MSG, 0, by(&RadMaster::handleNonDefaultGetReq)},
            {AACONFIG_RAD_SET_PARAMS_REQ_MSG, 0, by(&RadMaster::handleSetParamsReq)},
            {AACONFIG_RAD_SYNC_NODE_PARAMS_REQ_MSG, 0, by(&RadMaster::handleSyncNodeParamsReq)},
            {AACONFIG_RAD_PARAMS_EXT_SET_REQ_MSG, 0, by(&RadMaster::handleExtSetReq)},
            {AACONFIG_RAD_SET_PARAMS_RESP_MSG, 0, lateAnswer},
            {AACONFIG_RAD_PARAMS_EXT_SET_RESP_MSG, 0, lateAnswer},
        });
    server.onUnknown = [](AaMessage& message) {
        print.wrn("%s: no handler for message 0x%X", "dispatchMessage", message.id());
    };
    while (server.serve(proxy_.callSilent())) {
    }
}

} // namespace AaConfig::Rad
