// Frame timers. Any thread takes a record from the table and sends its address to the timer EU. From then on
// only the EU uses the record; other threads may only mark it as deleted. The EU allocates nothing but
// messages. It sleeps on its queue while there is no timer.
#pragma once
#include "AaClock.h"
#include "AaFeaturePrint.h"
#include "AaWcdma.h"
#include <array>
#include <atomic>
#include <mutex>

namespace wcdma {

constexpr AaFeaturePrint print{aaRadKey("AaWcdmaTime")};
constexpr u32 frameCount = 4096;
constexpr u32 mostTimers = 5000;

struct Order {
    TAaSysComSicad receiver;
    u32 createdAt, frame, period;
};

struct Timer : Order {
    enum class State : u8 { Free, Announced, Running };
    u32 id;
    Timer* next; // in the slot of its frame, or in the free list
    State state;
    bool hasExpired;
    std::atomic<bool> isDeleted;
};

struct StartInd {
    u64 timer; // the timer's address; check it, because any program can send one
    u32 isDueNow;
    u32 unused;
};
static_assert(sizeof(StartInd) == 16);

// First in, first out.
struct TimerList {
    void add(Timer& timer);
    Timer* take();
    Timer *first = nullptr, *last = nullptr;
};

class Table {
public:
    Timer* add(const Order& order); // returns NULL when all are in use
    Timer* claim(u64 address);      // returns NULL unless a timer at this address waits for its start
    u32 markDeleted(u32 id);
    void release(Timer& timer);
    void clear();

private:
    std::mutex mutex_;
    u32 everUsed_ = 0; // an id is reused as late as possible
    TimerList free_;
    std::array<Timer, mostTimers> timers_{};
};

// One slot for each frame number.
class Wheel {
public:
    Wheel(Table& table, TAaSysComSicad sender) : table_(table), sender_(sender) {}
    bool isEmpty() const { return count_ == 0; }
    // Handles all frames up to this one. If the step is more than half the circle, the clock was set back and
    // nothing expires, unless the process was stopped for that long and has really missed these frames.
    void turnTo(u32 frame, u64 now = aaNow());
    // The wheel must have reached the frame in which the timer was created.
    void start(Timer& timer);

private:
    void turnBackTo(u32 frame);
    bool expire(Timer& timer); // returns false if the timer has ended
    void noteMissed(u32 gap, u32 frame);

    Table& table_;
    const TAaSysComSicad sender_;
    std::array<TimerList, frameCount> slots_;
    u32 latest_ = 0, count_ = 0;
    u64 turnedAt_ = 0;
    u32 missed_ = 0, largestGap_ = 0;
    u64 missedSince_ = 0;
};

} // namespace wcdma
