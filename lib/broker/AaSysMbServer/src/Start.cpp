// Start and stop of the broker server in the CE of the master node.
#include "AaConfigTag.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaSysMbInfo.h"
#include "AaSysMbServer.h"
#include "AaTagNames.h"
#include "Server.h"
#include <atomic>
#include <cstring>

namespace {

// Starts the broker server's EU, but only on the node that SysCom reports as master.
// AaSysMbServerInit registers one observer for the tags of the own and the master node id. Once
// both have arrived, a timer runs startServer, which creates the EU with serverEu. The EU stops
// the observation, waits for SysCom and then serves until its run ends. AaSysMbServerExit
// withdraws the observers and, on the master, marks the server offline.
constexpr const char* nodeTags[] = {aaTagOwnNid, aaTagMasterNid};

void nodeTagObserver(const char* name, const void* value, u32 length);

void stopObserving()
{
    for (const char* tag : nodeTags)
        AaConfigTagUnregister(tag, nodeTagObserver);
}

u32 serverEu(void*)
{
    constexpr auto* function = "AaSysMbServer";
    stopObserving();
    // Posting right after the wait hands the semaphore on, so it works as a gate that others can
    // pass as well.
    AaSemWait(aaSysMbSysComReadySem);
    AaSemPost(aaSysMbSysComReadySem);
    if (const TAaSysComCpid cpid = AaSysComEuUserRegister(AASYSMB_SERVER_CPID); cpid != AASYSMB_SERVER_CPID) {
        print.err("%s: Registered cpid=0x%04X is invalid. AaSysMbServer not started.", function, cpid);
        // A wrong cpid other than 0 is still a registration and has to be given back.
        if (cpid != 0)
            AaSysComUserDeregister(cpid);
        return 1;
    }
    aaSysMbServerThreadRegisteredToSyscom = 1;
    AaMbServer().run();
    return 0;
}

u32 startServer(void*)
{
    TAaProEuId eu;
    const u32 result = AaSysComEuCreateAndStart(&eu, "AaSysMbServer", serverEu, 2048, 5, nullptr, 0);
    if (result == EAaProEuRetVal_NoError)
        print.inf("%s: AaSysMbServer thread started successfully.", "AaSysMbServerStart");
    else
        print.err("%s: Unable to start AaSysMbServer thread, return value = %d", "AaSysMbServerStart",
                  result);
    return result;
}

// Observers run under the tag lock, so this happens once. A timer starts the EU without the lock.
void startOnMasterNode()
{
    static bool tried;
    if (tried || AaSysComGetIsMasterNode() != 1 || !aaSysMbSysComReadySem)
        return;
    TAaSysTimerId timer;
    // Only a created timer sets tried. After a failure, the next change of either tag tries again.
    tried = AaSysTimercCreate(&timer, 0, 0, 2, startServer, nullptr, 0) == EAaSysTimeRetVal_NoError;
}

void nodeTagObserver(const char* name, const void* value, u32 length)
{
    constexpr auto* function = "AaSysMbServerConfigListener";
    static bool seen[std::size(nodeTags)];
    if (!name || !value || length == 0) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%u)",
                  function, static_cast<const void*>(name), value, length);
        return;
    }
    const auto* tag = std::find_if(std::begin(nodeTags), std::end(nodeTags),
                                   [name](const char* known) { return strcmp(name, known) == 0; });
    if (tag == std::end(nodeTags) || length != sizeof(TAaSysComNid)) {
        print.wrn("%s: Invalid tag received, name=%s size=%u, ignored", function, name, length);
        return;
    }
    seen[tag - nodeTags] = true;
    if (seen[0] && seen[1])
        startOnMasterNode();
}

} // namespace

void AaSysMbServerInit(void)
{
    for (const char* tag : nodeTags)
        AaConfigTagRegister(tag, nodeTagObserver);
}

void AaSysMbServerExit(void)
{
    stopObserving();
    // The server's EU runs until SysCom ends it, and frees its data itself.
    SAaSysMbLocalInfo* info = localSysMbInfo;
    // Two ids that are both 0 would compare equal, hence the separate test. A node that is not the
    // master leaves the flag alone.
    if (info && info->masterNid != 0 && info->masterNid == info->ownNid)
        std::atomic_ref(info->serverOnline) = 0;
}
