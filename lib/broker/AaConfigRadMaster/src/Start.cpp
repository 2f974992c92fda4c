// Starts the master. The first EU finds out whether this is the master node. If so, it starts the master or,
// if a tag disables the master, a proxy, which holds the master's address until a master announces itself.
#include "AaConfigRadMaster.h"
#include "AaConfigReadiness.h"
#include "AaConfigTag.h"
#include "AaSysComServer.h"
#include "AaSysMb.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Logs.h"
#include "Print.h"
#include "RadMaster.h"

using namespace AaConfig::Rad;

namespace {

constexpr char disabledTag[] = "qox.service.aaconfig.rad.master.disabled";
constexpr char onlineTag[] = "qox.service.aaconfig.rad.master.online";
constexpr u32 stackSize = 2048, masterStackSize = 15000;
constexpr TAaProEuPriority priority = 14;

TAaSysComSicad masterAddress()
{
    return AaSysComSicadGet(AACONFIG_RAD_MASTER_CPID, AaSysComGetOwnNid());
}

u32 AaConfigRadMaster(void*)
{
    if (!AaSysComEuUserRegister(AACONFIG_RAD_MASTER_CPID)) {
        print.err("%s: startup failed. Registering to SysCom failed.", __func__);
        return 0;
    }
    print.dbg("%s: registered to AaSysCom", __func__);
    static RadMaster* const radMaster_p = new RadMaster(masterAddress()); // snapshots may read it at any time
    Logging::watchChangeLogSize();
    if (!radMaster_p->handleMasterStartUp()) {
        print.err("%s: handleMasterStartUp() failed!", __func__);
        AaSysComUserDeregister(AACONFIG_RAD_MASTER_CPID);
        return 0;
    }
    Logging::watchNonDefaultLogSize(radMaster_p->store());
    print.inf("%s: started!", __func__);
    if (AaConfigTagPublicSetU32(onlineTag, 1))
        print.wrn("%s: Failed to set config-tag AACONFIG_TAG_RADMASTER_ONLINE!", __func__);
    radMaster_p->serve();
    return 0;
}

// Returns 0 if the master could not be started.
TAaProEuId startMaster()
{
    TAaProEuId euId = 0;
    return AaSysComEuCreateAndStart(&euId, "AaConfigRadMaster", AaConfigRadMaster, masterStackSize, priority,
                                    nullptr, 0)
               ? 0
               : euId;
}

bool takeMastersAddress(const char* function)
{
    if (!AaSysComEuUserRegister(AACONFIG_RAD_MASTER_CPID)) {
        print.err("%s: AaConfigRadMasterProxy: Could not register at SysCom - terminating", function);
        return false;
    }
    print.dbg("%s: AaConfigRadMasterProxy registered to SysCom - sicad == 0x%08X", function, masterAddress());
    if (AaSysMbSubscribe(AACONFIG_RAD_MASTER_IND_MSG, masterAddress(), EAaSysMbSubsMode_All,
                         EAaSysMbZone_Global)) {
        print.err("%s: Could not subscribe for AACONFIG_RAD_MASTER_IND_MSG - terminating", function);
        AaSysComUserDeregister(AACONFIG_RAD_MASTER_CPID);
        return false;
    }
    return true;
}

// Runs the proxy. Returns true when a master has announced itself, and false if the EU must end.
bool standInForMaster(const char* function)
{
    TAaSysComSicad announced = 0;
    const auto isMaster = [&] { return AaSysComSicadGetCpid(announced) == AACONFIG_RAD_MASTER_CPID; };
    const auto note = [&](AaMessage& indication) {
        announced = indication.sender();
        print.dbg("%s: received AACONFIG_RAD_MASTER_IND_MSG: 0x%08X", function, announced);
    };
    const auto tell = [&](AaMessage& request) {
        if (!announced)
            return;
        if (request.createReply(AACONFIG_RAD_MASTER_IND_MSG, 0).send(announced))
            print.dbg("%s: sent AACONFIG_RAD_MASTER_IND_MSG: 0x%08X to 0x%08X", function, announced,
                      request.sender());
        else
            print.err("%s: Could not create AACONFIG_RAD_MASTER_IND_MSG message for sicad 0x%08X", function,
                      request.sender());
    };
    AaServer server(print, function,
                    {{AACONFIG_RAD_MASTER_IND_MSG, 0, note}, {AACONFIG_RAD_MASTER_IND_REQ_MSG, 0, tell}});
    server.onUnknown = [=](AaMessage& message) {
        print.inf("%s: received unsupported message 0x%08X", function, message.id());
    };
    while (!isMaster())
        if (!server.serve(AASYSCOM_WAIT_FOREVER))
            return false;
    print.inf("%s: received AACONFIG_RAD_MASTER_IND_MSG: 0x%08X - Starting RadMaster", function, announced);
    return true;
}

u32 AaConfigRadMasterProxy(void*)
{
    const char* state = "AaConfigRadMasterProxy is up and running";
    while (takeMastersAddress(__func__)) {
        print.inf("%s: %s", __func__, state);
        if (!standInForMaster(__func__))
            break;
        AaSysMbUnsubscribe(AACONFIG_RAD_MASTER_IND_MSG, masterAddress(), EAaSysMbZone_Global);
        AaSysComUserDeregister(AACONFIG_RAD_MASTER_CPID);
        if (const TAaProEuId euId = startMaster()) {
            print.inf("%s: RadMaster started, EU-ID is 0x%08X - RadMasterProxy is now terminating", __func__,
                      euId);
            break;
        }
        print.err("%s: RadMaster startup failed - now attempting to reanimate RadMasterProxy", __func__);
        state = "RadMaster startup failed - RadMasterProxy is up again";
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds); // the broker sends the kept indication again at once
    }
    return 0;
}

