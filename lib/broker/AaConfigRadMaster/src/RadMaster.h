// The R&D master, one EU in the whole system. It has the system-wide values, stores them in its two files and
// sends changes to every process that has the domain. It handles one message at a time. While it waits for a
// slave's answer, for at most 5 s, other messages stay queued.
#pragma once
#include "FlashStorage.h"
#include "RadProxy.h"

namespace AaConfig::Rad {

class RadMaster {
public:
    explicit RadMaster(TAaSysComSicad address);
    // Reads the files and announces the master to all nodes.
    bool handleMasterStartUp();
    void serve();
    const Runtime::Storage& store() const { return store_; }

private:
    // Handlers/Registrations.cpp
    void handleDomainRegReq(AaMessage& request);
    void handleDomainRegInd(AaMessage& indication);
    void handleGetParamsResp(AaMessage& response);
    void handleUnregisterDomainReq(AaMessage& request);
    void handleSlaveResetInd(AaMessage& indication);
    void handleGlobalNodeList(AaMessage& list);
    std::optional<Params> registerDomain(const AaMessage& request);
    bool initDomain(u32 domain, const Params& defaults);
    void loadFileValues(u32 domain, u32 first);
    void updateDomainFromStorage(u32 domain, TAaSysComSicad slave);

    // Handlers/Reads.cpp
    void handleMasterIndReq(AaMessage& request);
    void handleRegisteredDomainsReq(AaMessage& request);
    void handleGetParamsReq(AaMessage& request);
    void handleExtGetReq(AaMessage& request);
    void handleNonDefaultGetReq(AaMessage& request);

    // Handlers/Sets.cpp
    void handleSetParamsReq(AaMessage& request);
    void handleSyncNodeParamsReq(AaMessage& request);
    void handleExtSetReq(AaMessage& request);
    bool set(const AaMessage& request);
    bool change(u32 variant, u32 mask, u32 domain, const Params& params, const ValueSource& source);

    const TAaSysComSicad address_;
    Runtime::Storage store_;
    Flash::Storage persistent_, oneReset_;
    Proxy::RadProxy proxy_{store_};
    // Slaves and domains that were registered by indication and asked for their values.
    std::set<std::pair<TAaSysComSicad, u32>> asked_;
};

} // namespace AaConfig::Rad
