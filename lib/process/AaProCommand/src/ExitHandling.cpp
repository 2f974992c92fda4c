// Handles the end of a command that the node depends on: marks the node as unhealthy, and reboots the board
// if the command was critical.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaErrorCodeRange.h"
#include "AaNodeStatus.h"
#include "AaPEXO.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include "AaReboot.h"
#include "AaReport.h"
#include "AaStartupMode.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include "AaSysTime.h"
#include "ExitStatus.h"
#include <cstdio>
#include <cstdlib>
#include <ctime>

namespace {
constexpr u32 radRebootDisable = aaRadKey("ERadQox_AaProWDRebootDisable");
constexpr u32 radCoreDumpTimer = aaRadKey("AaErrorCoreDumpTimer");

u32 handleReported(const char* command, const char* name, u32 pid, i32 status)
{
    print.err(
        "%s: Command exited, setting node status to NOK (cmd=%s). It is requested during command launch to "
        "set node "
        "status to NOK, if command exits, by starting command with the flag AAPRO_FLAG_CMDEXEC_REPORT_EXIT "
        "(flags=1).",
        "AaProCmdExecHandleFlags", command);
    aaNodeStatusAdd(1);
    const SAaProEeExitValueAndStatus exit = decodeExit(AAPRO_FLAG_CMDEXEC_REPORT_EXIT, command, name, status);
    char text[512];
    snprintf(
        text, sizeof text,
        "Non critical command exited. Setting node status to NOK. Command: %s Exit status of command: (%s)",
        name, exit.text);
    AaProExceptionReport(aaCodeProReportedExit, text, name, command, pid);
    return exit.value;
}

// Ignores older core dumps, because they belong to another crash.
bool coreDumpIsComplete(u32 maxAge)
{
    const i64 age = i64(time(nullptr)) - i64(AaProEuSupervisionCoreDumpTimeStampGet());
    return AaProEuSupervisionCoreDumpStatusGet() == EAaProCoreDumpStatus_Completed &&
           std::abs(age) <= i64(maxAge); // the clock may have been set back
}

void waitForCoreDump()
{
    static constexpr char step[] = "AaProCmdExecCoreDumpWaitHandle";
    const u32 seconds = AaConfigRadGetValue(radCoreDumpTimer);
    print.inf("%s: Waiting for AAERROR_CORE_DUMP_COMPLETED_IND_MSG. ", step);
    if (AaProEuSupervisionCoreDumpStatusGet() == EAaProCoreDumpStatus_None)
        print.inf("%s: AAERROR_CORE_DUMP_STARTED_IND_MSG not received, waiting for "
                  "AAERROR_CORE_DUMP_COMPLETED_IND_MSG or "
                  "%ds (ERadQoxMcu_AaErrorCoreDumpTimer).",
                  step, seconds);
    for (u32 waited = 0; waited < AaConfigRadGetValue(radCoreDumpTimer); ++waited) {
        print.dbg(
            "%s: Waiting for AAERROR_CORE_DUMP_COMPLETED_IND_MSG. AaProEuSupervisionCoreDumpStatusGet = %d",
            step, AaProEuSupervisionCoreDumpStatusGet());
        if (coreDumpIsComplete(seconds + waited)) {
            print.inf("%s: Received AAERROR_CORE_DUMP_COMPLETED_IND_MSG.", step);
            break;
        }
        AaSysTimeSleep(1000, EAaSysTimeScale_Milliseconds);
    }
    print.inf("%s: FINISHED.", step);
}

void reboot()
{
    static constexpr char tag[] = "qox.service.aapro.supervision.recovery_reset";
    static constexpr char step[] = "AaProCmdExecPexoRebootCall";
    if (AaStartupRatModeEnabled()) {
        print.inf("%s: AACONFIG_TAG_QOX_RAT_MODE_ENABLED. NodeStatus set to NOK. pexo_watchdog_reboot() "
                  "won't be called.",
                  step);
        aaNodeStatusAdd(1);
        return;
    }
    if (const u32 disabled = AaConfigRadGetValue(radRebootDisable)) {
        aaNodeStatusAdd(1);
        print.wrn("%s: ERadQox_AaProWDRebootDisable = %u, reboot is disabled", "AaProCmdExecPexoRebootHandle",
                  disabled);
        return;
    }
    waitForCoreDump();
    AaProCeShutdownInProgress();
    u32 noReset = 0;
    if (AaConfigTagGetU32(tag, &noReset) == EAaConfigRet_Ok && noReset) {
        print.inf("%s: AaPEXO_watchdog_reboot() disabled due to cofiguration tag set: %s = %d", step, tag,
                  noReset);
        return;
    }
    print.inf("%s: Executing restart after critical application crash (pexo_watchdog_reboot).", step);
    aaReboot(print, step);
}

u32 handleCritical(const char* command, const char* name, u32 pid, i32 status)
{
    print.err("%s: Critical command exited, causes reboot (cmd=%s). It is requested during command launch to "
              "reboot the "
              "system, if command exits, by starting command with the flag AAPRO_FLAG_CMDEXEC_CRITICAL_EE "
              "(flags=2).",
              "AaProCmdExecHandleFlags", command);
    const SAaProEeExitValueAndStatus exit = decodeExit(AAPRO_FLAG_CMDEXEC_CRITICAL_EE, command, name, status);
    const std::string first = aaNodeStatusCriticalExit(name);
    char text[512];
    if (first.empty())
        snprintf(text, sizeof text,
                 "First Critical command exited: %s, causing reboot. Exit status of command:(%s) Setting "
                 "node status to "
                 "NOK. %s owner should start investigation.",
                 name, exit.text, name);
    else
        snprintf(text, sizeof text,
                 "Critical command exited: %s. Exit status of command:(%s).  Node status is already set to "
                 "NOK by: %s.",
                 name, exit.text, first.c_str());
    AaProExceptionReport(aaCodeProCriticalExit, text, name, command, pid);
    reboot();
    return exit.value;
}
} // namespace