void awaitNodeId(const char* function, const char* name, SAaSem* readiness, const char* tag)
{
    startPrint.inf("%s: waiting on %s", function, name);
    aaConfigAwait(readiness);
    u16 nid = 0;
    AaConfigTagGetU16(tag, &nid);
    startPrint.inf("%s: %s = 0x%04x", function, name, nid);
}

u32 AaConfigRadMasterStarter(void* startupProxy)
{
    awaitNodeId(__func__, "OWNNID", AaConfigOwnNidSem, aaTagOwnNid);
    awaitNodeId(__func__, "MASTERNID", AaConfigMasterNidSem, aaTagMasterNid);
    startPrint.inf("%s: waiting on SYSMB", __func__);
    aaConfigAwait(AaConfigMbServerSem);
    startPrint.inf("%s: SysMb server is online", __func__);
    if (!AaSysComGetIsMasterNode()) {
        startPrint.inf("%s: slave node, skipping", __func__);
        return 0;
    }
    const bool isProxy = aaLoad<u32>(startupProxy);
    const char* name = isProxy ? "AaConfigRadMasterProxy" : "AaConfigRadMaster";
    TAaProEuId euId = 0;
    if (isProxy
            ? !AaSysComEuCreateAndStart(&euId, name, AaConfigRadMasterProxy, stackSize, priority, nullptr, 0)
            : startMaster() != 0)
        startPrint.dbg("%s: %s started", __func__, name);
    else
        startPrint.err("%s: %s startup failed", __func__, name);
    return 0;
}

} // namespace

void aaConfigRadMasterStart()
{
    constexpr char function[] = "AaConfigRadCeStartup";
    u32 disabled = 0;
    AaConfigTagGetU32(disabledTag, &disabled);
    const u32 startupProxy = disabled == 1;
    startPrint.dbg("%s: Start RadMasterStarter, startupProxy = %u", function, startupProxy);
    TAaProEuId euId = 0;
    if (AaProEuCreateAndStart(&euId, "AaConfigRadMasterStarter", AaConfigRadMasterStarter, stackSize,
                              priority, &startupProxy, sizeof startupProxy))
        startPrint.err("%s: AaConfigRadMasterStarter startup failed", function);
}
