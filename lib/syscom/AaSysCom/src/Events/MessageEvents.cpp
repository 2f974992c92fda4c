// Listeners for the messages of this process.
//
// Sending and receiving threads call the listeners without a lock. A call increments the slot's counter and
// then checks that the slot is still open. Before a slot is changed, it is closed, and the change waits, for
// a limited time, until the counter is 0. Only one thread at a time may add or remove listeners.
#include "AaSysComInternal.h"
#include "AaSysComStart.h"
#include "AaSysTime.h"
#include "Print.h"
#include <algorithm>
#include <span>
#include <thread>

namespace {

constexpr u32 maxEvents = 6;
constexpr u32 maxListeners = 8;
constexpr u32 pollUs = 5000;
constexpr u32 patienceUs = 200000;

struct Slot {
    std::atomic<TAaSysComMsgEventListener> listener{nullptr};
    std::atomic<u32> open{0};
    std::atomic<u32> calls{0};
    const std::atomic<u32>* gate = nullptr; // 0 while the listener needs no calls
};
struct Event {
    Slot slots[maxListeners];
    std::atomic<u32> count{0};
};
constinit Event events[maxEvents];

// Counts a running call. The destructor also runs if the listener ends the thread.
class Call {
public:
    explicit Call(std::atomic<u32>& calls) : calls_(calls) { ++calls_; }
    ~Call() { --calls_; }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

private:
    std::atomic<u32>& calls_;
};

void AaSysComEventListenerMsgStub(u32, void*)
{
    print.wrn("%s: execution flow should not get here!", __func__);
}

void* printable(TAaSysComMsgEventListener listener)
{
    return reinterpret_cast<void*>(listener);
}

Slot* find(Event& event, TAaSysComMsgEventListener listener)
{
    Slot* end = event.slots + event.count;
    Slot* slot = std::find_if(event.slots, end, [=](const Slot& s) { return s.listener == listener; });
    return slot == end ? nullptr : slot;
}

void close(u32 event, u32 number, TAaSysComMsgEventListener listener, const char* format)
{
    Slot& slot = events[event].slots[number];
    slot.open = 0;
    for (u32 i = 0; i < 100 && slot.calls; ++i)
        std::this_thread::yield(); // most calls are short
    for (u32 waited = 0; slot.calls; waited += pollUs) {
        if (waited >= patienceUs) {
            print.wrn(format, "AaSysComEventListenerMsgRemove", int(event), int(number), printable(listener));
            return;
        }
        AaSysTimeSleep(pollUs, EAaSysTimeScale_Microseconds);
    }
}

// Returns false if the slot is closed.
bool callIfOpen(Slot& slot, u32 event, void* message)
{
    if (!slot.open) // otherwise, the counter might never become 0
        return false;
    Call call(slot.calls);
    if (!slot.open)
        return false;
    slot.listener.load()(event, message);
    return true;
}

// Makes the word that all listeners share the gate; if they share none, aaSysComTracing.
void chooseGate()
{
    const std::atomic<u32>* common = nullptr;
    for (const Event& event : events)
        for (const Slot& slot : std::span(event.slots, event.count))
            common = !common || common == slot.gate ? slot.gate : &aaSysComTracing;
    aaSysComTraceGate = common ? common : &aaSysComTracing;
}

} // namespace

u32 AaSysComEventListenerMsgSet(u32 event, TAaSysComMsgEventListener listener)
{
    aaSysComListenWhile(event, listener, aaSysComTracing);
    return 0;
}

void aaSysComListenWhile(u32 event, TAaSysComMsgEventListener listener, const std::atomic<u32>& word)
{
    if (!aaSysComTracing)
        for (Event& each : events)
            each.count = 0;
    if (!listener || event >= maxEvents || events[event].count >= maxListeners ||
        find(events[event], listener))
        return;
    const u32 number = events[event].count;
    Slot& slot = events[event].slots[number];
    slot.listener = listener;
    slot.gate = &word;
    slot.open = 1;
    ++events[event].count;
    print.inf("%s: Added listener [%d, %d, %p]", __func__, int(event), int(number), printable(listener));
    aaSysComTracing = 1;
    chooseGate();
}

u32 AaSysComEventListenerMsgRemove(u32 event, TAaSysComMsgEventListener listener)
{
    if (!listener || event >= maxEvents)
        return 0;
    Event& e = events[event];
    Slot* slot = find(e, listener);
    if (!slot)
        return 0;
    const u32 number = u32(slot - e.slots);
    const u32 last = e.count - 1;
    close(event, number, listener, "%s: Failed to count down the sentinel for removed listener [%d, %d, %p]");
    if (number != last) {
        const TAaSysComMsgEventListener moved = e.slots[last].listener;
        close(event, last, moved, "%s: Failed to count down the sentinel for shifted listener [%d, %d, %p]");
        slot->listener = moved;
        slot->gate = e.slots[last].gate;
        slot->open = 1;
    }
    e.slots[last].listener = AaSysComEventListenerMsgStub;
    e.count = last;
    print.inf("%s: Removed listener [%d, %d, %p]", __func__, int(event), int(number), printable(listener));
    if (std::all_of(std::begin(events), std::end(events), [](const Event& each) { return !each.count; }))
        aaSysComTracing = 0;
    chooseGate();
    return 1;
}

void AaSysComHandleMsgEvent(u32 event, void* message)
{
    if (event >= maxEvents || !aaSysComTracing)
        return;
    Event& e = events[event];
    for (u32 i = 0; i < e.count; ++i)
        if (!callIfOpen(e.slots[i], event, message))
            print.wrn("Message event handler [%d,%d,%p] locked by sentinel", int(event), int(i),
                      printable(e.slots[i].listener));
}

void AaSysComEventListenersInit()
{
    for (Event& event : events)
        for (Slot& slot : event.slots) {
            slot.open = 0;
            slot.calls = 0;
        }
}
