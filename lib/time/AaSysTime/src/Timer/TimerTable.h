// All timers of the process, found by their id.
//
// A timer id is the index of a slot (1 to 4096) in its low half and the slot's generation in its high half.
// Slots are given out first freed, first used, and each time with the next generation, so that an expiry that
// is still on its way when its timer is deleted meets no other timer.
//
// The table's lock also decides who has a timer's message: a message changes its owner, or dies, only while
// the lock is held. So an EU that ends has either taken its timers' messages along or finds that they are no
// longer its own. Under the lock messages are copied, taken and destroyed and POSIX timers armed; nothing is
// sent and no EU started.
#pragma once
#include "AaSysTimer.h"
#include <memory>
#include <mutex>
#include <time.h>
#include <utility>
#include <variant>

struct AaTimerMessage {
    void* message;
    u32 owner; // the EU that had the message at the creation; 0: a thread without queue
};

struct AaTimerCallback {
    TAaSysTimerCallback function;
    void* parameter;
    u32 parameterSize;
    std::shared_ptr<u8[]> copy; // keeps parameter alive when the timer has its own
    u32 priority;               // of the EUs that run the function
    char creator[20];           // name of the EU that created the timer
};

struct AaTimer {
    TAaSysTimerId id = 0;
    timer_t posixTimer = {};
    itimerspec times = {};
    u64 notBefore =
        0; // no expiry counts before this time (CLOCK_MONOTONIC, ns): it was meant for an earlier setting
    std::variant<AaTimerMessage, AaTimerCallback> work;
    std::unique_ptr<AaTimer> next; // in a list of removed timers

    bool oneShot() const { return times.it_interval.tv_sec == 0 && times.it_interval.tv_nsec == 0; }
    int arm(); // with times; 0 or errno
};

class AaTimerTable {
public:
    static constexpr u32 capacity = 4096;

    // All but allocate are called with the lock held.
    std::mutex lock;

    TAaSysTimerId allocate(); // a free id, 0 when there is none
    void release(TAaSysTimerId id);
    void add(AaTimer* timer) { slots_[index(timer->id)].timer = timer; } // under an allocated id
    AaTimer* find(TAaSysTimerId id) const;
    std::unique_ptr<AaTimer> remove(AaTimer* timer); // and releases its id
    // Removes the timers that fit, and gives them as a list.
    template <class Fits>
    std::unique_ptr<AaTimer> removeAll(Fits fits)
    {
        std::unique_ptr<AaTimer> removed;
        for (u32 i = 1; used_ != 0 && i <= capacity; ++i) {
            if (!slots_[i].timer || !fits(*slots_[i].timer))
                continue;
            auto timer = remove(slots_[i].timer);
            timer->next = std::move(removed);
            removed = std::move(timer);
        }
        return removed;
    }

private:
    struct Slot {
        AaTimer* timer;
        u16 generation;
        u16 nextFree;
    };
    static u32 index(TAaSysTimerId id) { return id & 0xFFFF; }

    Slot slots_[capacity + 1] = {}; // slot 0 is not used
    u32 used_ = 0;
    u32 fresh_ = 1; // slots from here on were never used
    u16 firstFree_ = 0, lastFree_ = 0;
};

// Ending EUs still look for their timers while the process runs its exit handlers: the table is never
// destroyed.
extern AaTimerTable aaTimerTable;
static_assert(std::is_trivially_destructible_v<AaTimerTable>);
