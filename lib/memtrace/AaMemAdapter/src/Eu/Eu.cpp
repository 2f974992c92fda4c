/*
 * Runs the adapter's daemon threads and the message loop they share. startEus() gives each Eu a
 * thread that enters run(), which registers with SysCom, publishes address_ and stays in serve()
 * until a shutdown request arrives. stop() sets isStopping_ and then asks by message, so that a
 * loop waiting without a deadline also ends. On the master EE the loops take messages but don't
 * call look() until onConfigReady() has set isConfigured, so markAsMasterEe() has to come before
 * startEus().
 */
#include "Eu/Eu.h"
#include "AaPro.h"
#include "AaSysComAsk.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Eu/Eus.h"

#include <thread>

namespace aamemadapter {
namespace {

constexpr u32 stackSize = 4096, registrationAttempts = 20, shutdownPatienceUs = 300'000;
constexpr i32 niceness = 10;

constinit std::atomic<bool> isMasterEe{false}, isConfigured{true};

std::array<Eu*, 3> all()
{
    return {&runtimeObserver(), &runtimeTracer(), &controller()};
}

void onConfigReady(const char* name, const void*, u32)
{
    // A missing or zero tag is ignored, and the exchange lets only the first ready signal wake the
    // EUs.
    if (aaTagU32(name).value_or(0) != 0 && !isConfigured.exchange(true))
        for (const Eu* eu : all())
            eu->wake();
}

u32 microsecondsUntil(Clock::time_point deadline)
{
    if (deadline == never)
        return AASYSCOM_WAIT_FOREVER;
    // Rounding up avoids waking just before the deadline: 1.5 µs left gives 2. An overdue deadline
    // gives 1, and a distant one is cut to INT32_MAX, about 35 minutes, after which the loop looks
    // again.
    const i64 left = std::chrono::ceil<std::chrono::microseconds>(deadline - Clock::now()).count();
    return u32(std::clamp<i64>(left, 1, INT32_MAX));
}

} // namespace

void markAsMasterEe()
{
    isMasterEe = true;
    isConfigured = false;
}

void startEus()
{
    if (isMasterEe)
        AaConfigTagRegister(aaTagStartupConfigReady, onConfigReady);
    for (Eu* eu : all())
        eu->start();
}

void stopEus()
{
    for (Eu* eu : {&controller(), &runtimeTracer(), &runtimeObserver()})
        eu->stop();
}

const char* Eu::role()
{
    return isMasterEe ? "Master EE" : "Slave EE";
}

void Eu::start()
{
    // Clears the flag of an earlier stop(), so that an EU can be started again.
    isStopping_ = false;
    EAaProEuSchedulingPolicy policy = EAaProEuSchedulingPolicy_Background;
    AaProEeGetDefaultSchedulingPolicy(&policy);
    const TAaProEuEntryPoint entry = [](void* argument) {
        (*static_cast<Eu**>(argument))->run();
        return 0u;
    };
    Eu* const self = this;
    TAaProEuId id;
    if (const u32 result =
            AaSysComEuCreateAndStartWithPolicy(&id, identity_.name, entry, stackSize, policy,
                                               identity_.priority, niceness, &self, sizeof self, 0))
        print.err("%s: %s failed to start! (Could not create the EU: %u)", identity_.function,
                  identity_.title, result);
}

// An EU without an address checks isStopping_ later. A busy EU ends when it is done.
void Eu::stop()
{
    // Must be set before address_ is read. run() does the reverse, storing address_ and then
    // reading the flag, so at least one side notices the other.
    isStopping_ = true;
    const TAaSysComSicad target = address_;
    if (!target)
        return;
    if (const AaAsker asker; asker)
        asker.ask(AaMessage::with(AAMEMADAPTER_SHUTDOWN_REQ_MSG, u32(0), target), shutdownPatienceUs);
    else
        print.err("%s: Failed to shutdown %s! (Could not register to SysCom.)", identity_.function,
                  identity_.title);
}

void Eu::wake() const
{
    if (const TAaSysComSicad own = address_)
        AaMessage::with(identity_.tick, Timeout::Look, own).send(own);
}

// Tries about once a second, 20 times at most, and returns 0 if it fails or the EU is told to
// stop.
TAaSysComCpid Eu::tryToRegister() const
{
    for (u32 attempt = 0; attempt < registrationAttempts && !isStopping_; ++attempt) {
        if (const TAaSysComCpid cpid = AaSysComUserRegister(0, AaProEuCurrent()))
            return cpid;
        std::this_thread::sleep_for(std::chrono::seconds(1));
    }
    return 0;
}

void Eu::run()
{
    const char *const function = identity_.function, *const title = identity_.title;
    const TAaSysComCpid cpid = tryToRegister();
    if (!cpid) {
        if (!isStopping_)
            print.err("%s: %s failed to start! (Could not register to SysCom)", function, title);
        return;
    }
    address_ = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    print.dbg("%s: %s registered to SysCom (CPID: 0x%X, %u)", function, title, cpid, cpid);
    if (!isStopping_)
        serve();
    else if (const AaMessage request = AaMessage::receive(shutdownPatienceUs)) // the request may still arrive
        request.replyWith(AAMEMADAPTER_SHUTDOWN_RESP_MSG, u32(0)).send();
    address_ = 0;
    AaSysComUserDeregister(cpid);
    print.inf("%s: ... %s - Daemon shutdown succeeded", function, title);
}

void Eu::serve()
{
    AaServer server(print, identity_.function, begin());
    server.onUnknown = [&](AaMessage& message) {
        if (message.id() != AAMEMADAPTER_SHUTDOWN_REQ_MSG || !isStopping_) // any program can send it
            return print.err("%s: %s - Received a message with unknown messageId 0x%x", identity_.function,
                             identity_.title, message.id());
        debug("Daemon shutdown requested ...");
        // Runs before the reply, so the asker hears back only after the cleanup. address_ is still
        // valid here, because run() clears it after serve() returns.
        end();
        message.replyWith(AAMEMADAPTER_SHUTDOWN_RESP_MSG, u32(0)).send();
        server.stop();
    };
    // Without a complete configuration, or while stopping, the EU waits for messages alone. The
    // tick sent by wake() then brings it back here to test both flags again.
    while (server.serve(microsecondsUntil(isConfigured && !isStopping_ ? look() : never))) {
    }
}

} // namespace aamemadapter
