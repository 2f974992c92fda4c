/*
 * Runs one application under its own sentinel and reports how it ended. start creates the sentinel
 * and blocks until run has posted the semaphore; by then run holds its own copies, so the entry
 * may be destroyed while the program is still running. run then executes the command and judges
 * its exit status, unless the node is stopping. The starting thread can meanwhile use
 * waitForConfigTag to hold back the next application.
 */
#include "AaConfigTag.h"
#include "AaFeaturePrint.h"
#include "AaStartup.h"
#include "AaStartupAppDef.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Utilities.h"
#include <algorithm>
#include <cerrno>
#include <sys/wait.h>

namespace AaStartup::AppDef {

namespace {
constexpr char source[] = "AaStartup/src/appdef/AppDefEntry";
constexpr u32 alreadyStarted = 7;

// Any other value counts as unsupervised: run then passes no flags and reportEnd stays silent.
bool isSupervised(u32 supervision)
{
    return supervision == AAPRO_FLAG_CMDEXEC_REPORT_EXIT || supervision == AAPRO_FLAG_CMDEXEC_CRITICAL_EE;
}

// The getters' results are copied into run's parameters before its body begins. This is the
// sentinel's last reading of the entry's strings and numbers, and it happens while start is still
// waiting.
u32 applsentinel(void* argument)
{
    auto* entry = static_cast<AppDefEntry*>(argument);
    AaStartupSetCpuAffinityMaskFromTag(aaTagEeCpuAffinityMask);
    return entry->run(entry->getName(), entry->getExecutable(), entry->getArguments(),
                      entry->getSupervision(), entry->getPrintFlag());
}

void reportEnd(const std::string& name, const std::string& executable, u32 supervision, u32 status)
{
    // By shell convention, 126 means that a command could not be executed and 127 that it was not
    // found. A wait status of 0x7F00 gives 127 and thus the first report. An end by signal 11
    // gives code 0 and is reported as an unexpected death.
    const u32 code = WIFEXITED(status) ? WEXITSTATUS(status) : 0;
    if (!isSupervised(supervision))
        return;
    if (code == 126 || code == 127)
        reportStartup(source, __LINE__,
                      "Execute command %s failed! Please check AaPro error output in SysLog",
                      executable.c_str());
    else
        reportStartup(source, __LINE__, "%s %s (%s) died unexpectedly!",
                      supervision == AAPRO_FLAG_CMDEXEC_CRITICAL_EE ? "Critical application" : "Application",
                      name.c_str(), executable.c_str());
}
} // namespace

AppDefEntry::AppDefEntry(const std::string& name, const std::string& executable, const std::string& arguments,
                         u32 priority, u32 supervision, const std::string& synchronisationTag, u32 printFlag)
    : name_(name), executable_(executable), arguments_(arguments), priority_(priority),
      supervision_(supervision), synchronisationTag_(synchronisationTag), printFlag_(printFlag)
{
    sem_init(&begun_, 0, 0);
}

AppDefEntry::~AppDefEntry()
{
    sem_destroy(&begun_);
}

u32 AppDefEntry::start()
{
    if (started_)
        return alreadyStarted;
    const u32 result = AaProEuCreateAndStart(&euId_, name_.c_str(), applsentinel, 4132, 31, this, 0);
    if (result)
        return result;
    // Without this wait, the caller could destroy the entry while the sentinel still copies from
    // it. Only an interruption by a signal repeats the wait.
    while (sem_wait(&begun_) && errno == EINTR) {
    }
    // Set only after success, so a start that failed to create the sentinel may be tried again.
    started_ = true;
    return 0;
}

u32 AppDefEntry::run(std::string name, std::string executable, std::string arguments, u32 supervision,
                     u32 printFlag)
{
    const AaFeaturePrint print{printFlag};
    print.inf(
        "%s: Starting up executable '%s':'%s'[%s] under control of sentinel 0x%x, supervision flags: 0x%x",
        __func__, name.c_str(), executable.c_str(), arguments.c_str(), AaProEuCurrent(), supervision);
    // The object may be gone from here on. The code below must use only parameters and local
    // variables, never members.
    sem_post(&begun_);

    u32 status = 0;
    const u32 flags = isSupervised(supervision) ? supervision : 0;
    const u32 result = AaProCmdExecRaw(executable.c_str(), arguments.c_str(), flags, &status);
    print.inf("%s: Application %s exited", __func__, executable.c_str());
    // During a stop the applications are expected to end, so this check comes before any error or
    // report.
    if (AaProCeShutdownInProgressGet())
        return 0;
    if (result)
        print.err("%s: Failed to execute executable '%s' (reason: %i)", __func__, executable.c_str(),
                  i32(result));
    if (status == 0) {
        print.inf("%s: Application '%s' executable terminated successfully", __func__, executable.c_str());
        return 0;
    }
    if (WIFEXITED(status))
        print.err("%s: Error occurred during execution of executable '%s' (status: %i)", __func__,
                  executable.c_str(), i32(status));
    reportEnd(name, executable, supervision, status);
    return 0;
}

// The tag is checked before each sleep. A wait time below the poll time is refused, and a wait
// time of 0 returns false without a check.
bool AppDefEntry::waitForConfigTag(u32 waitMs, u32 pollMs)
{
    const AaFeaturePrint print{printFlag_};
    const char* tag = synchronisationTag_.c_str();
    if (waitMs < pollMs) {
        print.err("%s(): wait time (%u) is smaller than poll time (%u)", __func__, waitMs, pollMs);
        return false;
    }
    for (u32 remaining = waitMs; remaining;) {
        if (AaConfigTagIsSet(tag)) {
            print.inf("%s(): Synchronisation tag \"%s\" set for executable %s.", __func__, tag,
                      executable_.c_str());
            return true;
        }
        // The last step is shortened to the time left: 120 ms with a poll time of 50 sleeps 50, 50
        // and 20. The minimum of 1 lets the loop end even if the poll time is 0.
        const u32 step = std::min(std::max(pollMs, 1u), remaining);
        remaining -= step;
        print.dbg("%s(): Polling synchronisation tag \"%s\" for executable %s", __func__, tag,
                  executable_.c_str());
        AaSysTimeSleep(step, EAaSysTimeScale_Milliseconds);
    }
    print.err("%s(): Synchronisation tag \"%s\" not set in time for executable %s", __func__, tag,
              executable_.c_str());
    return false;
}

} // namespace AaStartup::AppDef
