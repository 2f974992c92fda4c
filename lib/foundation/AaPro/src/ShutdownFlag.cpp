/*
 * Shares one shutdown flag between processes through a named shared object. Creating the object
 * also maps it; a process that finds it already there only maps it. Setting and getting go through
 * the mapped pointer, and without a mapping they just print a warning.
 */
#include "AaProShutdownFlag.h"
#include "AaAssert.h"
#include "AaPro.h"
#include "AaProPrint.h"
#include "AaSharedObject.h"

namespace {
constexpr char objectName[] = "AAPRO_SHUTDOWN_INFO_SHM";
std::atomic<u32*> aapro_shutdown_in_progress{nullptr};
} // namespace

void shutdownFlagCreate()
{
    AA_ASSERT(aaCreateSharedObject(objectName, sizeof(u32)));
    // Forgets a mapping of a former object; until the new one is mapped, readers get 0.
    aapro_shutdown_in_progress = nullptr;
    shutdownFlagMap();
}

void shutdownFlagMap()
{
    AA_ASSERT(aaMapSharedObject(aapro_shutdown_in_progress, objectName));
}

void shutdownFlagRemove()
{
    CleanUpShm(objectName);
}

void AaProCeShutdownInProgressSet(u32 value)
{
    u32* flag = aapro_shutdown_in_progress;
    if (!flag) {
        print.wrn("%s: aapro_shutdown_in_progress not initialized.", __func__);
        return;
    }
    // Pairs with the acquire load in the getter: whoever sees the new value also sees what was
    // written before it.
    __atomic_store_n(flag, value, __ATOMIC_RELEASE);
    print.inf("%s: Setting aapro_shutdown_in_progress to: %d.", __func__, value);
}

void AaProCeShutdownInProgress(void)
{
    AaProCeShutdownInProgressSet(1);
}

u32 AaProCeShutdownInProgressGet(void)
{
    const u32* flag = aapro_shutdown_in_progress;
    if (!flag) {
        print.wrn("%s: aapro_shutdown_in_progress not initialized.", __func__);
        return 0;
    }
    const u32 value = __atomic_load_n(flag, __ATOMIC_ACQUIRE);
    print.dbg("%s: aapro_shutdown_in_progress is set to %d.", __func__, value);
    return value;
}
