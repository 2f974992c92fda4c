// Starts and stops all parts of the configuration service in a process.
#include "AaConfigRadInternal.h"
#include "AaConfigRadMaster.h"
#include "AaConfigRadSlave.h"
#include "AaConfigRadSubscriptions.h"
#include "AaConfigReadiness.h"
#include "AaConfigSharedPaths.h"
#include "AaConfigSvcRegistry.h"
#include "AaConfigTag.h"
#include "AaConfigTagFiles.h"
#include "AaPro.h"
#include "Print.h"

u32 AaConfigCeStartup(void)
{
    print.inf("%s: ", __func__);
    for (const SharedPath& shared : sharedPaths)
        *shared.path = initConfigFilePath(shared.object, shared.tag, shared.ceDefault);
    printConfigFilesPaths();
    if (pcfFilePath && pcfFilePath[0])
        aaConfigTagReadPcfFile(pcfFilePath);
    aaConfigCreateReadiness();
    AaConfigRadCeStartup();
    return 0;
}

u32 AaConfigEeStartup(u32 maxRadDomainCount)
{
    char eeName[AAPRO_EE_NAME_LENGTH] = "";
    AaProEeGetNameCurrent(eeName, sizeof eeName);
    print.inf("%s: eeName = '%s'", __func__, eeName);
    aaConfigCreateReadiness();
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

EAaConfigRet AaConfigRadCeStartup(void)
{
    aaConfigRadShellCeStartup();
    aaConfigRadMasterStart();
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadEeStartup(void)
{
    aaConfigRadSubscriptionsStart();
    aaConfigRad_InitiazeCallbacks();
    aaConfigRadSlaveEeStartup();
    aaConfigRadWatchFiles();
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadPrepareShutdown(void)
{
    aaConfigRadSlavePrepareShutdown();
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigRadEeShutdown(void)
{
    aaConfigRadUnwatchFiles();
    aaConfigRad_DestroyCallbacks();
    aaConfigRadSlaveEeShutdown();
    return EAaConfigRet_Ok;
}
