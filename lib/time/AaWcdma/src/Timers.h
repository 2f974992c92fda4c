// Frame timers. Any thread takes a record from the table and sends its address to the timer EU; from there on
// the record is the EU's, but for the mark that deletes it. The EU allocates nothing but messages, and sleeps
// on its queue while it has no timer.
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
    Timer* next; // in its frame's slot, or among the free
    State state;
    bool hasExpired;
    std::atomic<bool> isDeleted;
};

struct StartInd {
    u64 timer; // its address; anybody can send any number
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
    Timer* add(const Order& order); // NULL when all are in use
    Timer* claim(u64 address);      // NULL unless a timer lies there that is still to start
    u32 markDeleted(u32 id);
    void release(Timer& timer);
    void clear();

private:
    std::mutex mutex_;
    u32 everUsed_ = 0; // ids come back as late as possible
    TimerList free_;
    std::array<Timer, mostTimers> timers_{};
};

// One slot for each frame number.
class Wheel {
public:
    Wheel(Table& table, TAaSysComSicad sender) : table_(table), sender_(sender) {}
    bool isEmpty() const { return count_ == 0; }
    // Handles every frame up to this one. A step of more than half the circle is a clock that was set back:
    // then nothing expires. Only a process that was halted for so long has really missed those frames.
    void turnTo(u32 frame, u64 now = aaNow());
    // The wheel must have reached the frame of its creation.
    void start(Timer& timer);

private:
    void turnBackTo(u32 frame);
    bool expire(Timer& timer); // false: that was its end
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
