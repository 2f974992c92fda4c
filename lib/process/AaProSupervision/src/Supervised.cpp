#include "Supervised.h"
#include "AaClock.h"
#include "AaGuards.h"
#include "AaMessage.h"
#include "AaNodeStatus.h"
#include "AaProCommand.h"
#include "AaProPrint.h"
#include "IPC.h"
#include <cerrno>
#include <csignal>
#include <cstring>

namespace {
constexpr u32 missedUntilAbort = 2;
constexpr i32 endedUnseen = 0x7F; // a wait status that means neither an exit nor a signal

struct Crash {
    u32 euId;
    u32 criticality;
    i32 waitStatus;
    char name[AAPRO_EU_NAME_LENGTH];
};

u64 period(const SupervisedEu& eu)
{
    return u64(eu.intervalUs) * 1000;
}

// Returns true if a period is over, and only once for each period. This depends on the clock and not on the
// timer's message, because any process can send that.
bool endPeriod(SupervisedEu& eu)
{
    const u64 now = aaNow() + period(eu) / 16; // a timer may round its time down
    if (now < eu.periodEnd)
        return false;
    eu.periodEnd += ((now - eu.periodEnd) / period(eu) + 1) * period(eu);
    return true;
}

u32 handleAppAbort(void* argument)
{
    const auto* crash = static_cast<const Crash*>(argument);
    print.inf("%s: STARTED for(info->name): %s", "AaProSupervisionHandleAppAbortThread", crash->name);
    AaProCmdExecHandleAppExit(crash->criticality, nullptr, crash->name, crash->name, crash->euId,
                              crash->waitStatus);
    return 0;
}

void sendAbort(u32 euId, const SupervisedEu& eu)
{
    static constexpr char step[] = "AaProSupervisionServiceSendAbortToPID";
    const char* name = eu.name.c_str();
    if (eu.name.find("AaPro") != std::string::npos) {
        print.inf("%s: Skipping SIGABRT to process %s. It is AaPro process.", step, name);
        return;
    }
    if (i32(euId) <= 0) {
        print.err("%s: Sending SIGABRT failed, name=%s, tid=%d.", step, name, euId);
        return;
    }
    print.inf("%s: Sending SIGABRT to process %s.", step, name);
    // Signal the thread itself, so that the report shows what it was doing.
    if (tgkill(pid_t(eu.process), pid_t(euId), SIGABRT) == 0)
        print.inf("%s: Sending SIGABRT success.", step);
    else
        print.inf("%s: Sending SIGABRT failed, errno=%d.", step, errno);
    kill(pid_t(eu.process), SIGCONT); // a stopped process handles no other signal before this one
}

void handleExit(u32 euId, const SupervisedEu& eu, i32 waitStatus)
{
    Crash crash{euId, eu.criticality, waitStatus, {}};
    strncpy(crash.name, eu.name.c_str(), sizeof crash.name - 1);
    TAaProEuId handler;
    if (const u32 result =
            AaProEuCreateAndStart(&handler, "AaProCrashHandl", handleAppAbort, 1024, 9, &crash, sizeof crash))
        print.err("%s: Supervision application crash handler thread not started! retval = %d",
                  "AaProSupervisionHandleAppAbort", result);
}
} // namespace

SupervisedEus::Eus::iterator SupervisedEus::find(u32 euId, const char* step)
{
    const auto entry = eus_.find(euId);
    if (entry == eus_.end())
        print.inf("%s: PID %u not registered for supervision, ignoring request.", step, euId);
    return entry;
}

bool SupervisedEus::startTimer(u32 euId, SupervisedEu& eu)
{
    static constexpr char step[] = "AaProSupervisionServiceAdd";
    const TAaSysComSicad own = AaSysComSicadGet(AAPRO_SUPERVISION_CPID, AaSysComGetOwnNid());
    AaMessage message = AaMessage::with(AAPRO_SUPERVISION_TIMER_MSG, euId, own);
    if (!message) {
        print.err("%s: Can't allocate timer message for new supervision info!", step);
        return false;
    }
    AaSysComMsgSetSender(message.get(), own);
    eu.periodEnd = aaNow() + period(eu);
    if (AaSysTimermCreate(&eu.timer, eu.intervalUs, eu.intervalUs, message.get())) {
        print.err("%s: Can't allocate timer for new supervision info!", step);
        return false;
    }
    message.release(); // the timer now owns it
    return true;
}

// A second registration of an EU replaces the first.
bool SupervisedEus::add(u32 euId, const SAaProSupervisionRegReq& request, const std::string& name)
{
    if (const auto old = eus_.find(euId); old != eus_.end()) {
        AaSysTimerDelete(old->second.timer);
        eus_.erase(old);
    }
    SupervisedEu eu{name,
                    IPC_euQueryEeId(euId),
                    aaThreadStartTime(euId),
                    request.intervalUs,
                    request.criticality,
                    request.abort != 0};
    if (eu.intervalUs == 0 || !startTimer(euId, eu)) {
        print.inf("%s: PID = %u Error = %d - Removing PID from supervision because an error was raised while "
                  "adding it.",
                  "AaProSupervisionServiceHandleRegReqMsg", euId, 1);
        return false;
    }
    eus_.emplace(euId, std::move(eu));
    return true;
}

void SupervisedEus::pinged(u32 euId)
{
    static constexpr char step[] = "AaProSupervisionServiceHandlePingMsg";
    const auto entry = find(euId, step);
    if (entry == eus_.end())
        return;
    print.dbg("%s: Ping received from %s.", step, entry->second.name.c_str());
    entry->second.missed = 0;
    entry->second.silent = false;
}

void SupervisedEus::periodElapsed(u32 euId)
{
    static constexpr char step[] = "AaProSupervisionServiceHandleTimerMsg";
    const auto entry = find(euId, step);
    if (entry == eus_.end())
        return;
    SupervisedEu& eu = entry->second;
    if (!endPeriod(eu))
        return print.dbg("%s: The period of %s is not over.", step, eu.name.c_str());
    if (eu.silent)
        ++eu.missed;
    eu.silent = true;
    const char* name = eu.name.c_str();
    if (eu.missed == 1)
        print.wrn("%s: Process %s failed to send keep alive signal once.", step, name);
    if (eu.missed < missedUntilAbort)
        return;
    if (!aaThreadAlive(eu.process, euId, eu.startTime)) {
        if (eu.missed == missedUntilAbort) {
            print.err("%s: Process %s has ended without unregistering.", step, name);
            handleExit(euId, eu, endedUnseen);
        }
        return remove(euId); // the kernel may use the id again
    }
    print.err("%s: Process %s failed to send keep alive signal %u times.", step, name, eu.missed);
    print.err("%s: Process %s is not sending ping messages towards AaPro. Investigation why this failure "
              "happens should "
              "be started by %s responsibles.",
              step, name, name);
    if (eu.missed > missedUntilAbort)
        return;
    AaProEuSupervisionCoreDumpStartSet();
    if (eu.abort)
        sendAbort(euId, eu);
    handleExit(euId, eu, SIGABRT);
}

void SupervisedEus::remove(u32 euId)
{
    const auto entry = find(euId, "AaProSupervisionServiceHandleUnregReqMsg");
    if (entry == eus_.end())
        return;
    if (entry->second.missed >= missedUntilAbort && entry->second.criticality == 0) {
        aaNodeStatusAdd(-1);
        print.err("%s: nodeStatus=%d.", "AaProSupervisionServiceHandleUnregReqMsg",
                  AaProEuSupervisionStatus());
    }
    AaSysTimerDelete(entry->second.timer);
    eus_.erase(entry);
}
