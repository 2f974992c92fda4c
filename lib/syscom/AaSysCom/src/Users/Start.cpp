#include "AaSysComStart.h"
#include "SharedObject.h"
#include "SysComLog.h"
#include <algorithm>

namespace {

constexpr const char* infoObject = "AASYSCOM_SHMEM_CTRL";
constexpr const char* cpidObject = "AASYSCOM_SHMEM_PIDP";
constexpr const char* nameObject = "AASYSCOM_SHMEM_PIDP_EXTRA";
constexpr const char* ownerObject = "AASYSCOM_SHMEM_PIDP_OWNER";
constexpr const char* lockObject = "AASYSCOM_SHMEM_LOCKS";

bool report(bool good, const char* text)
{
    if (!good)
        AaSysLogPrintE(Err, sysComFeature, "%s", text);
    return good;
}

} // namespace

bool aaSysComRegistryInitCe(u32 maxCpids, u32 gwPriority, u32 gwStackSize)
{
    maxCpids = std::clamp(maxCpids, 1u, 0x10000u); // a CPID has 16 bits
    auto& shared = aaSysComShared;
    // The CE may start SysCom again in the same process: it then works on the new objects.
    shared.cpids = nullptr;
    shared.names = nullptr;
    shared.owners = nullptr;
    shared.info = nullptr;
    shared.holders = nullptr;

    std::atomic<SAaSysComInfo*> info{nullptr};
    std::atomic<u32*> cpids{nullptr};
    if (!report(sysComCreateObject(infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInit() failed, shared memory not created (ctrlSegId).") ||
        !report(sysComMapObject(info, infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInit() failed, aaSysComInfo shared memory open failed."))
        return false;
    info.load()->maxCpids = maxCpids;
    info.load()->gwPriority = gwPriority;
    info.load()->gwStackSize = gwStackSize;

    if (!report(sysComCreateObject(cpidObject, maxCpids * sizeof(u32)),
                "AaSysComInit() failed, shared memory not created (pidpSeg).") ||
        !report(sysComMapObject(cpids, cpidObject, maxCpids * sizeof(u32)),
                "AaSysComInit() failed, shared memory attach (pidp)."))
        return false;
    std::fill_n(cpids.load(), maxCpids, aaSysComCpidFree);

    if (!report(sysComCreateObject(nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                    sysComCreateObject(ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                    sysComCreateObject(lockObject, sizeof(AaSysComLockHolders)),
                "AaSysComInit() failed, shared memory not created (pidpExtraSeg).") ||
        !report(sysComMapObject(shared.names, nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                    sysComMapObject(shared.owners, ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                    sysComMapObject(shared.holders, lockObject, sizeof(AaSysComLockHolders)),
                "AaSysComInit() failed, shared memory attach (pidpExtra)."))
        return false;
    shared.cpids = cpids.load();
    shared.info = info.load();
    return true;
}

bool aaSysComRegistryInitEe()
{
    auto& shared = aaSysComShared;
    if (!report(sysComMapObject(shared.info, infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInitEe() shared memory attach failed (ctrlSegId)."))
        return false;
    const size_t maxCpids = aaSysComInfo()->maxCpids;
    return report(sysComMapObject(shared.cpids, cpidObject, maxCpids * sizeof(u32)),
                  "AaSysComInitEe() shared memory attach failed (pidpSegId).") &&
           report(sysComMapObject(shared.names, nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                      sysComMapObject(shared.owners, ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                      sysComMapObject(shared.holders, lockObject, sizeof(AaSysComLockHolders)),
                  "AaSysComInitEe() shared memory attach failed (pidpExtraSegId).");
}

void aaSysComRegistryExitCe()
{
    for (const char* name : {cpidObject, nameObject, ownerObject, lockObject, infoObject})
        CleanUpShm(name);
}

void aaSysComRegistryExitEe()
{
    auto& shared = aaSysComShared;
    shared.cpids = nullptr;
    shared.names = nullptr;
    shared.owners = nullptr;
    shared.holders = nullptr;
    shared.info = nullptr;
}
