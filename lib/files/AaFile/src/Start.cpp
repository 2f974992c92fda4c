// Starts and stops all volumes. If a volume fails, this is logged, and the others go on.
#include "AaFileStreams.h"
#include "AaPEXO.h"
#include "AaSem.h"
#include "AaShm.h"
#include "AaFileTraces.h"
#include "AaFilePrint.h"

// Set at the start of AaFileCeStartup(), before the first volume is initialized, and not reset by
// the shutdown functions here.
std::atomic<bool> aaFileMasterEe{false};

namespace {

// What differs between the two startup levels. The member pointer selects the function in a
// volume's table, so that start() can serve both.
struct Level {
    const char* name;
    const char* function;
    int (*SAaFileVolumeOperations::*start)();
};
constexpr Level ceLevel = {"CE", "AaFileCeStartup", &SAaFileVolumeOperations::ceInit};
constexpr Level eeLevel = {"EE", "AaFileEeStartup", &SAaFileVolumeOperations::init};

// Indexed by the volume's number, so the order must match the enum. A new volume needs its name at
// the same position, or the prints show a wrong or null name.
constexpr const char* volumeNames[EAaFileVolume_Invalid] = {
    "ram",  "rom",   "secure storage", "ffs",  "ffs1", "ffs2", "ffs3",
    "ffs4", "rpram", "logs",           "raml", "stb",  "pns"};

// A board without a crypto agent has no secure storage, so that is no error.
void reportSecureStorage(const Level& level, int result)
{
    u32 available = 0;
    if (const EAaPEXORet error = AaPEXO_security_isCryptoAgentAvailable(&available)) {
        print.wrn("%s(): Failed to check if VYR CryptoAgent is available! (pexoRet = %u)", level.function,
                  u32(error));
        // The failed call may have changed the value. Without an answer the agent counts as
        // missing, and the failure is logged as information instead of an error.
        available = 0;
    }
    if (available)
        print.err(
            "%s(): %s initialization of secure storage failed when VYR CryptoAgent is available! (ret=%d)",
            level.function, level.name, result);
    else
        print.inf("%s(): %s initialization of secure storage failed because VYR CryptoAgent is not "
                  "available. (ret=%d)",
                  level.function, level.name, result);
}

// The print texts of two volumes differ from the others, and must stay as they are.
const char* failureText(const Level& level, u32 volume)
{
    // Levels are compared by address, so they must be passed on by reference. A copy of ceLevel
    // would get the general text.
    if (&level == &ceLevel && volume == EAaFileVolume_Ffs)
        return "initialization for";
    if (&level == &ceLevel && volume == EAaFileVolume_Pns)
        return "initalization of";
    return "initialization of";
}

int start(const Level& level, u32 volume)
{
    // For ceLevel and the secure volume, this calls the ceInit entry of that volume's table. 0
    // means success.
    const int result = (aaFileVolumes[volume].operations->*level.start)();
    if (result == 0)
        print.inf("%s(): successful %s initialization of %s.", level.function, level.name,
                  volumeNames[volume]);
    else if (volume == EAaFileVolume_Safe)
        reportSecureStorage(level, result);
    else
        print.err("%s(): %s %s %s failed! (ret=%d)", level.function, level.name, failureText(level, volume),
                  volumeNames[volume], result);
    return result;
}

} // namespace

int AaFileCeStartup(void)
{
    aaFileMasterEe = true;
    print.inf("%s(): Initializing AaFile (CE-level)...", __func__);
    int result = 0;
    // Each turn replaces result, so the caller gets the outcome of the last volume. Failures of
    // the others show only in the log.
    for (u32 volume = 0; volume < EAaFileVolume_Invalid; ++volume)
        result = start(ceLevel, volume);
    return result;
}

int AaFileEeStartup(void)
{
    print.inf("%s(): Initializing AaFile (EE-level)...", __func__);
    // Created before any volume starts at this level. A second startup keeps the existing
    // semaphore, which others may be holding.
    if (!openWithLockSemPtr)
        AaSemCreateC(&openWithLockSemPtr, 1);
    // The RAM and ROM volumes come before this range in the enum and are started last. The
    // returned value is that of the ROM volume alone.
    for (u32 volume = EAaFileVolume_Safe; volume < EAaFileVolume_Invalid; ++volume)
        start(eeLevel, volume);
    start(eeLevel, EAaFileVolume_Ram);
    return start(eeLevel, EAaFileVolume_Rom);
}

int AaFileEeShutdown(void)
{
    print.inf("%s(): Uninitializing AaFile (EE-level)...", __func__);
    int result = aaFileVolumes[EAaFileVolume_Ram].operations->uninit();
    // The ROM volume is only stopped if the RAM volume stopped without an error, so result is the
    // first failure of the two.
    if (result == 0)
        result = aaFileVolumes[EAaFileVolume_Rom].operations->uninit();
    // The range begins after the secure volume, whose table sets no uninit function. Failures here
    // are logged but don't change the result.
    for (u32 volume = EAaFileVolume_Ffs; volume < EAaFileVolume_Invalid; ++volume)
        if (aaFileVolumes[volume].operations->uninit())
            print.inf("%s(): Uninitialization of %s failed!", __func__, volumeNames[volume]);
    return result;
}

void AaFileCeShutdown(void)
{
    print.inf("Uninitializing AaFile (CE-level)...");
    if (aaFileVolumes[EAaFileVolume_Ram].operations->ceUninit() == 0)
        aaFileVolumes[EAaFileVolume_Rom].operations->ceUninit();
    // Runs whatever the two volumes returned.
    CleanUpShm("AAFILE_WRITERS");
}
