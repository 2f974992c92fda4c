// The configuration service's place in the start and stop of a process, and the readiness semaphores.
#include "AaConfig.h"
#include "AaConfigFiles.h"
#include "AaConfigRad.h"
#include "AaConfigSvcRegistry.h"
#include "AaConfigTag.h"
#include "AaConfigTagFiles.h"
#include "AaPro.h"
#include "AaSem.h"
#include "AaTagNames.h"
#include "Print.h"
#include "SharedPaths.h"
#include <cstring>
#include <string_view>

SAaSem* AaConfigMasterNidSem = nullptr;
SAaSem* AaConfigOwnNidSem = nullptr;
SAaSem* AaConfigDynCpidSem = nullptr;
SAaSem* AaConfigMbServerSem = nullptr;
SAaSem* AaConfigMblocalSem = nullptr;

namespace {

struct Readiness {
    const char* tag;
    SAaSem** semaphore;
    u32 length; // of a value that counts when it is not 0; 0: any value counts
};
const Readiness readiness[] = {
    {aaTagMasterNid, &AaConfigMasterNidSem, sizeof(u16)},
    {aaTagSysComRemoteReady, &AaConfigOwnNidSem, 0},
    {aaTagSysComRegisterDynamicReady, &AaConfigDynCpidSem, 0},
    {aaTagBrokerServerOnline, &AaConfigMbServerSem, sizeof(u32)},
    {aaTagBrokerLocalOnline, &AaConfigMblocalSem, 0},
};

// Both starts run in the CE: the observer goes with the semaphore, or every set would post twice.
void createReadinessSemaphores()
{
    for (const Readiness& ready : readiness)
        if (!*ready.semaphore) {
            AaSemCreateC(ready.semaphore, 0);
            AaConfigTagRegister(ready.tag, AaConfigTagListener);
        }
}

} // namespace

u32 AaConfigTagDataIsValid(const char* name, const void* value, u32 length)
{
    if (name && value && length)
        return 1;
    print.err("%s: Invalid config tag arguments: name=%p value=%p length=%d", __func__, name, value, length);
    return 0;
}

void AaConfigTagListener(const char* name, const void* value, u32 length)
{
    if (!AaConfigTagDataIsValid(name, value, length))
        return;
    for (const Readiness& ready : readiness) {
        if (std::string_view(name) != ready.tag || (ready.length && ready.length != length))
            continue;
        u32 word = 0;
        std::memcpy(&word, value, ready.length);
        if (*ready.semaphore && (word || !ready.length))
            AaSemPost(*ready.semaphore);
        return;
    }
    print.wrn("%s: Unknown tag name received from AaConfig %s", __func__, name);
}

u32 AaConfigCeStartup(void)
{
    print.inf("%s: ", __func__);
    for (const SharedPath& shared : sharedPaths)
        *shared.path = initConfigFilePath(shared.object, shared.tag, shared.ceDefault);
    printConfigFilesPaths();
    if (pcfFilePath && pcfFilePath[0])
        aaConfigTagReadPcfFile(pcfFilePath);
    createReadinessSemaphores();
    AaConfigRadCeStartup();
    return 0;
}

u32 AaConfigEeStartup(u32 maxRadDomainCount)
{
    char eeName[AAPRO_EE_NAME_LENGTH] = "";
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.inf("%s: eeName = '%s'", __func__, eeName);
    createReadinessSemaphores();
    AaConfigRadSetMaxDomainCount(maxRadDomainCount);
    AaConfigRadEeStartup();
    AaConfigSvcEeStartup();
    return 0;
}

u32 AaConfigEeShutdown(void)
{
    AaConfigSvcEeShutdown();
    AaConfigRadEeShutdown();
    AaConfigTagEeShutdown();
    return 0;
}

u32 AaConfigCeShutdown(void)
{
    AaConfigTagCeShutdown();
    removeSharedPaths();
    return 0;
}