EAaPEXORet aaReboot(const AaFeaturePrint& print, const char* step)
{
    constexpr u32 pauseSeconds = 5;
    for (;; AaSysTimeSleep(pauseSeconds, EAaSysTimeScale_Seconds)) {
        const EAaPEXORet result = AaPEXO_watchdog_reboot();
        if (result == EAaPEXORet_Ok || result == EAaPEXORet_NotSupported)
            return result;
        print.inf("%s: could not reboot, pexo api error code: %u", step, u32(result));
    }
}

void AaProExceptionReport(u32 code, const char* text, const char* name, const char* command, u32 pid)
{
    const auto shown = [](const char* given) { return given ? given : "(null)"; };
    print.err("NEW -=-= QOX AaPro exception report =-=-");
    print.err("Supervision detected an issue with '%s'", shown(name));
    print.err("Please contact the owner of '%s'", shown(name));
    print.err("fatality : %d (EAaErrorFatality_Supervision)", EAaErrorFatality_Supervision);
    print.err("code : QOX (%d)", i32(code - aaErrorFirstCode));
    print.err("%s", shown(text));
    print.err("PID: %d", pid);
    print.err("Command: %s", shown(command));
    print.err("=== further steps will be taken by supervisor");
}

u32 AaProCmdExecHandleAppExit(u32 flags, u32* status, const char* command, const char* name, u32 pid,
                              i32 waitStatus)
{
    if (status)
        *status = u32(waitStatus);
    if (!command)
        command = "(null)";
    if (AaProCeShutdownInProgressGet()) {
        print.inf("%s: Command exited during shutdown (cmd=%s).", __func__, command);
        return 0;
    }
    if (!name) {
        print.err("%s: commandName ptr parameter is NULL.", "AaProCmdExecHandleFlags");
        return 2;
    }
    if (flags & AAPRO_FLAG_CMDEXEC_REPORT_EXIT)
        return handleReported(command, name, pid, waitStatus);
    if (flags & AAPRO_FLAG_CMDEXEC_CRITICAL_EE)
        return handleCritical(command, name, pid, waitStatus);
    return decodeExit(flags, command, name, waitStatus).value;
}

u32 AaProCmdExecCoreDumpMsgSubscribe()
{
    static constexpr char step[] = "AaProCmdExecCoreDumpMsgSubscribe";
    if (AaProMsgQueueCheck())
        return 1;
    const TAaSysComCpid cpid = AaSysComEuUserRegister(0);
    if (!cpid) {
        print.wrn("%s: Can't obtain cpid!", step);
        return 2;
    }
    const TAaSysComSicad own = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    if (AaSysMbSubscribe(AAERROR_CORE_DUMP_STARTED_IND_MSG, own, EAaSysMbSubsMode_NewOnly,
                         EAaSysMbZone_Local)) {
        print.err("%s: Can't subscribe to AaSysMb for message: AAERROR_CORE_DUMP_STARTED_IND_MSG", step);
        return 1;
    }
    if (AaSysMbSubscribe(AAERROR_CORE_DUMP_COMPLETED_IND_MSG, own, EAaSysMbSubsMode_NewOnly,
                         EAaSysMbZone_Local)) {
        print.err("%s: Can't subscribe to AaSysMb for message: AAERROR_CORE_DUMP_COMPLETED_IND_MSG", step);
        return 1;
    }
    return 0;
}
