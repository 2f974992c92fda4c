// Starts and stops the tech-log server. In the daemon, files are registered before SysCom and the broker
// exist, so the EU first waits for their tags. The process may stop at any time, even inside a callback.
#include "TechLogServer.h"
#include "AaConfigTag.h"
#include "AaProcFile.h"
#include "AaTagNames.h"
#include "Print.h"
#include "Requests.h"
#include <condition_variable>

namespace aaTrbl {

namespace {
constexpr char niceLevelTag[] = "qox.service.aatrbl.thread.nice.level";
constexpr u32 stackSize = 2048;
constexpr TAaProEuPriority priority = 6;
constexpr std::chrono::seconds stopPatience{1};

// One run of the EU. It may continue after AaTrblTechLogSrvStop has stopped waiting for it.
struct Run {
    // Set with the lock held, so that an EU about to wait can't miss it. It is atomic because it
    // is also read without the lock.
    std::atomic<bool> isStopping{false};
    // Whoever exchanges this for 0 calls unpublish. So it happens once, even if the EU and
    // AaTrblTechLogSrvStop get there together.
    std::atomic<TAaSysComSicad> address{0};
    bool hasEnded = false;
};

// The lock is taken with the tag lock held, so call nothing while you hold it.
struct Shared {
    std::atomic<bool> watchesOthers{false};
    std::mutex lock;
    std::condition_variable changed;
    // Counts the calls of AaTrblTagServer, whatever the tag. A waiter looks for a change, not for
    // a certain value.
    u64 tagsSet = 0;
    bool isAllowed = false;
    std::shared_ptr<Run> current;
};

// The object is never deleted, because an EU may still use the lock while the process exits and
// destroys its static objects.
Shared& shared()
{
    static Shared& all = *new Shared;
    return all;
}

template <class Change>
void announce(Change change)
{
    // The mutex isn't recursive, so change must not call announce itself.
    const AaMutexLock held(shared().lock);
    change();
    shared().changed.notify_all();
}

void AaTrblTagServer(const char*, const void*, u32)
{
    announce([] { ++shared().tagsSet; });
}

// Returns false if the process stops first.
bool AaTrblWaitForTag(const Run& run, const char* tag)
{
    print.inf("%s(): waiting for %s", __func__, tag);
    std::unique_lock held(shared().lock);
    // The count is read before registering, so a callback during the registration isn't lost: if
    // it was 3 and is now 4, the wait ends at once. The lock is free meanwhile, because the
    // callback takes it while holding the tag lock, and the opposite order could deadlock.
    const u64 before = shared().tagsSet;
    held.unlock();
    AaConfigTagRegister(tag, AaTrblTagServer);
    held.lock();
    shared().changed.wait(held, [&] { return run.isStopping || shared().tagsSet != before; });
    held.unlock();
    AaConfigTagUnregister(tag, AaTrblTagServer);
    if (!run.isStopping)
        print.inf("%s(): got %s", __func__, tag);
    return !run.isStopping;
}

void serveAt(Run& run, TAaSysComCpid cpid)
{
    // As soon as the own node id is known, the remaining tags need no wait.
    for (const char* tag : {aaTagSysComOnline, aaTagOwnNid})
        if (!AaSysComGetOwnNid() && !AaTrblWaitForTag(run, tag))
            return;
    const TAaSysComSicad address = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    print.inf("AaTrblTechLogSrv running (EuId 0x%x, CpId 0x%x, Sicad 0x%x)!", AaProEuCurrent(), cpid,
              address);
    if (!AaTrblWaitForTag(run, aaTagBrokerLocalOnline))
        return;
    // The address is stored before isStopping is read, while AaTrblTechLogSrvStop sets isStopping
    // before it reads the address. So at least one side notices the other: either no server runs
    // here, or the stop request has an address to go to.
    run.address = address;
    if (!run.isStopping)
        Requests(address, run.isStopping, shared().watchesOthers).run();
    if (run.address.exchange(0))
        unpublish(address);
}

u32 AaTrblTechLogSrv(void* argument)
{
    // The EU owns this heap object. Its shared_ptr keeps the Run alive after AaTrblTechLogSrvStop
    // has given up its own.
    const std::unique_ptr<std::shared_ptr<Run>> owner(static_cast<std::shared_ptr<Run>*>(argument));
    Run& run = **owner;
    if (u32 niceness; AaConfigTagGetU32(niceLevelTag, &niceness) == EAaConfigRet_Ok)
        AaProEuSetNiceness(AaProEuCurrent(), i32(niceness));
    if (AaTrblWaitForTag(run, aaTagSysComRegisterDynamicReady)) {
        if (const TAaSysComCpid cpid = AaSysComEuUserRegister(0)) {
            serveAt(run, cpid);
            AaSysComUserDeregister(cpid);
            print.inf("%s(): AaTrblTechLogSrv stopped! (unregistered cpid = %d)", __func__, cpid);
        } else {
            print.err("%s(): unable to register cpid: %d (got %d)", __func__, 0, cpid);
        }
    }
    // Every path comes here, also after a failed registration or a stop during a wait.
    // AaTrblTechLogSrvStop waits for it, and startTechLogSrvEu makes no new run while the current
    // one lacks it.
    announce([&] { run.hasEnded = true; });
    return 0;
}
} // namespace

void allowServer()
{
    announce([] { shared().isAllowed = true; });
}

void watchOtherServers()
{
    shared().watchesOthers = true;
}

bool isServer(TAaProEuId eu)
{
    char name[AAPRO_EU_NAME_LENGTH] = {}; // the kernel truncates the name
    aaReadThreadName(eu, name, sizeof name);
    // Linux keeps 15 characters of a thread's name, here "AaTrblTechLogSr", so a prefix must do.
    // An empty name is a prefix too.
    return eu && std::string_view(serverName).starts_with(name);
}

// Does nothing while the EU runs. After a failed start, the next registration tries again.
void startTechLogSrvEu()
{
    const AaCancelGuard cancel;
    std::shared_ptr<Run> run;
    // Checking and setting under one lock lets only one of several simultaneous registrations
    // start an EU.
    announce([&] {
        if (shared().isAllowed && (!shared().current || shared().current->hasEnded))
            run = shared().current = std::make_shared<Run>();
    });
    if (!run)
        return;
    print.inf("%s(): Starting TechLogSrv", __func__);
    auto* const argument = new std::shared_ptr<Run>(run);
    TAaProEuId eu;
    if (const u32 error =
            AaSysComEuCreateAndStart(&eu, serverName, AaTrblTechLogSrv, stackSize, priority, argument, 0)) {
        print.err("%s(): Failed to create %s, error %u", __func__, serverName, error);
        // The EU would have deleted the argument, but it doesn't exist. Marking the run as ended
        // permits the next attempt.
        delete argument;
        announce([&] { run->hasEnded = true; });
    }
}

void AaTrblTechLogSrvStop()
{
    static constexpr char step[] = "AaTrblEeShutdown";
    std::shared_ptr<Run> run;
    announce([&] {
        shared().isAllowed = false;
        // The move leaves current null, so after allowServer a new run can start even if this one
        // still hangs in a callback.
        if ((run = std::move(shared().current)))
            run->isStopping = true;
    });
    if (!run)
        return print.inf("%s(): AaTrblTechLogSrv has not been started.", step);
    print.inf("%s(): AaTrblTechLogSrv has been started. Sending stop request!", step);
    // An EU that waits for a tag has been woken by announce. One that has an address gets a
    // message as well.
    if (const TAaSysComSicad address = run->address)
        if (!AaMessage::create(AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG, 0, address).send(address))
            print.err("%s(): Failed to create message!", __func__);
    if (std::unique_lock held(shared().lock);
        shared().changed.wait_for(held, stopPatience, [&] { return run->hasEnded; }))
        return;
    print.wrn("%s(): AaTrblTechLogSrv is busy, going on without it.", step);
    if (const TAaSysComSicad address = run->address.exchange(0))
        unpublish(address);
}

} // namespace aaTrbl
