/*
 * Creates, maps and removes the named shared memory objects that hold a node's settings, CPID
 * table, names, owner marks and lock holders. The CE side creates and fills them. An EE maps the
 * same names and reads the table size from the info object, so it can only start after the CE.
 * Each step goes through report(), and the first failure ends the start with false. The exit of an
 * EE clears the pointers of its process, while the exit of the CE cleans up the named objects.
 */
#include "AaFormerProgram.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "AaSysComStart.h"
#include "Print.h"
#include <algorithm>

namespace {

constexpr const char* infoObject = "AASYSCOM_SHMEM_CTRL";
constexpr const char* cpidObject = "AASYSCOM_SHMEM_PIDP";
constexpr const char* nameObject = "AASYSCOM_SHMEM_PIDP_EXTRA";
constexpr const char* ownerObject = "AASYSCOM_SHMEM_PIDP_OWNER";
constexpr const char* lockObject = "AASYSCOM_SHMEM_LOCKS";

// Hands the result through, so that a step can be run, tested and reported inside one condition.
// As the callers join the steps with ||, nothing after the first failure runs and only that
// failure is printed.
bool report(bool good, const char* text)
{
    if (!good)
        print.err("%s", text);
    return good;
}

} // namespace

bool aaSysComRegistryInitCe(u32 maxCpids, u32 gwPriority, u32 gwStackSize)
{
    // 0 becomes 1 and anything above 65,536 becomes 65,536, so the tables below have at least one
    // entry.
    maxCpids = std::clamp(maxCpids, 1u, 0x10000u); // a CPID has 16 bits
    auto& shared = aaSysComShared;
    // The CE may start SysCom again in the same process: it then works on the new objects.
    shared.cpids = nullptr;
    shared.names = nullptr;
    shared.owners = nullptr;
    shared.info = nullptr;
    shared.holders = nullptr;

    // The info object and the CPID table are filled through these local pointers. shared.cpids and
    // shared.info stay null until all five objects are mapped, and also after a failure.
    std::atomic<SAaSysComInfo*> info{nullptr};
    std::atomic<std::atomic<u32>*> cpids{nullptr};
    if (!report(aaCreateSharedObject(infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInit() failed, shared memory not created (ctrlSegId).") ||
        !report(aaMapSharedObject(info, infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInit() failed, aaSysComInfo shared memory open failed."))
        return false;
    info.load()->maxCpids = maxCpids;
    info.load()->gwPriority = gwPriority;
    info.load()->gwStackSize = gwStackSize;

    if (!report(aaCreateSharedObject(cpidObject, maxCpids * sizeof(u32)),
                "AaSysComInit() failed, shared memory not created (pidpSeg).") ||
        !report(aaMapSharedObject(cpids, cpidObject, maxCpids * sizeof(u32)),
                "AaSysComInit() failed, shared memory attach (pidp)."))
        return false;
    // Each entry gets its free mark before the table is published in shared.cpids.
    for (u32 cpid = 0; cpid < maxCpids; ++cpid)
        cpids.load()[cpid] = aaSysComCpidFree;

    if (!report(aaCreateSharedObject(nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                    aaCreateSharedObject(ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                    aaCreateSharedObject(lockObject, sizeof(AaSysComLockHolders)),
                "AaSysComInit() failed, shared memory not created (pidpExtraSeg).") ||
        !report(aaMapSharedObject(shared.names, nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                    aaMapSharedObject(shared.owners, ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                    aaMapSharedObject(shared.holders, lockObject, sizeof(AaSysComLockHolders)),
                "AaSysComInit() failed, shared memory attach (pidpExtra)."))
        return false;
    shared.cpids = cpids.load();
    shared.info = info.load();
    return true;
}

bool aaSysComRegistryInitEe()
{
    auto& shared = aaSysComShared;
    if (!report(aaMapSharedObject(shared.info, infoObject, sizeof(SAaSysComInfo)),
                "AaSysComInitEe() shared memory attach failed (ctrlSegId)."))
        return false;
    // The info object must be mapped first, because the sizes of the tables depend on the number
    // that the CE stored there.
    const size_t maxCpids = aaSysComInfo()->maxCpids;
    if (!report(aaMapSharedObject(shared.cpids, cpidObject, maxCpids * sizeof(u32)),
                "AaSysComInitEe() shared memory attach failed (pidpSegId).") ||
        !report(aaMapSharedObject(shared.names, nameObject, maxCpids * sizeof(AaSysComNameSlot)) &&
                    aaMapSharedObject(shared.owners, ownerObject, maxCpids * sizeof(AaSysComOwnerMark)) &&
                    aaMapSharedObject(shared.holders, lockObject, sizeof(AaSysComLockHolders)),
                "AaSysComInitEe() shared memory attach failed (pidpExtraSegId)."))
        return false;
    // Both locks lie in the holders object, so this has to follow its mapping.
    aaDisownNodeLock(shared.holders.load()->registry);
    aaDisownNodeLock(shared.holders.load()->errorList);
    return true;
}

void aaSysComRegistryExitCe()
{
    // This list must name each object that aaSysComRegistryInitCe() creates.
    for (const char* name : {cpidObject, nameObject, ownerObject, lockObject, infoObject})
        CleanUpShm(name);
}

// Clears only the pointers of this process; the named objects stay for the other processes of the
// node.
void aaSysComRegistryExitEe()
{
    auto& shared = aaSysComShared;
    shared.cpids = nullptr;
    shared.names = nullptr;
    shared.owners = nullptr;
    shared.holders = nullptr;
    shared.info = nullptr;
}
