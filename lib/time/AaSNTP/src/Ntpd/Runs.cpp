#include "Runs.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaSysComAsk.h"
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace sntp {
namespace {

constexpr char ntpd[] = "/usr/sbin/ntpd", killall[] = "/usr/bin/killall";
constexpr int killAttempts = 50, gentleAttempts = 4;
constexpr u32 killPatienceUs = 150000;
constexpr u32 longestPauseSeconds = 60;
constexpr u64 shortestHealthyRun = 10 * aaSecond;
constexpr TAaSysComMsgId exitIds[] = {AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG,
                                      AASNTP_BASE_NTPD_EXITSTATUS_NOTIF_MSG};

bool isMissing(const char* program)
{
    struct stat file;
    return stat(program, &file) != 0;
}

// The shell that runs ntpd returns 128 + the signal.
bool wasKilled(u32 status)
{
    return WIFSIGNALED(status) || (WEXITSTATUS(status) > 128 && WEXITSTATUS(status) < 128 + NSIG);
}

const char* killArguments(int attempt)
{
    return attempt < gentleAttempts ? "ntpd" : "-s SIGKILL ntpd";
}

// Ends the ntpd of a killed daemon. It would keep the old servers and the port that the new ntpd needs.
void endFormer()
{
    constexpr int attempts = 2 * gentleAttempts;
    for (int attempt = 0; attempt < attempts; ++attempt) {
        if (u32 status = 0; AaProCmdExec(killall, killArguments(attempt), 0, &status) || status)
            return; // none is left
        print.wrn("%s: ended an ntpd of a former daemon", "StartOneShot");
        AaSysTimeSleep(killPatienceUs, EAaSysTimeScale_Microseconds);
    }
}

u32 runProgram(void* argument)
{
    const std::unique_ptr<std::shared_ptr<Run>> share(*static_cast<std::shared_ptr<Run>**>(argument));
    Run& run = **share;
    const char* eu = run.isOneShot ? "AaSNTPOneShotThread" : "AaSNTPNtpdThread";
    if (const u32 error = AaProCmdExec(ntpd, run.arguments.c_str(), 0, &run.waitStatus))
        print.wrn("%s: AaProCmdExec returned error, retAaPro=%d !!!", eu, error);
    if (!run.isOneShot)
        print.inf("%s: Shell command %s returned exitStatus = %d", eu, ntpd, run.waitStatus);
    else if (run.waitStatus)
        print.wrn("%s: spawning oneshot failed. exitStatus=%d", eu, run.waitStatus);
    else
        print.inf("%s: Oneshot call succeeded", eu);
    run.hasEnded = true;
    // Repeat until it is sent, because without this message ntpd would never be started again.
    while (!AaMessage::with(exitIds[!run.isOneShot], run.waitStatus, serviceAddress).send(serviceAddress)) {
        print.err("%s: AaSysComMsgCreate error msgNotificationPtr=GLO_NULL", eu);
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
    }
    print.dbg(
        run.isOneShot
            ? "%s: OUT SUCCEEDED exit from thread, AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG message sent"
            : "%s: OUT SUCCEEDED exit from thread, AASNTP_BASE_NTPD_EXITSTATUS_NOTIF_MSG  message sent",
        eu);
    return 0;
}

} // namespace

EAaSNTPRetVal Runs::launch(bool isOneShot)
{
    constexpr u32 stackSize = 1024, priority = 31;
    const char* debug = IsAaSNTPDBGFlagSet() ? " -D 99" : "";
    const std::string file = aaNativePath(isOneShot ? oneShotFile : standardFile);
    const std::string arguments = isOneShot ? aaFormat("-U 30 -g -q%s -u ntp:ntp -c %s", debug, file.c_str())
                                            : aaFormat(" -U 30 -n %s -u ntp:ntp -c %s%s", debug, file.c_str(),
                                                       configuration_.family == AF_INET ? " -4" : "");
    const auto run = std::make_shared<Run>(isOneShot, arguments, aaNow());
    auto* share = new std::shared_ptr(run);
    const char* name = isOneShot ? "AaSNTPOneShotThread" : "AaSNTPNtpdThread";
    TAaProEuId eu;
    if (const u32 error =
            AaSysComEuCreateAndStart(&eu, name, runProgram, stackSize, priority, &share, sizeof share)) {
        delete share;
        print.err("%s: OUT FAILED Error starting %s retValCreateThread=%d !!!",
                  isOneShot ? "StartOneShot" : "StartNtpdImpl", name, error);
        return EAaSNTPRetVal_SystemError;
    }
    run_ = run;
    ++starts_;
    return EAaSNTPRetVal_Ok;
}

EAaSNTPRetVal Runs::startOneShot()
{
    constexpr auto* function = "StartOneShot";
    if (starts_ == 0)
        endFormer();
    EAaSNTPRetVal result = EAaSNTPRetVal_ProgramMissing;
    if (isMissing(ntpd))
        print.err("%s: OUT FAILED %s not found. stat exitStatus=%d", function, ntpd, -1);
    else
        result = launch(true);
    if (result != EAaSNTPRetVal_Ok)
        print.err("%s: OUT FAILED Oneshot start Error ret=%d!!!", function, result);
    return result;
}

EAaSNTPRetVal Runs::startStandard()
{
    const EAaSNTPRetVal result = launch(false);
    if (result != EAaSNTPRetVal_Ok) {
        print.err("%s: OUT FAILED StartNtpdImpl Error !!! ret=%d", "AaSNTPOneShotExitStatusHandler", result);
        pause();
    }
    return result;
}

void Runs::goOn()
{
    if (run_ && run_->hasEnded) {
        const std::shared_ptr<Run> run = std::exchange(run_, nullptr);
        if (AaProCeShutdownInProgressGet())
            print.inf("%s: Ntpd exited during shutdown [payloadExitStatus=%d].",
                      "AaSNTPNtpdExitStatusHandler", run->waitStatus);
        else if (run->isOneShot)
            oneShotEnded(*run);
        else
            standardEnded(*run);
    } else if (pauseTimer_ && aaNow() >= pauseEnd_) {
        AaSysTimerDelete(std::exchange(pauseTimer_, 0));
        if (startOneShot() != EAaSNTPRetVal_Ok)
            pause();
    }
}

void Runs::oneShotEnded(const Run& run)
{
    if (run.waitStatus == u32(-1) || (run.waitStatus != 0 && !wasKilled(run.waitStatus)))
        return pause();
    print.inf("%s: Oneshot exited sucessfully starting ntpd in standard mode",
              "AaSNTPOneShotExitStatusHandler");
    if (startStandard() == EAaSNTPRetVal_Ok)
        setConnected();
}

void Runs::standardEnded(const Run& run)
{
    print.wrn("%s: Ntpd exited not by AaSNTP service action [payloadExitStatus=%d]. Starting again.",
              "AaSNTPNtpdExitStatusHandler", run.waitStatus);
    if (aaNow() - run.startedAt < shortestHealthyRun)
        return pause();
    pauseSeconds_ = 0;
    if (startOneShot() != EAaSNTPRetVal_Ok)
        pause();
}

// Waits before the next start, because an ntpd that can't start ends within milliseconds. The timer is
// periodic, so that one lost message doesn't stop the service.
void Runs::pause()
{
    pauseSeconds_ = std::clamp(2 * pauseSeconds_, 1u, longestPauseSeconds);
    pauseEnd_ = aaNow() + pauseSeconds_ * aaSecond - 100 * aaMillisecond;
    AaMessage tick = AaMessage::with(AASNTP_BASE_ONESHOT_EXITSTATUS_NOTIF_MSG, u32(0), serviceAddress);
    if (tick)
        AaSysComMsgSetSender(tick.get(), serviceAddress);
    if (tick && AaSysTimermCreateLong(&pauseTimer_, pauseSeconds_, 1, tick.get()) == EAaSysTimeRetVal_NoError)
        tick.release();
    else
        print.err("%s: no timer, ntpd stays stopped", "StartOneShot");
}

EAaSNTPRetVal Runs::stop()
{
    pauseSeconds_ = 0;
    if (pauseTimer_) {
        AaSysTimerDelete(std::exchange(pauseTimer_, 0));
        return EAaSNTPRetVal_Ok;
    }
    if (!run_) {
        print.inf("%s: OUT NTPd not running (status)", "StopImpl");
        return EAaSNTPRetVal_NotRunning;
    }
    const EAaSNTPRetVal result = kill();
    run_ = nullptr;
    return result;
}

EAaSNTPRetVal Runs::kill()
{
    constexpr auto* function = "StopImpl";
    if (isMissing(killall)) {
        print.err("%s: OUT FAILED %s not found. stat exitStatusStat = %d", function, killall, -1);
        return EAaSNTPRetVal_ProgramMissing;
    }
    for (int attempt = 0; attempt < killAttempts; ++attempt) {
        const char* arguments = killArguments(attempt);
        print.inf("%s: Calling %s %s", function, killall, arguments);
        if (u32 status = 0; AaProCmdExec(killall, arguments, 0, &status) || status)
            print.wrn("%s: killall failed exitStatusKillall=%d", function, status);
        const u64 end = aaNow() + killPatienceUs * 1000;
        for (u64 now; !run_->hasEnded && (now = aaNow()) < end;)
            AaMessage(aaSysComReceiveOnly(u32((end - now) / 1000), exitIds)).reset();
        if (run_->hasEnded) {
            print.inf("%s: OUT SUCCEEDED EXITSTATUS_NOTIF_MSG message is received, NTPd thread exited, "
                      "killRetryCount=%d",
                      function, attempt);
            return EAaSNTPRetVal_Ok;
        }
    }
    print.err("%s: OUT FAILED MAX_KILLALL_RETRIES is reached killRetryCount=%d!!!", function, killAttempts);
    return EAaSNTPRetVal_StopFailed;
}

} // namespace sntp
