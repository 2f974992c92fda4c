#include "AaPro.h"
#include <atomic>

namespace {
constexpr u32 eventCount = 2;
constinit std::atomic<TAaProEventListener> listeners[eventCount] = {};
} // namespace

TAaProEventListener AaProEventListenerSet(u32 eventType, TAaProEventListener listener)
{
    return eventType < eventCount ? listeners[eventType].exchange(listener) : nullptr;
}

void AaProEventHandle(u32 eventType, const SAaProEuEvent* event)
{
    if (eventType >= eventCount)
        return;
    if (TAaProEventListener listener = listeners[eventType].load(std::memory_order_acquire))
        listener(eventType, event);
}
