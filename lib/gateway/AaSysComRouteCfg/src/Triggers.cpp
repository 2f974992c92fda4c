#include "Triggers.h"
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "Print.h"
#include <algorithm>
#include <condition_variable>
#include <list>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

namespace AaRouteCfg {

namespace {

struct Trigger {
    u32 id;
    std::string tag;
    std::map<Kind, std::list<std::function<void()>>> definitions; // the latest first
};

struct State {
    std::mutex lock;
    std::condition_variable hasFired;
    std::list<Trigger> waiting, fired;
    u32 iTriggerCount = 0;
};
State& state = *new State;

void aaSysComRouteCfg_Listener(const char* tag, const void*, u32)
{
    print.inf("%s: %s tag triggered", __func__, tag);
    const std::lock_guard held(state.lock);
    const auto trigger = std::ranges::find(state.waiting, tag, &Trigger::tag);
    if (trigger == state.waiting.end())
        return;
    state.fired.splice(state.fired.end(), state.waiting, trigger);
    state.hasFired.notify_all();
}

// Returns false if no trigger is left.
bool registerFired(bool waits)
{
    std::unique_lock held(state.lock);
    if (waits)
        state.hasFired.wait(held, [] { return !state.fired.empty() || state.waiting.empty(); });
    const std::list<Trigger> fired = std::exchange(state.fired, {});
    const bool isAnyLeft = !state.waiting.empty();
    held.unlock();
    for (const Trigger& trigger : fired) {
        print.in(__func__).dbg("triggerId %d", int(trigger.id));
        for (const auto& [kind, registrations] : trigger.definitions)
            for (const auto& registration : registrations)
                registration();
    }
    return isAnyLeft;
}

u32 AaSysComRouteCfgTriggerThread(void*)
{
    while (registerFired(true)) {
    }
    return 0;
}

} // namespace

u32 triggerIdOf(const std::string& tag)
{
    const std::lock_guard held(state.lock);
    const auto known = std::ranges::find(state.waiting, tag, &Trigger::tag);
    if (known != state.waiting.end())
        return known->id;
    state.waiting.push_front({++state.iTriggerCount, tag});
    return state.iTriggerCount;
}

void holdBack(u32 triggerId, Kind kind, std::function<void()> registration)
{
    const std::lock_guard held(state.lock);
    const auto trigger = std::ranges::find(state.waiting, triggerId, &Trigger::id);
    if (trigger != state.waiting.end())
        trigger->definitions[kind].push_front(std::move(registration));
}

void watchTriggers()
{
    constexpr u32 stackSize = 4096, priority = 12;
    std::vector<std::string> tags;
    {
        const std::lock_guard held(state.lock);
        for (const Trigger& trigger : state.waiting)
            tags.push_back(trigger.tag);
    }
    for (const std::string& tag : tags)
        if (AaConfigTagRegister(tag.c_str(), aaSysComRouteCfg_Listener) != EAaConfigRet_Ok)
            print.wrn("Unable to add Listener for tag %s", tag.c_str());
    if (!registerFired(false))
        return;
    TAaProEuId euId;
    if (const u32 result = AaSysComEuCreateAndStart(&euId, "RouteCfgTrigger", AaSysComRouteCfgTriggerThread,
                                                    stackSize, priority, nullptr, 0))
        print.err("%s: RouteCfgTrigger thread creation failed (result %d)", __func__, int(result));
}

} // namespace AaRouteCfg
