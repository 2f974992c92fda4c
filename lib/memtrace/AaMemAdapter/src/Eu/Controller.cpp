// The controller EU. After the start-up delay, it makes tracing follow its settings. It also answers requests
// and offers a dump to troubleshooting snapshots.
#include "AaConfigTagLock.h"
#include "AaFile.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaMem.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaSysTime.h"
#include "AaTrbl.h"
#include "Eu/Eu.h"
#include "Eu/Eus.h"
#include "Pools.h"
#include "Switch.h"
#include "Trace/Tracing.h"
#include "Trace/Walks.h"
#include <cstdlib>
#include <filesystem>
#include <unistd.h>

namespace aamemadapter {
namespace {

constexpr u32 querySpareBytes = 35;

std::string physicalName(const char* logicalName)
{
    return aaFormat("/ram/%s", logicalName);
}

constexpr char dumpPrefix[] = "memdump_";

// Removes dumps of processes that were killed during a snapshot.
void removeDumpsOfTheDead()
{
    // With an error code, the iterator doesn't throw; if the folder can't be read, the loop
    // doesn't run.
    std::error_code error;
    std::filesystem::directory_iterator entry(aaNativePath("/ram/"), error), end;
    for (; !error && entry != end; entry.increment(error)) {
        const std::string name = entry->path().filename();
        // Takes the number after the last underscore; atoi stops at the dot.
        // "memdump_server_812.txt" gives 812. A name without a number there gives 0 and is kept.
        const int pid = std::atoi(name.c_str() + name.rfind('_') + 1);
        if (name.starts_with(dumpPrefix) && name.ends_with(".txt") && pid > 0 && !aaThreadAlive(u32(pid)))
            unlink(entry->path().c_str());
    }
}

// The cleanup runs even if this process has nothing to dump itself, since a killed process can't
// remove its own file.
int TrblPrepareFileCb(const char*, const void*)
{
    removeDumpsOfTheDead();
    return hasDump() ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

// Writes the file anew for a snapshot. The result of close() alone decides what is returned.
int TrblStoreFileCb(const char* name, const void*)
{
    print.inf("Storing memory allocation dump to file %s", name);
    SAaTimeOptimized now{};
    AaUtcTimeGetWithMicroseconds(&now);
    Sink sink = fileSink(physicalName(name).c_str(), false);
    sink.open(&sink);
    sink.write(
        &sink,
        "\n\n---- Memory allocation dump for EE %u at <%04hu-%02hhu-%02hhuT%02hhu:%02hhu:%02hu.%06uZ> ----\n",
        AaProEeCurrent(), now.year, now.month, now.day, now.hour, now.minute, now.second, now.microsecond);
    dumpTraces(sink, AAMEMADAPTER_ALL_POOLS);
    return sink.close(&sink) == 0 ? AATRBL_CB_OK : AATRBL_CB_FAILED;
}

int TrblDeleteFileCb(const char* name, const void*)
{
    print.inf("Removing memory allocation dump file %s", name);
    return AaFileRemove(physicalName(name).c_str());
}

// Cuts at the first space and then after the last slash: "/opt/bin/server -f /etc/x" gives
// "server". The space goes first, because a slash in an argument would otherwise count. If there
// is no slash, npos + 1 is 0 and the whole name remains.
std::string executableName()
{
    std::string_view command = program_invocation_name;
    command = command.substr(0, command.find(' '));
    return std::string(command.substr(command.rfind('/') + 1));
}

// Sends an answer only if the query returns Ok. A request for a single pool id gets NoData,
// because AaMemAdapterQuery() fills the array only for AAMEMADAPTER_ALL_POOLS.
void answerQuery(const AaMessage& request)
{
    SAaMemAdapterPoolStatus* pools;
    size_t count;
    if (AaMemAdapterQuery(request.as<i32>(), &pools, &count) != EAaMemAdapterRet_Ok)
        return;
    const SAaMemAdapterQueryResp head{count ? EAaMemAdapterRet_Ok : EAaMemAdapterRet_NoData, u32(count)};
    const u32 size = u32(count * sizeof *pools);
    // For 2 pools, the payload has 8 + 2 * 36 + 35 = 115 bytes.
    AaMessage answer = request.createReply(AAMEMADAPTER_QUERY_RESP_MSG, sizeof head + size + querySpareBytes);
    if (answer) {
        memcpy(answer.payload(), &head, sizeof head);
        std::copy_n(reinterpret_cast<const u8*>(pools), size, answer.payload() + sizeof head);
    }
    AaMemUnRef(&pools);
    answer.send();
}

// follow() can be called before or after the EU has started, and from another thread. Listeners
// are registered in follow(), but the subscription needs the address of the EU. So both follow()
// and begin() try to subscribe, and the later one succeeds. The tag lock makes this order
// unambiguous.
class Controller final : public Eu {
public:
    constexpr Controller() : Eu(identity) {}

    // Call it once in a process, from any thread. It prints the announcement.
    void follow(const std::string& announcement, bool derivesState)
    {
        // Declared before the lock, so that it is destroyed after it and covers the unlocking too.
        const AaCancelGuard cancel;
        const AaConfigTagLock lock; // settings must not change between the first reading and the subscription
        // The end of the delay and AaMemAdapter_Control_RegisterNow() can both lead here. The
        // second call must not register the listeners again.
        if (std::exchange(isRegistered_, true))
            return;
        print.inf("%s", announcement.c_str());
        AaMemAdapter_AllocTracing_RegisterModeListener();
        // Without this step, the listeners are in place, but tracing stays as it is until a
        // setting changes.
        if (derivesState)
            AaMemAdapter_AllocTracing_DeriveEffectiveState();
        AaMemAdapter_AllocTracing_RegisterTagListeners();
        subscribe();
    }

    // Has no effect before follow(), so that the start-up delay can't be bypassed this way.
    void deriveAgain() const
    {
        const AaCancelGuard cancel;
        if (const AaConfigTagLock lock; isRegistered_)
            AaMemAdapter_AllocTracing_DeriveEffectiveState();
    }

private:
    static constexpr Identity identity{"AaMemAdapter_Controller", 4, "AaMemAdapter_Controller_Eu",
                                       "Controller", AAMEMADAPTER_HEAP_TRACE_DELAY_TMO_MSG};
    // A key added here also needs a case in the handler for changes in begin().
    static constexpr u32 followedKeys[] = {tracingEnableKey, quarantineLengthKey};

    std::vector<AaServer::Row> begin() override
    {
        print.inf("%s: Controller started (CPID: 0x%X; %s)", identity.function,
                  AaSysComSicadGetCpid(address()), role());
        registerDumpFile();
        // Changes between follow() and this subscription brought no message to this EU, so the
        // state is derived again to catch up with them.
        if (const AaConfigTagLock lock; isRegistered_ && subscribe()) // follow() was called before
            AaMemAdapter_AllocTracing_DeriveEffectiveState();
        return {{AACONFIG_RAD_CHANGE_NOTIF_MSG, sizeof(u32),
                 [this](AaMessage& change) {
                     debug("RAD tag changed");
                     const AaCancelGuard cancel;
                     const AaConfigTagLock lock;
                     // The message carries the changed key, not its value; the functions called
                     // here have to get that themselves.
                     if (change.as<u32>() == tracingEnableKey)
                         AaMemAdapter_AllocTracing_DeriveEffectiveState();
                     else if (change.as<u32>() == quarantineLengthKey)
                         renewQuarantine();
                 }},
                {AAMEMADAPTER_DUMP_REQ_MSG, 1, [this](AaMessage&) { dumpToLog(); }},
                {AAMEMADAPTER_QUERY_REQ_MSG, sizeof(i32),
                 [this](AaMessage& request) {
                     debug("Query requested");
                     answerQuery(request);
                 }},
                {AAMEMADAPTER_HEAP_TRACE_DELAY_TMO_MSG, 0,
                 [this](AaMessage&) { debug("Heap trace delay timeout"); }}};
    }

    // Returns the end of the start-up delay, or never if no delay is running. The first call reads
    // the delay: 0 follows the settings at once, radUndecided registers the listeners but doesn't
    // derive the state, and another value is a number of seconds. With 30, the first call after 30
    // seconds or more starts following.
    Clock::time_point look() override
    {
        const auto text = [](const char* what) {
            return aaFormat("%s: Controller - %s", identity.function, what);
        };
        // The flag is set even if the listener is not enabled, so the delay is not considered
        // again later.
        if (!std::exchange(isDelayHandled_, true) && AaMemAdapter_TracePool_aamem_IsListenerEnabled()) {
            const u32 delay = AaConfigRadGetValue(aaRadKey("AaMemAdapterHeapTracingDelay"));
            if (delay == 0) {
                follow(text("Enables event listener for heap traces (without delay)"), true);
            } else if (delay == radUndecided) {
                follow(text("Keeps event listener disabled (disabled through RAD tag "
                            "AaMemAdapterHeapTracingDelay)"),
                       false);
            } else {
                print.inf("%s: Controller - Starts heap traces delay timer with %u sec", identity.function,
                          delay);
                endOfDelay_ = after(delay);
            }
        }
        // This relies on never being later than any clock reading. If
        // AaMemAdapter_Control_RegisterNow() came first, follow() returns at once and just the
        // timer is cleared.
        if (Clock::now() >= endOfDelay_) {
            follow(text("Enables event listener for heap traces (after delay time)"), true);
            endOfDelay_ = never;
        }
        return endOfDelay_;
    }

    void end() override
    {
        // Clearing the flag lets begin() subscribe again after a restart. isRegistered_ stays set,
        // because the listeners registered in follow() remain.
        if (const AaConfigTagLock lock; std::exchange(isSubscribed_, false))
            for (const u32 key : followedKeys)
                AaConfigRadUnSubscribeNotifs(key, address());
    }

    // Returns true if this call has subscribed.
    bool subscribe()
    {
        // The address is tested first. Otherwise a call before the start of the EU would set the
        // flag, and begin() would not subscribe any more. The caller must hold the tag lock.
        if (!address() || std::exchange(isSubscribed_, true))
            return false;
        for (const u32 key : followedKeys)
            AaConfigRadSubscribeNotifs(key, address());
        print.inf("%s: Subscribed update callback on ERadQox_AaMemAdapterHeapTracingEnable for Allocation "
                  "Tracing state",
                  "AaMemAdapter_AllocTracing_RegisterTagListeners");
        return true;
    }

    // removeDumpsOfTheDead() depends on this name: it looks for the prefix, the number after the
    // last underscore and the ending. The number also keeps processes with the same executable
    // apart.
    static void registerDumpFile()
    {
        const std::string name =
            aaFormat("%s%s_%u.txt", dumpPrefix, executableName().c_str(), AaProEeCurrent());
        // A result other than 0 is an error. It is just logged, and the controller runs on without
        // a file in snapshots.
        if (const i32 result =
                AaTrblFileRegister(name.c_str(), physicalName(name.c_str()).c_str(), EAaTrblPriority_High, 0,
                                   TrblPrepareFileCb, TrblStoreFileCb, TrblDeleteFileCb, nullptr))
            print.err("%s: Failed to register memory statistic file to AaTrbl (reason: %i)",
                      identity.function, result);
    }

    // Covers the pool AAMEM_POOL_BDM alone, whatever the request contains.
    void dumpToLog() const
    {
        print.inf("%s: Controller - Dump requested (CPID: 0x%X; %s)", identity.function,
                  AaSysComSicadGetCpid(address()), role());
        Sink sink = logSink();
        AaMemAdapterDump(AAMEMADAPTER_DUMP_TYPE_ALLOCATIONS, AAMEM_POOL_BDM, &sink);
    }

    bool isRegistered_ = false, isSubscribed_ = false; // guarded by the tag lock
    // This and the end of the delay need no lock, because look() alone uses them.
    bool isDelayHandled_ = false;
    Clock::time_point endOfDelay_ = never;
};

// Initialized at compile time, so that calls from static constructors of other files find a valid
// object.
constinit Controller instance;

} // namespace

// Hands out the base class; follow() and deriveAgain() are reached through the two functions
// below.
Eu& controller()
{
    return instance;
}

void deriveStateAgain()
{
    instance.deriveAgain();
}

} // namespace aamemadapter

// Has no effect while the adapter doesn't run, and the call is not remembered for a later start.
void AaMemAdapter_Control_RegisterNow(void)
{
    if (aamemadapter::isRunning())
        aamemadapter::instance.follow(
            "Controller - Enables event listener for heap traces (no matter if delay time elapsed or not)",
            true);
}
