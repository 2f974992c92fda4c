#include "SharedData.h"
#include "AaAssert.h"
#include "AaGuards.h"
#include "AaMem.h"
#include "AaPro.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "AaStartup.h"
#include <cstring>
#include <unistd.h>

namespace aaSysInfo {
namespace {

// When the owner of this lock died, nothing needs repair: a slot's pid is written first and cleared last, so
// a half-changed slot belongs to a dead process.
class SlotsLock {
public:
    explicit SlotsLock(SharedData& shared) : lock_(&shared.mutexProcInfo)
    {
        if (lock_.held())
            return;
        const int error = errno;
        if (isShuttingDown()) {
            print.inf("%s: shutdown is ongoing AaSysInfo mutex in shared memory was destroyed.",
                      "isMutexReturnCorrect");
            return;
        }
        print.err("mutex failed - mutexStatus=%d mutexPtr=%p owner=%d controlHeader=%u controlFooter=%u",
                  error, static_cast<void*>(&shared.mutexProcInfo), 0, shared.controlHeader,
                  shared.controlFooter);
        aaFail(0, "FAILED in pthread_mutex_lock(mutexCond)");
    }
    explicit operator bool() const { return lock_.held(); }

private:
    AaSharedLock lock_;
};

void clear(ProcessSlot& slot)
{
    slot.pss = 0;
    slot.isMeasuring = false;
    slot.stopEE = false;
    memset(slot.eeName, 0, sizeof slot.eeName);
    slot.evictedPid = 0;
    slot.pid = 0;
}

ProcessSlot* takeFreeSlot(SharedData& shared, u32 pid, const char* name)
{
    if (const SlotsLock lock(shared); lock)
        for (ProcessSlot& slot : shared.processSlots)
            if (!slot.pid && !slot.evictedPid) {
                slot.pid = pid;
                snprintf(slot.eeName, sizeof slot.eeName, "%s", name);
                return &slot;
            }
    return nullptr;
}

} // namespace

bool isShuttingDown()
{
    return AaProCeShutdownInProgressGet() || AaStartupGetEeShutdownSignalTriggered();
}

void SharedData::ring()
{
    ++bell;
    wakeWaiters(bell);
}

ProcessSlot* SharedData::reserveSlot(u32 pid, const char* name)
{
    ProcessSlot* slot = takeFreeSlot(*this, pid, name);
    if (!slot) { // many processes may have died since the last sample
        freeSlotsOfDeadProcesses();
        slot = takeFreeSlot(*this, pid, name);
    }
    if (slot)
        print.dbg("%s: sysInfoShared slot found id=%u", __func__, u32(slot - processSlots));
    else
        print.wrn("%s: FAILED to find free slot", __func__);
    return slot;
}

void SharedData::releaseSlot(ProcessSlot& slot)
{
    if (const SlotsLock lock(*this); lock)
        clear(slot);
}

void SharedData::evict(ProcessSlot& slot)
{
    if (const SlotsLock lock(*this); lock && slot.isMeasuring) {
        slot.evictedPid = slot.pid;
        slot.isMeasuring = false;
        slot.stopEE = true;
        slot.pid = 0;
    }
    ring();
}

void SharedData::freeSlotsOfDeadProcesses()
{
    const auto ownerOf = [](const ProcessSlot& slot) { return slot.pid ? slot.pid.load() : slot.evictedPid; };
    for (ProcessSlot& slot : processSlots) {
        u32 owner = 0;
        if (const SlotsLock lock(*this); lock)
            owner = ownerOf(slot);
        if (owner && !aaThreadAlive(owner))
            if (const SlotsLock lock(*this); lock && ownerOf(slot) == owner)
                clear(slot);
    }
}

bool SharedData::isRegistered(i32 pid) const
{
    return std::ranges::any_of(processSlots, [pid](const ProcessSlot& slot) { return slot.pid == u32(pid); });
}

std::vector<ApplicationInfo> SharedData::applications()
{
    std::vector<ApplicationInfo> list;
    list.reserve(std::size(processSlots));
    if (const SlotsLock lock(*this); lock)
        for (const ProcessSlot& slot : processSlots)
            if (slot.pid)
                list.push_back(
                    {i32(slot.pid), slot.pss, {slot.eeName, strnlen(slot.eeName, sizeof slot.eeName)}});
    return list;
}

void SharedData::setConfig(const MemoryConfigParams& config)
{
    if (const SlotsLock lock(*this); lock)
        memcpy(memoryConfig, &config, sizeof config);
}

bool checkSharedObjectExist()
{
    return CheckIfShmObjExist(AASYSINFO_SHM_NAME);
}

SharedData* createSharedObject()
{
    print.dbg("%s: IN", __func__);
    const i32 descriptor = CreateShmObj(AASYSINFO_SHM_NAME, sizeof(SharedData));
    if (descriptor < 0) {
        print.err("%s: CreateShmObj failed AASYSINFO_SHM_NAME=%s size=%zu", __func__, AASYSINFO_SHM_NAME,
                  sizeof(SharedData));
        return nullptr;
    }
    close(descriptor);
    void* memory = OpenAndMapShmObj(AASYSINFO_SHM_NAME, sizeof(SharedData));
    if (!memory) {
        print.err("%s: OpenAndMapShmObj failed AASYSINFO_SHM_NAME=%s size=%zu", __func__, AASYSINFO_SHM_NAME,
                  sizeof(SharedData));
        return nullptr;
    }
    auto* shared = new (memory) SharedData();
    AA_ASSERT(aaSharedMutexInit(&shared->mutexProcInfo, PTHREAD_MUTEX_RECURSIVE) == 0);
    shared->setConfig({});
    return shared;
}

SharedData* openSharedObject()
{
    print.dbg("%s: IN", __func__);
    void* memory = aaMapWholeShmObj(AASYSINFO_SHM_NAME, sizeof(SharedData));
    if (!memory)
        print.wrn("%s: OpenAndMapShmObj failed AASYSINFO_SHM_NAME=%s size=%zu", __func__, AASYSINFO_SHM_NAME,
                  sizeof(SharedData));
    return static_cast<SharedData*>(memory);
}

std::string getSharedObjectName()
{
    char* name = GetShmObjName(AASYSINFO_SHM_NAME);
    if (!name)
        return AASYSINFO_SHM_NAME;
    std::string copy = name;
    AaMemUnRef(&name);
    return copy;
}

void unmapSharedObject(SharedData* shared)
{
    if (!UnmapShmObj(shared, sizeof *shared))
        print.wrn("%s: OUT FAILED in UnmapShmObj ptr=%p size=%zu", __func__, static_cast<void*>(shared),
                  sizeof *shared);
}

void removeSharedObject()
{
    if (!CleanUpShm(AASYSINFO_SHM_NAME))
        print.wrn("%s: OUT FAILED in CleanUpShm name=%s", __func__, AASYSINFO_SHM_NAME);
}

MemoryConfigParams getSharedConfig()
{
    MemoryConfigParams config;
    const SharedMapping shared(checkSharedObjectExist() ? openSharedObject() : nullptr);
    if (!shared)
        return config;
    if (const SlotsLock lock(*shared); lock)
        memcpy(static_cast<void*>(&config), shared->memoryConfig, sizeof config);
    config.listedDirs[sizeof config.listedDirs - 1] = '\0';
    if (!config.valid())
        config.downloadConfiguration();
    return config;
}

} // namespace aaSysInfo
