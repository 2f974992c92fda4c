// One process alone: no R&D master keeps the values of several processes and nodes in step. A domain counts
// as synchronised as soon as it is registered.
#include "AaConfigRadInternal.h"
#include "AaConfigTag.h"

#define WEAK __attribute__((weak))

WEAK void AaConfigRadRegisterDomainToMaster(u32 domain)
{
    char tag[80];
    AaConfigRadGetDomainSynchedTagString(tag, sizeof tag, domain);
    AaConfigTagSetU32(tag, 1);
}
WEAK void AaConfigRadUnRegisterDomainFromMaster(u32 domain)
{
    char tag[80];
    AaConfigRadGetDomainSynchedTagString(tag, sizeof tag, domain);
    AaConfigTagDelete(tag);
}
WEAK void (*aaConfigRadRegisterDomainToMaster)(u32) = AaConfigRadRegisterDomainToMaster;
WEAK void (*aaConfigRadUnRegisterDomainFromMaster)(u32) = AaConfigRadUnRegisterDomainFromMaster;
WEAK void AaConfigRadSlaveEeStartup(void) {}
WEAK void AaConfigRadSlaveEeShutdown(void) {}
WEAK void AaConfigRadSlavePrepareShutdown(void) {}
WEAK void (*aaConfigRadSlaveEeStartup)(void) = AaConfigRadSlaveEeStartup;
WEAK void (*aaConfigRadSlaveEeShutdown)(void) = AaConfigRadSlaveEeShutdown;
WEAK void (*aaConfigRadSlavePrepareShutdown)(void) = AaConfigRadSlavePrepareShutdown;
WEAK void aaConfigRadMasterStart()
{
    AaConfigTagPublicSetU32("qox.service.aaconfig.rad.master.online", 1);
}
WEAK void AaConfigRadPersistentMemory(u32) {}
WEAK void AaConfigRadAddShellCommands(void) {}
