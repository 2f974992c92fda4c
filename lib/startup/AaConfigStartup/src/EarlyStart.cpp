// The first code of every process. Until pooled memory exists, tags are kept in the early table, files are
// read by their native paths, and no function that needs another service may be called.
#include "AaConfig.h"
#include "AaConfigFiles.h"
#include "AaConfigRadInternal.h"
#include "AaConfigTag.h"
#include "AaConfigTagFiles.h"
#include "AaFile.h"
#include "AaMem.h"
#include "AaOwnName.h"
#include "AaPostmortem.h"
#include "AaPro.h"
#include "AaStartup.h"
#include "AaSysTime.h"
#include "AaSysTimer.h"
#include "AaTagNames.h"
#include "Print.h"
#include "AaConfigSharedPaths.h"
#include <cstdio>
#include <sys/prctl.h>
#include <unistd.h>

static constexpr const char* ratFile = "/tmp/rat_psconfig.xml";
static bool cpuAffinityChangeDisabled = false;

void AaConfigEarlyStartupDisableCpuAffinityChange(void)
{
    cpuAffinityChangeDisabled = true;
}

static void setMode(u32 mode, const char* function)
{
    if (AaStartupSetStartupMode(mode))
        return;
    print.err("%s: QOX %s early configuration failed. Exiting application !!! ", function,
              mode == EAaStartupMode_Ce ? "CE" : "EE");
    // After a stop, the print above has no effect.
    fprintf(stderr, "%s: %s: the services start once in a process\n", program_invocation_short_name,
            function);
    _exit(1);
}

static u64 startMeasuring(const char* function)
{
    const u64 ticks = AaTicks64Get();
    print.dbg("%s: QOX startup time - started time measurement for %s", function, function);
    return ticks;
}

static void stopMeasuring(const char* function, u64 started)
{
    const u64 ticks = AaTicks64Get() - started;
    print.dbg("%s: QOX startup time - stopped time measurement for %s with %lld ticks", function, function,
              static_cast<long long>(ticks));
    AaStartupPrintStartupTime(ticks, 0);
}

static void startEarlyTags()
{
    AaConfig_TagDatabaseEarlyStartup();
    AaConfigTagEarlyStartup();
}

// Reads the file only if it belongs to root or to this process's user. Any user can create a file of this
// name, and its tags decide what runs with the rights of this process.
static void readRatFile()
{
    struct stat file;
    if (lstat(ratFile, &file) != 0)
        return;
    if (S_ISREG(file.st_mode) && aaIsOwnFile(file))
        AaConfigTagReadFile(ratFile);
    else
        print.err("%s is not applied: it has to be a regular file of root or of the own user, not writable "
                  "for others",
                  ratFile);
}

// Stores the daemon's previous mask for the applications, so that the daemon's own mask does not limit them.
static void applyCeCpuMask()
{
    if (cpuAffinityChangeDisabled)
        return;
    const u32 previous = AaStartupSetCpuAffinityMaskFromTag("sys.ce.cpu.affinity.mask");
    if (previous && !AaConfigTagIsSet(aaTagEeCpuAffinityMask))
        AaConfigTagSetU32(aaTagEeCpuAffinityMask, previous);
}

u32 AaConfigCeEarlyStartup(const char* earlyFile)
{
    setMode(EAaStartupMode_Ce, __func__);
    AaSysLogInitCeEarly();
    const u64 started = startMeasuring(__func__);
    prctl(PR_SET_NAME, "QOX");
    startEarlyTags();
    if (earlyFile) {
        earlyFilePath = initConfigFilePath(earlyFileObject, nullptr, earlyFile);
        AaConfigTagReadFile(earlyFile);
    }
    readRatFile();
    createPcfRwLock();
    void* pcf = nullptr;
    u32 length = 0;
    if (AaConfigTagIsSet(aaTagPcfFileLocation) &&
        AaConfigTagGetString(aaTagPcfFileLocation, &pcf, &length) == EAaConfigRet_Ok)
        aaConfigTagReadPcfFile(static_cast<const char*>(pcf)); // in the early table, so it is not released
    applyCeCpuMask();
    AaSysTimeBlockSignals();

    AaMemCeInit();
    AaMemEeInit();
    AaProInitEeEarly();
    AaConfig_TagDatabaseCeStartup();
    AaConfigTagCeStartup();
    AaConfig_TagDatabaseEeStartup();
    AaConfigTagEeStartup();
    AaFileCeStartup();
    AaFileEeStartup();
    stopMeasuring(__func__, started);
    AaConfigRegisterPostStartupMeasure();
    return 0;
}

// Applications read the daemon's early file, but must not use its shell ports.
static void deleteShellPorts(const char* function)
{
    for (const char* tag : {aaTagShellStreamPort, aaTagShellDgramPort})
        if (AaConfigTagIsSet(tag)) {
            print.inf("%s: %s was set in early config file, deleting", function, tag);
            AaConfigTagDelete(tag);
        }
}

u32 AaConfigEarlyStartup(void)
{
    setMode(EAaStartupMode_Ee, __func__);
    AaSysLogInitEeEarly();
    const u64 started = startMeasuring(__func__);
    startEarlyTags();
    earlyFilePath = readConfigFilePath(earlyFileObject, nullptr);
    if (earlyFilePath && earlyFilePath[0]) {
        AaConfigTagReadFile(earlyFilePath);
        deleteShellPorts(__func__);
    }
    readRatFile();
    if (!cpuAffinityChangeDisabled)
        AaStartupSetCpuAffinityMaskFromTag(aaTagEeCpuAffinityMask);
    AaSysTimeBlockSignals();
    AaPostmortemInitEeEarly();

    AaMemEeInit();
    AaProInitEeEarly();
    AaConfig_TagDatabaseEeStartup();
    AaConfigTagEeStartup();
    AaFileEeStartup();
    for (const SharedPath& shared : sharedPaths)
        *shared.path = readConfigFilePath(shared.object, shared.tag);
    printConfigFilesPaths();
    openPcfRwLock();
    if (pcfFilePath && pcfFilePath[0])
        aaConfigTagReadPcfFile(pcfFilePath);
    AaConfigRadCheckParamsForSwConfig();
    stopMeasuring(__func__, started);
    AaConfigRegisterPostStartupMeasure();
    return 0;
}
