// Handles fatal signals. The handler runs in the crashing thread, on its signal stack. It uses only fixed
// buffers and the parameter object, and finally takes the signal's default action. Any of its calls may hang,
// because the crashed thread may hold any lock. So it first wakes the guard thread, which ends the process
// after 2 s.
#include "Signals.h"
#include "AaConfigRad.h"
#include "AaLinuxSysLog.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaRTOSApi.h"
#include "AaShm.h"
#include "AaSignalStack.h"
#include "AaStartupMonitor.h"
#include "AaErrorPrint.h"
#include "AaErrorReporting.h"
#include "Configuration.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <execinfo.h>
#include <sys/syscall.h>
#include <sys/uio.h>
#include <ucontext.h>
#include <unistd.h>

namespace {

struct Place {
    const void* counter = nullptr;
    const void* returnAddress = nullptr;
    const void* stack = nullptr;
};

// Reads a word of this process. Returns NULL if the address is not readable.
[[maybe_unused]] const void* readWord(uintptr_t address)
{
    const void* word = nullptr;
    iovec to{&word, sizeof word}, from{reinterpret_cast<void*>(address), sizeof word};
    return process_vm_readv(getpid(), &to, 1, &from, 1, 0) == sizeof word ? word : nullptr;
}

Place placeOf(const void* context)
{
    Place place;
    if (!context)
        return place;
    const mcontext_t& machine = static_cast<const ucontext_t*>(context)->uc_mcontext;
    auto pointer = [](auto value) { return reinterpret_cast<const void*>(uintptr_t(value)); };
#if defined(__x86_64__)
    place = {pointer(machine.gregs[REG_RIP]), readWord(uintptr_t(machine.gregs[REG_RBP]) + sizeof(void*)),
             pointer(machine.gregs[REG_RSP])};
#elif defined(__aarch64__)
    place = {pointer(machine.pc), pointer(machine.regs[30]), pointer(machine.sp)};
#elif defined(__mips__)
    place = {pointer(machine.pc), pointer(machine.gregs[31]), pointer(machine.gregs[29])};
#else
    (void)machine;
    (void)pointer;
#endif
    return place;
}

// After a call through a bad pointer, the unwinder would crash at the bad address or find no caller. This
// lets it begin at the call, which is just before the return address.
void returnToCall([[maybe_unused]] mcontext_t& machine)
{
#if defined(__x86_64__)
    const uintptr_t call = uintptr_t(readWord(machine.gregs[REG_RSP])) - 1;
    machine.gregs[REG_RIP] = readWord(call) ? call : 0; // 0 ends the trace
    machine.gregs[REG_RSP] += sizeof(void*);
#elif defined(__aarch64__)
    const uintptr_t call = machine.regs[30] - 1;
    machine.pc = readWord(call) ? call : 0;
#endif
}

struct SignalText {
    int signal;
    const char* text;
    const char* reasons[8]; // by si_code, from 1 on
};
constexpr SignalText signalTexts[] = {
    {SIGILL,
     "Invalid instruction",
     {"illegal operation code", "illegal operand", "illegal addressing mode", "illegal trap",
      "privileged operation code", "privileged register", "coprocessor error", "internal stack error"}},
    {SIGABRT, "Abort signal received", {}},
    {SIGFPE, "Floating point error", {"integer divide by zero"}},
    {SIGBUS,
     "Bus error",
     {"invalid address alignment", "non-existant physical address", "object specific hardware error",
      "hardware memory error", "hardware memory error"}},
    {SIGSEGV,
     "Invalid memory reference",
     {"address not mapped to object", "invalid permissions for mapped object"}}};

// Describes the signal. Returns the code for the report: 2 for a known fatal signal, otherwise 0.
i32 describe(char (&description)[200], int signal, const siginfo_t* info, const void* context)
{
    auto text = std::ranges::find(signalTexts, signal, &SignalText::signal);
    if (text == std::end(signalTexts)) {
        std::snprintf(description, sizeof description, "Unknown POSIX signal");
        return 0;
    }
    if (!info) {
        std::snprintf(description, sizeof description, "%s", text->text);
        return 2;
    }
    Place place = placeOf(context);
    char reason[80] = " -";
    if (text->reasons[0]) {
        bool known = info->si_code >= 1 && info->si_code <= 8 && text->reasons[info->si_code - 1];
        std::snprintf(reason, sizeof reason, " (reason: %i '%s')", info->si_code,
                      known ? text->reasons[info->si_code - 1] : "unknown");
    }
    std::snprintf(description, sizeof description,
                  "%s%s detected by %s at address %p from %p, return address: %p, stack pointer: %p",
                  text->text, reason, info->si_code > 0 ? "kernel" : "user", info->si_addr, place.counter,
                  place.returnAddress, place.stack);
    return 2;
}

// Pings the board's watchdog and lengthens its period, so that it does not reset the board while the CE's
// core is written.
void CeCrashPingWatchdog()
{
    u32 period = 0;
    EAaPEXORet result = AaPEXO_watchdog_getPeriod(&period);
    if (result != EAaPEXORet_Ok) {
        print.wrn("%s(): failed to get AaPEXO watchdog's period - EAaPEXORet = %d", __func__, result);
        period = 0;
    }
    u32 wanted = aaerrorParameters.coreDumpTimer ? aaerrorParameters.coreDumpTimer : 20;
    if (period < wanted && (result = AaPEXO_watchdog_setPeriod(wanted)) != EAaPEXORet_Ok)
        print.wrn("%s(): failed to change AaPEXO watchdog's period from %d to %d - EAaPEXORet = %d", __func__,
                  period, wanted, result);
    if ((result = AaPEXO_watchdog_ping()) != EAaPEXORet_Ok)
        print.wrn("%s(): failed to ping AaPEXO watchdog - EAaPEXORet = %d", __func__, result);
}

// The action takes effect when the handler returns, because the signal is blocked until then.
void takeDefaultAction(int signal)
{
    aaerrorParameters.interruptedLock.putBack();
    ::signal(signal, SIG_DFL);
    raise(signal);
}

// Several threads may crash at the same time. All but the first wait here, so that the first can finish its
// report.
void awaitReport(u32 reportingThread)
{
    constexpr int patienceMs = 3000; // longer than the guard's
    for (int ms = 0; ms < patienceMs && reportingThread != u32(gettid()); ++ms)
        usleep(1000);
}

void LinuxSigHandler(int signal, siginfo_t* info, void* context)
{
    if (signal == SIGABRT && AaRtos::isThreadEnding())
        syscall(SYS_exit, 0); // a stop is ending this thread, which C++ cannot unwind: end only the thread
    SAaErrorParameters& p = aaerrorParameters;
    i32 none = 0;
    if (!p.signalNumber.compare_exchange_strong(none, signal)) {
        awaitReport(p.signalThread);
        takeDefaultAction(signal);
        return;
    }
    p.signalThread = u32(gettid());
    p.interruptedLock.note();
    p.signalInfo = info;
    p.signalContext = context;
    if (p.guardReady)
        sem_post(&p.signalTimeOut);
    if (clock_gettime(CLOCK_REALTIME, &p.signalTimeReal) != 0)
        p.signalTimeReal = {};
    if (clock_gettime(CLOCK_MONOTONIC, &p.signalTimeMono) != 0)
        p.signalTimeMono = {};
    if (p.context == 0)
        CeCrashPingWatchdog();
    AaErrorSetEeDumpLimit(coreDumpEnabledInReport());
    char description[200];
    i32 code = describe(description, signal, info, context);
    static ucontext_t crashed;
    auto* interrupted = static_cast<ucontext_t*>(context);
    if (info && context && info->si_addr == placeOf(context).counter &&
        (signal == SIGSEGV || signal == SIGBUS)) { // on ARM, a misaligned pointer causes SIGBUS
        crashed.uc_mcontext = interrupted->uc_mcontext;
        p.signalContext = &crashed; // the call trace still begins with the bad address
        returnToCall(interrupted->uc_mcontext);
    }
    AaErrorExceptionRaise(EAaErrorFatality_System, code, nullptr, 0, description, nullptr, 0);
    if (p.signalContext == &crashed)
        interrupted->uc_mcontext = crashed.uc_mcontext; // for the core file
    AaStartupNotifyEeExit();
    takeDefaultAction(signal);
}

void HandleSigTrap(int signal, siginfo_t*, void* context)
{
    AaInterruptedLock interruptedLock;
    interruptedLock.note();
    Place place = placeOf(context);
    print.err("Return address: %p, stack pointer: %p", place.returnAddress, place.stack);
    interruptedLock.putBack();
    raise(signal);
}

void installHandler(int signal, void (*handler)(int, siginfo_t*, void*), int flags = 0)
{
    struct sigaction action {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_RESTART | SA_ONSTACK | flags;
    sigemptyset(&action.sa_mask);
    sigaction(signal, &action, nullptr);
}

u32 AaErrorSignalHandlerGuard(void*)
{
    SAaErrorParameters& p = aaerrorParameters;
    while (sem_wait(&p.signalTimeOut) != 0) {
    }
    sleep(2);
    SAaErrorExceptionTrace* shared = AaErrorGetExceptionTrace();
    const u32 step = __atomic_load_n(&shared->step, __ATOMIC_RELAXED);
    const char* function = __atomic_load_n(&shared->function, __ATOMIC_RELAXED);
    aaLinuxSysLog(LOG_ERR, "%s, exception handler got stuck, last trace in line=%d, function=%s", __func__,
                  step, function ? function : "");
    usleep(1000);
    ::signal(p.signalNumber, SIG_DFL);
    p.interruptedLock.putBack();
    raise(p.signalNumber);
    return 0;
}

} // namespace

void AaErrorInitSignalData()
{
    SAaErrorParameters& p = aaerrorParameters;
    p.signalNumber = 0;
    p.savedTraceCount = 0;
    p.signalContext = nullptr;
    p.signalInfo = nullptr;
    if (!p.guardReady) {
        sem_init(&p.signalTimeOut, 0, 0);
        p.guardReady = true;
    }
    p.reportsLimited = true;
}

void AaErrorInitSignalHandlers()
{
    void* trace[1];
    // Call both functions once now: their first call allocates memory, which a signal handler must not do.
    backtrace(trace, 1);
    AaGpuHelpersSharedObjectGetCeName();
    aaSignalStackSet();
    for (const SignalText& text : signalTexts)
        installHandler(text.signal, LinuxSigHandler);
    if (signal(SIGPIPE, SIG_IGN) != SIG_IGN) // otherwise, child processes would ignore it, too
        installHandler(SIGPIPE, [](int, siginfo_t*, void*) {});
    static const std::terminate_handler usual = std::set_terminate([] {
        if (!AaRtos::isThreadEnding())
            usual(); // says what was thrown
        abort();
    });
}

u32 AaErrorInitSignalHandling()
{
    observeCoreTags();
    if (AaConfigRadGetValue(aaErrorRadSigTrap) == 1) {
        installHandler(SIGTRAP, HandleSigTrap, SA_RESETHAND);
        print.inf("AaError is listening on SIGTRAP signal");
    }
    TAaProEuId euId = 0;
    return AaProEuCreateAndStart(&euId, "AaErrorSignalHandlerGuard", AaErrorSignalHandlerGuard, 2048, 8,
                                 nullptr, 0) != EAaProEuRetVal_NoError;
}
