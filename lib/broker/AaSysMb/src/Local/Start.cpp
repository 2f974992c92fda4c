// Start and stop of the local broker in the CE.
#include "AaConfigTag.h"
#include "AaServiceEu.h"
#include "AaSharedObject.h"
#include "AaSysMbInfo.h"
#include "AaTagNames.h"
#include "LocalBroker.h"
#include "Print.h"
#include "Subscribers.h"
#include <cstring>
#include <unistd.h>

// Created by the first AaSysMbLocalInit and kept through AaSysMbLocalExit, so a later start uses
// it again.
SAaSem* aaSysMbSysComReadySem = nullptr;
std::atomic<u32> aaSysMbServerThreadRegisteredToSyscom;

namespace {

// Start and stop walk this one list, so a tag added here is both registered and unregistered.
constexpr const char* nodeTags[] = {aaTagBrokerLocalOnline, aaTagOwnNid, aaTagMasterNid};

// Called by AaConfig for aaTagSysComOnline. Only a nonzero u32 under that name posts the
// semaphore; other input leaves a line in the log and changes nothing.
void sysComReady(const char* name, const void* value, u32 length)
{
    constexpr auto* function = "AaSysMbSysComReadyListener";
    u32 online = 0;
    if (!name || !value || length == 0) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  function, static_cast<const void*>(name), value, length);
    } else if (strcmp(name, aaTagSysComOnline) != 0) {
        print.wrn("%s: Unknown tag name received from AaConfig %s", function, name);
    } else if (length != sizeof online) {
        // The length is checked before the copy in the next branch, which takes sizeof online
        // bytes from value whatever length says.
        print.wrn("%s: %s tag length %u is not the expected %zu (sizeof(u32))", function, name, length,
                  sizeof online);
    } else if (memcpy(&online, value, sizeof online); online != 0) {
        AaSemPost(aaSysMbSysComReadySem);
    } else {
        print.wrn("%s: %s tag value should not be %u", function, name, online);
    }
}

void serve()
{
    // The broker is a temporary of this statement, so its publications and subscriptions last
    // exactly as long as run() does.
    AaMbLocalBroker().run();
}

constinit AaServiceEu brokerEu({"AaSysMbLocal", {AASYSMB_LOCAL_CPID}, 2048, 5}, serve);

bool createInfo()
{
    constexpr auto* function = "AaSysMbLocalStart";
    // If the subscriber table can't be created, the info object isn't attempted either.
    if (!aaMbSubscribersCreate() || !aaCreateSharedObject(aaMbInfoName, sizeof(SAaSysMbLocalInfo))) {
        print.wrn("%s: CreateShmObj returned error for '%s'", function, aaMbInfoName);
        return false;
    }
    // Drops a pointer from an earlier start, so that nobody takes the old mapping for the new
    // object.
    localSysMbInfo = nullptr;
    if (!aaMapSharedObject(localSysMbInfo, aaMbInfoName)) {
        print.err("%s: Memory allocation failed! SysMb initialization failed!", function);
        CleanUpShm(aaMbInfoName);
        return false;
    }
    return true;
}

// SysCom is already up, because it starts before the broker.
void startBroker()
{
    const AaServiceEu::Start result = brokerEu.start();
    if (result == AaServiceEu::Start::NoCpid)
        print.err("%s: Registering Local Message Broker to SysCom not successful, Local Message broker "
                  "not started!",
                  "AaSysMbLocal");
    // Without a running broker, neither the shared info nor the tag may say that it is online.
    if (result != AaServiceEu::Start::Running)
        return;
    print.inf("%s: AaSysMbLocal started (sicad=0x%08X)", "AaSysMbLocal",
              AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL));
    // Set before the tag, so that whoever reacts to the tag already finds the broker online in the
    // shared info.
    std::atomic_ref(localSysMbInfo->localOnline) = 1;
    AaConfigTagSetU32(aaTagBrokerLocalOnline, 1);
}

} // namespace

void AaSysMbLocalInit(void)
{
    // The listener registered next posts this semaphore, so it has to exist by then.
    if (!aaSysMbSysComReadySem)
        AaSemCreateC(&aaSysMbSysComReadySem, 0);
    AaConfigTagRegister(aaTagSysComOnline, sysComReady);
    const bool ready = createInfo();
    // Registered even if createInfo failed, which matches AaSysMbLocalExit: it unregisters them
    // without asking how the start went.
    for (const char* tag : nodeTags)
        AaConfigTagRegister(tag, AaSysMbLocalConfigListener);
    if (ready)
        startBroker();
}

void AaSysMbLocalExit(void)
{
    // The listeners go first, so that tag changes no longer call in while the state behind them is
    // taken down.
    for (const char* tag : nodeTags)
        AaConfigTagUnregister(tag, AaSysMbLocalConfigListener);
    AaConfigTagUnregister(aaTagSysComOnline, sysComReady);
    aaMbForgetNodes();
    aaMbSubscribersRemove();
    // The broker's EU runs until SysCom ends it, and frees its storage itself.
    if (SAaSysMbLocalInfo* info = localSysMbInfo) {
        // New readers find null from here on, while the local copy still reaches the object to
        // mark broker and server as offline.
        localSysMbInfo = nullptr;
        std::atomic_ref(info->localOnline) = 0;
        std::atomic_ref(info->serverOnline) = 0;
        std::atomic_ref(info->masterNid) = 0;
        std::atomic_ref(info->ownNid) = 0;
    }
}
