// Settings and state of the error service in this process. Constant-initialised, so that reports work before
// any constructor has run. Signal handlers read it, so all members are plain or atomic.
#pragma once
#include "AaError.h"
#include "AaInterruptedLock.h"
#include <atomic>
#include <csignal>
#include <semaphore.h>
#include <time.h>

enum class EAaErrorCrashHandler : u32 {
    None = 0,
    OptQoxCrashHandler = 1,
    UsrBinCrashHandler = 2,
    OptQoxCoreDispatcher = 3
};

struct SAaErrorEuHandler { // free if handler is NULL
    std::atomic<u32> euId{0};
    std::atomic<u64> euStart{0}; // 0: the EU did not exist yet
    std::atomic<TAaErrorHandler> handler{nullptr};
};

struct SAaErrorParameters {
    static constexpr u32 maxEuHandlers = 128, maxTrace = 100;

    std::atomic<TAaErrorHandler> eeHandler{nullptr}, ceHandler{nullptr};
    SAaErrorEuHandler euHandlers[maxEuHandlers];
    std::atomic<i32> euHandlersEnabled{0}; // between EE start-up and EE shutdown

    std::atomic<i32> eeCoreDumpEnabled{1}; // 0 if this EE refuses to dump core
    i32 ratModeTag = 0;
    u32 coreDumpOamEnabled = 0;
    u32 coreDumpRad = 0;
    u32 coreEnabledTag = 0;
    bool coreEnabledTagSet = false;
    u32 coreSizeTag = 0;
    u32 multiCoreEnabled = 0;
    u32 multiCoreTimeout = 60;
    u32 coreDumpTimer = 0;       // watchdog period in seconds while the CE dumps core
    std::atomic<i32> context{1}; // 0 in the CE process after its start-up
    u16 ownNid = 0;
    EAaErrorCrashHandler crashHandlerType = EAaErrorCrashHandler::None;
    const char* crashHandlerPath = nullptr;
    char baseCorePathTag[128] = "";
    char corePath[128] = "";       // folder of this node's cores, on a volume
    char nativeCorePath[128] = ""; // its native path
    char corePattern[128] = "";    // last pattern built for the kernel
    char eeName[16] = "";          // starts every line of a report

    // The number of running reports: at most 20 once the EE is started, not counting fatal ones.
    std::atomic<bool> reportsLimited{false};
    std::atomic<i32> reports{0};

    // The first fatal signal. The guard thread waits on signalTimeOut and ends the process if its report
    // hangs.
    std::atomic<i32> signalNumber{0};
    std::atomic<u32> signalThread{0}; // the thread that reports it
    std::atomic<bool> guardReady{false};
    sem_t signalTimeOut{};
    timespec signalTimeReal{}, signalTimeMono{};
    const void* signalContext = nullptr;
    const siginfo_t* signalInfo = nullptr;
    AaInterruptedLock interruptedLock;
    void* savedTrace[maxTrace] = {};
    u32 savedTraceCount = 0;
};

extern SAaErrorParameters aaerrorParameters;
