#include "AaAssert.h"
#include "AaConfigRad.h"
#include "AaFormerProgram.h"
#include "AaNodeStatus.h"
#include "AaProPrint.h"
#include "AaSem.h"
#include "AaSharedObject.h"
#include "AaStartupMode.h"
#include <cstddef>
#include <cstring>

namespace {
constexpr char objectName[] = "AAPRO_SUPERVISION_INFO_SHM";
constexpr char lockName[] = "qox.service.aapro.supervision.nodestatus.access";
constexpr u32 radRebootDisable = aaRadKey("ERadQox_AaProWDRebootDisable");

struct SAaProSupervisionInfoShared {
    u64 nodeStatus; // number of events that made the node unhealthy
    u32 reserved8;
    u32 criticalProcessExited;
    u32 watchDogSupported;
    u32 reserved20;
    char name[15]; // of the first critical process
    char padding39;
    u32 coreDumpStatus;
    u32 padding44;
    u64 coreDumpTimeStamp;
    AaNodeLockHolder holder;
};
static_assert(offsetof(SAaProSupervisionInfoShared, name) == 24 &&
                  offsetof(SAaProSupervisionInfoShared, coreDumpStatus) == 40 &&
                  offsetof(SAaProSupervisionInfoShared, holder) == 56,
              "shared by all processes of the node");

SAaSem* supervisionNodeStatusSemPtr = nullptr;
SAaProSupervisionInfoShared* supervisionInfoShared = nullptr;

// Calls change for the shared object with the node lock held. Does nothing if the object is not mapped.
template <class Change>
void change(Change&& change)
{
    if (!supervisionInfoShared)
        return;
    AaNodeLock held(supervisionNodeStatusSemPtr, &supervisionInfoShared->holder);
    change(*supervisionInfoShared);
}

template <class T>
T read(T SAaProSupervisionInfoShared::*field)
{
    return supervisionInfoShared ? __atomic_load_n(&(supervisionInfoShared->*field), __ATOMIC_ACQUIRE) : 0;
}
} // namespace

void aaNodeStatusCreate()
{
    AaSemUnlink(lockName);
    AA_ASSERT(aaCreateSharedObject(objectName, sizeof(SAaProSupervisionInfoShared)));
    aaNodeStatusMap();
    AaProEuSupervisionStatusReset();
}

void aaNodeStatusMap()
{
    if (!supervisionNodeStatusSemPtr)
        AaSemCreateNamedC(&supervisionNodeStatusSemPtr, lockName, 1);
    AA_ASSERT(aaMapSharedObject(supervisionInfoShared, objectName));
    aaDisownNodeLock(supervisionInfoShared->holder);
}

void aaNodeStatusRemove()
{
    CleanUpShm(objectName);
    AaSemUnlink(lockName);
}

void aaNodeStatusAdd(i32 events)
{
    change([events](auto& info) {
        if (events > 0 || info.nodeStatus > 0)
            info.nodeStatus += u64(i64(events));
    });
}

std::string aaNodeStatusCriticalExit(const char* name)
{
    std::string first;
    change([&](auto& info) {
        if (info.criticalProcessExited) {
            first.assign(info.name, strnlen(info.name, sizeof info.name));
            return;
        }
        info.criticalProcessExited = 1;
        strncpy(info.name, name, sizeof info.name - 1);
        info.name[sizeof info.name - 1] = 0;
    });
    return first;
}

bool aaNodeStatusWatchdogOn()
{
    return read(&SAaProSupervisionInfoShared::watchDogSupported) == 1;
}

void aaNodeStatusWatchdogSet(bool on)
{
    change([on](auto& info) { info.watchDogSupported = on; });
}

u32 AaProEuSupervisionStatus(void)
{
    return read(&SAaProSupervisionInfoShared::nodeStatus) > 0;
}

u32 AaProEuSupervisionNodePollStatus(void)
{
    if (read(&SAaProSupervisionInfoShared::nodeStatus) == 0)
        return 0;
    return read(&SAaProSupervisionInfoShared::criticalProcessExited) == 1 ? 1 : 2;
}

void AaProEuSupervisionSetNodeStatus(u32 critical)
{
    const bool rebootFollows =
        critical && !AaStartupRatModeEnabled() && AaConfigRadGetValue(radRebootDisable) == 0;
    u64 status = 0;
    u32 before = 0;
    change([&](auto& info) {
        status = info.nodeStatus;
        before = info.criticalProcessExited;
        if (before == 0)
            info.criticalProcessExited = critical;
        if (!rebootFollows)
            ++info.nodeStatus;
    });
    print.inf("%s: Set node status, nodeStatus=%lu, current criticalProcessExited = %u, expected "
              "criticalProcessExited = %u",
              __func__, status, before, critical);
}

void AaProEuSupervisionStatusReset(void)
{
    change([](auto& info) {
        info.nodeStatus = 0;
        info.reserved8 = 0;
        info.criticalProcessExited = 0;
        info.watchDogSupported = 1;
        info.reserved20 = 1;
        info.coreDumpStatus = EAaProCoreDumpStatus_None;
        info.coreDumpTimeStamp = 0;
    });
}

void AaProEuSupervisionCoreDumpStartSet(void)
{
    change([](auto& info) { info.coreDumpStatus = EAaProCoreDumpStatus_Started; });
    print.inf("%s: Started waiting for core dump.", __func__);
}

void AaProEuSupervisionCoreDumpStopSet(void)
{
    change([](auto& info) { info.coreDumpStatus = EAaProCoreDumpStatus_Completed; });
    print.inf("%s: Core dump completed. Continue handling application crash.", __func__);
}

u32 AaProEuSupervisionCoreDumpStatusGet(void)
{
    return read(&SAaProSupervisionInfoShared::coreDumpStatus);
}

void AaProEuSupervisionCoreDumpTimeStampSet(u64 time)
{
    print.inf("%s: Setting core dump start time.", __func__);
    change([time](auto& info) { info.coreDumpTimeStamp = time; });
}

u64 AaProEuSupervisionCoreDumpTimeStampGet(void)
{
    return read(&SAaProSupervisionInfoShared::coreDumpTimeStamp);
}
