// All timers of the process, found by their id.
//
// The low half of a timer id is the index of a slot (1 to 4096), the high half is the slot's generation. The
// slot that has been free longest is used first, each time with the next generation. So an expiry that
// arrives after its timer was deleted matches no other timer.
//
// The table's lock also protects the owner of a timer's message: a message changes its owner, or is deleted,
// only with the lock held. So an ending EU either deletes its timers' messages, or finds that it no longer
// owns them. With the lock held, messages are copied, taken and deleted, and POSIX timers armed; but no
// message is sent and no EU started.
#pragma once
#include "AaSysTimer.h"
#include <memory>
#include <mutex>
#include <time.h>
#include <utility>
#include <variant>

struct AaTimerMessage {
    void* message;
    u32 owner; // the EU that owned the message when the timer was created; 0: a thread without queue
};

struct AaTimerCallback {
    TAaSysTimerCallback function;
    void* parameter;
    u32 parameterSize;
    std::shared_ptr<u8[]> copy; // keeps parameter alive if the timer has its own copy
    u32 priority;               // of the EUs that run the function
    char creator[20];           // name of the EU that created the timer
};

struct SAaTimer {
    TAaSysTimerId id = 0;
    timer_t posixTimer = {};
    itimerspec times = {};
    u64 notBefore = 0; // an earlier expiry (CLOCK_MONOTONIC, ns) belongs to an older setting and is ignored
    std::variant<AaTimerMessage, AaTimerCallback> work;
    std::unique_ptr<SAaTimer> next; // links removed timers

    bool oneShot() const { return times.it_interval.tv_sec == 0 && times.it_interval.tv_nsec == 0; }
    int arm(); // starts the timer with times; returns 0 or errno
};

class AaTimerTable {
public:
    static constexpr u32 capacity = 4096;

    // Hold the lock for all calls except allocate.
    std::mutex lock;

    TAaSysTimerId allocate(); // returns a free id, or 0
    void release(TAaSysTimerId id);
    void add(SAaTimer* timer) { slots_[index(timer->id)].timer = timer; } // the id must be allocated
    SAaTimer* find(TAaSysTimerId id) const;
    std::unique_ptr<SAaTimer> remove(SAaTimer* timer); // also releases its id
    // Removes the timers for which fits returns true. Returns them as a list.
    template <class Fits>
    std::unique_ptr<SAaTimer> removeAll(Fits fits)
    {
        std::unique_ptr<SAaTimer> removed;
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
        SAaTimer* timer;
        u16 generation;
        u16 nextFree;
    };
    static u32 index(TAaSysTimerId id) { return id & 0xFFFF; }

    Slot slots_[capacity + 1] = {}; // slot 0 is not used
    u32 used_ = 0;
    u32 fresh_ = 1; // the first slot that was never used
    u16 firstFree_ = 0, lastFree_ = 0;
};

// Never destroyed: ending EUs look for their timers even while the process runs its exit handlers.
extern AaTimerTable aaTimerTable;
static_assert(std::is_trivially_destructible_v<AaTimerTable>);
