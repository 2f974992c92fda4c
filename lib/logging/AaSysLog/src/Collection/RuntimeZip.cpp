// The log must show the moment of the snapshot, however much later it is fetched. So after the preparation,
// prints go to the snapshot domain; without one, they are dropped.
#include "AaConfigRad.h"
#include "AaTrbl.h"
#include "Files/FileSteps.h"
#include "RuntimeLog.h"
#include "SelfPrint.h"
#include "Service/Handlers.h"
#include "SnapshotFiles.h"

using namespace aaSysLog;

namespace {

constexpr char logicalName[] = "runtime.zip";

// Both the store step and the delete step call this, so it must cope with an input that is not
// frozen; the check on frozenInputLevel does that.
void restoreFrozenInput()
{
    if (!aaSyslogShared()) // after the node's stop, the service lock stays locked
        return;
    const ServiceLock lock;
    if (CSyslogService& service = aaSyslogService(); service.filter->frozenInputLevel != 0)
        aaSyslogUnfreeze(service);
}

// Ends in one of three states: prints go to the snapshot domain, the input is frozen, or, if
// radSnapshotFreezeDisable is not 0, prints go on as before. The configuration is printed first so
// that it comes before the switch.
int AaSysLogPrepareRuntimeLogFile(const char*, const void*)
{
    if (!aaSyslogShared())
        return AATRBL_CB_NOT_READY;
    {
        // This lock must end before the switch below, which waits for the consumer: the consumer
        // takes the same lock in each pass.
        const ServiceLock lock;
        CSyslogService_PrintConfigurationAndDomains();
    }
    if (aaSyslogHasSnapshotDomain()) {
        CSyslogRuntimeLog_SwitchToSnapshotBuffer();
    } else if (AaConfigRadGetValue(radSnapshotFreezeDisable) == 0) {
        selfPrint(Inf, "AaSysLogPrepareRuntimeLogFile Freeze syslog during runtime log generate");
        const ServiceLock lock;
        aaSyslogFreeze(aaSyslogService());
    } else {
        selfPrint(Inf, "AaSysLogPrepareRuntimeLogFile Freeze disabled");
    }
    return AATRBL_CB_OK;
}

int AaSysLogStoreRuntimeLogFile(const char* name, const void*)
{
    constexpr u32 everything = 0;
    const u32 result = CSyslogRuntimeLog_PrepareFullCoverageRuntimeLog(inRam(name).c_str(), everything);
    // Without a snapshot domain, input is lost while frozen, so it resumes as soon as the log is
    // made. With one, the switch back waits for the delete step.
    if (!aaSyslogHasSnapshotDomain())
        restoreFrozenInput();
    selfPrint(Inf, "AaSysLogStoreRuntimeLogFile Runtime log generation finished");
    return result == EAaSysLogConfigureRetVal_Ok ? AATRBL_CB_OK : AATRBL_CB_FAILED;
}

int AaSysLogDeleteRuntimeLogFile(const char* name, const void*)
{
    // Both ways of preparing are undone here, whichever was used, so this also covers a snapshot
    // whose store step did not run.
    CSyslogRuntimeLog_GetBackToNormalBuffer();
    restoreFrozenInput();
    const std::string path = inRam(name);
    // A file that is missing or cannot be removed leads at most to a print; the callback still
    // returns OK.
    if (const i32 result = AaFileExists(path.c_str()) ? AaFileRemove(path.c_str()) : EAaFileRet_NotFound)
        selfPrint(Inf, "AaSysLogDeleteRuntimeLogFile AaFileRemove failed filename=%s ret=%d", name, result);
    return AATRBL_CB_OK;
}

} // namespace

void AaSysLogTroubleRegisterRuntimeLog()
{
    static bool isRegistered = false;
    if (isRegistered)
        return;
    const std::string path = inRam(logicalName);
    const u32 result =
        AaTrblFileRegister(logicalName, path.c_str(), EAaTrblPriority_High, 1, AaSysLogPrepareRuntimeLogFile,
                           AaSysLogStoreRuntimeLogFile, AaSysLogDeleteRuntimeLogFile, nullptr);
    // Set only on success, so a later call tries a failed registration again.
    isRegistered = result == EAaTrblRet_Ok;
    if (!isRegistered)
        selfPrint(Err, "AaSysLogTroubleRegisterRuntimeLog AaTrblFileRegister failed filenamePtr=%s ret=%d",
                  path.c_str(), result);
}
