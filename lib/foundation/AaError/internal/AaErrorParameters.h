// Settings and state of the error service in this process. Constant-initialised, so reports work before any
// constructor ran; a signal handler reads it, so everything in it is plain or atomic.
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

struct SAaErrorEuHandler { // free while handler is NULL
    std::atomic<u32> euId{0};
    std::atomic<u64> euStart{0}; // 0: there was no such EU yet
    std::atomic<TAaErrorHandler> handler{nullptr};
};

struct SAaErrorParameters {
    static constexpr u32 maxEuHandlers = 128, maxTrace = 100;

    std::atomic<TAaErrorHandler> eeHandler{nullptr}, ceHandler{nullptr};
    SAaErrorEuHandler euHandlers[maxEuHandlers];
    std::atomic<i32> euHandlersEnabled{0}; // between EE start-up and EE shutdown

    std::atomic<i32> eeCoreDumpEnabled{1}; // the EE's own consent
    i32 ratModeTag = 0;
    u32 coreDumpOamEnabled = 0;
    u32 coreDumpRad = 0;
    u32 coreEnabledTag = 0;
    bool coreEnabledTagSet = false;
    u32 coreSizeTag = 0;
    u32 multiCoreEnabled = 0;
    u32 multiCoreTimeout = 60;
    u32 coreDumpTimer = 0;       // seconds of watchdog period while the CE dumps core
    std::atomic<i32> context{1}; // 0 in the CE process after its start-up
    u16 ownNid = 0;
    EAaErrorCrashHandler crashHandlerType = EAaErrorCrashHandler::None;
    const char* crashHandlerPath = nullptr;
    char baseCorePathTag[128] = "";
    char corePath[128] = "";       // of this node's cores, on a volume
    char nativeCorePath[128] = ""; // the same natively
    char corePattern[128] = "";    // as last built for the kernel
    char eeName[16] = "";          // begins every line of a report

    // Reports running now; at most 20 at a time once the EE is started, fatal ones not counted.
    std::atomic<bool> reportsLimited{false};
    std::atomic<i32> reports{0};

    // The first fatal signal. The guard thread waits for signalTimeOut and ends a process whose report hangs.
    std::atomic<i32> signalNumber{0};
    std::atomic<u32> signalThread{0}; // reports it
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
