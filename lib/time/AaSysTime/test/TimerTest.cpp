/*
 * Tests the timers from outside, with real time and real threads. Message timers send to the
 * address of a TestUser, and the payload tells which timer expired and, where it matters, when it
 * was due; callback timers report through atomic counters. Several tests aim a delete or a reset
 * at the very moment of expiry and accept either outcome, as long as the return value agrees with
 * what arrives. Results are compared as plain numbers, with 0 for success.
 */
#include "TimeNode.h"
#include <atomic>
#include <cstring>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace {

// The test that fills the queue uses the next number for messages that are not expiries.
constexpr u16 expiryId = 0x2001;

// The payload of a timer's message. due is in microseconds of monotonicUs, and stays 0 where a
// test doesn't check it.
struct Expiry {
    u32 number;
    u64 due;
};

void* expiryMessage(TAaSysComSicad user, Expiry expiry = {})
{
    void* message = AaSysComMsgCreate(expiryId, sizeof expiry, user);
    memcpy(AaSysComMsgGetPayload(message), &expiry, sizeof expiry);
    // A message whose sender is 0 is refused by AaSysTimermCreate, as RefusesWhatItCannotDo
    // checks.
    AaSysComMsgSetSender(message, user);
    return message;
}

Expiry receive(u32 timeoutUs, void** kept = nullptr)
{
    void* message = AaSysComMsgReceive(timeoutUs);
    // The tests number their timers from 0, so ~0u can't be mistaken for an expiry.
    if (!message)
        return {~0u, 0};
    Expiry expiry;
    memcpy(&expiry, AaSysComMsgGetPayload(message), sizeof expiry);
    if (kept)
        *kept = message;
    else
        AaSysComMsgDestroy(&message);
    return expiry;
}

// Timers with latencies from 5 to 205 ms: each message must come once, complete and not early.
void runMany(u32 count)
{
    TestUser user;
    std::vector<TAaSysTimerId> ids(count);
    std::vector<u32> arrivals(count);
    for (u32 i = 0; i < count; ++i) {
        // Scatters the latencies, so that timers don't expire in the order of their creation: 5000
        // for i = 0, 12919 for 1, and 10894 for 26, where the product first exceeds 200000.
        const u32 latency = 5000 + i * 7919 % 200000;
        // The clock is read before the timer starts, so a message that arrives before due is
        // really early.
        ASSERT_EQ(0u, AaSysTimermCreate(&ids[i], latency, 0,
                                        expiryMessage(user.address(), {i, monotonicUs() + latency})));
    }
    for (u32 i = 0; i < count; ++i) {
        const Expiry expiry = receive(3000000);
        // Also catches a timeout, whose ~0u would otherwise be used as an index below.
        ASSERT_LT(expiry.number, count);
        ASSERT_GE(monotonicUs(), expiry.due);
        ASSERT_EQ(1u, ++arrivals[expiry.number]);
    }
    EXPECT_EQ(~0u, receive(1000).number);
    // A timer without a period is gone once it has expired, so its ID is no longer found.
    for (const TAaSysTimerId id : ids)
        ASSERT_EQ(1u, AaSysTimerDelete(id));
}

std::atomic<u32> calls, wrongBlocks;
// Reads 144 bytes whatever it was given, so a timer that passes it a null block must be ended
// before it expires.
u32 checkBlock(void* parameter)
{
    const auto* block = static_cast<const u8*>(parameter);
    for (u32 i = 0; i < 144; ++i)
        wrongBlocks += block[i] != 0xA5;
    // Counted last, so that whoever sees the call also sees its wrong bytes.
    ++calls;
    return 0;
}

} // namespace

TEST_F(TimerTest, ThousandsOfTimersFireOnceEach)
{
    for (int round = 0; round < 3; ++round) {
        std::atomic<bool> done = false;
        std::vector<std::thread> users;
        // 4 * 875 = 3500 timers, plus the one of churn, stay below the limit of 4096.
        for (int i = 0; i < 4; ++i)
            users.emplace_back([] { runMany(875); });
        std::thread churn([&] {
            TestUser user;
            while (!done) {
                TAaSysTimerId id;
                ASSERT_EQ(0u, AaSysTimermCreate(&id, 1000000, 0, expiryMessage(user.address())));
                ASSERT_EQ(0u, AaSysTimerDelete(id));
            }
        });
        for (auto& user : users)
            user.join();
        // Set only after the users have ended, so that timers are created and deleted during their
        // whole run.
        done = true;
        churn.join();
    }
    EXPECT_EQ(0u, runningTimers());
}

TEST_F(TimerTest, IdIsKnownBeforeTheFirstExpiry)
{
    TestUser user;
    for (int i = 0; i < 2000; ++i) {
        TAaSysTimerId id = 0;
        ASSERT_EQ(0u, AaSysTimermCreate(&id, 0, 0, expiryMessage(user.address(), {u32(i), 0})));
        ASSERT_EQ(u32(i), receive(10000000).number);
        ASSERT_NE(0u, id);
        // No message is handed back, because the expired timer has already sent it.
        ASSERT_EQ(nullptr, AaSysTimermDelete(id));
    }
}

// On a busy machine, messages may come late, but the timer itself must keep its period.
TEST_F(TimerTest, PeriodsKeepTheirMean)
{
    TestUser user;
    constexpr u32 period = 2000, count = 100, blur = 250;
    void* original = expiryMessage(user.address(), {42, 0});
    TAaSysTimerId id;
    // start and created enclose the unknown moment at which the timer really started.
    const u64 start = monotonicUs();
    ASSERT_EQ(0u, AaSysTimermCreate(&id, period, period, original));
    const u64 created = monotonicUs();
    // Returns the latest time at which the next expiry may be due. Repeats the reading if it was interrupted,
    // or if the result is not a whole number of periods after the timer's creation.
    auto nextExpiry = [&] {
        u64 due = 0;
        EXPECT_TRUE(waitFor([&] {
            u32 left = 0;
            const u64 before = monotonicUs();
            EXPECT_EQ(0u, AaSysTimerGetTime(id, &left));
            const u64 after = monotonicUs();
            // The remaining time was taken somewhere between before and after, so this is the
            // latest possible due time. If creation took 30 us and the reading 10, it may lie up
            // to 40 us past a whole period; a remainder of 900 is read again.
            due = after + left;
            return left > 0 && after - before < blur - 2 && // both times are rounded down
                   (due - start) % period <= (created - start) + (after - before);
        }));
        return due;
    };
    const u64 first = nextExpiry(); // measured, because the creation may have taken long
    for (u32 i = 0; i < count; ++i) {
        ASSERT_EQ(42u, receive(10000000).number);
        ASSERT_GE(monotonicUs(), start + u64(period) * (i + 1)); // not early
    }
    // The remainder wraps around: 1990 of 2000 means 10 us early, not 1990 late, so the shorter
    // way round is compared with blur.
    const u64 drift = (nextExpiry() + period - first) % period;
    EXPECT_LE(std::min(drift, period - drift), blur);
    // The timer sent copies, since receive destroyed what came. Deleting it returns the original,
    // which the caller owns again and must destroy.
    ASSERT_EQ(original, AaSysTimermDelete(id));
    ASSERT_EQ(AaProEuCurrent(), AaSysComMsgGetOwner(original));
    AaSysComMsgDestroy(&original);
}

TEST_F(TimerTest, ResetPutsOffAnExpiryThatIsAlreadyOnItsWay)
{
    TestUser user;
    for (int i = 0; i < 300; ++i) {
        TAaSysTimerId id;
        ASSERT_EQ(0u, AaSysTimermCreate(&id, 50, 0, expiryMessage(user.address())));
        // Waits 50 to 69 us for a timer of 50 us, so that the reset comes just before, during or
        // after the expiry.
        const u64 before = monotonicUs() + 50 + u64(i % 20);
        while (monotonicUs() < before)
            ;
        const u64 start = monotonicUs();
        // Success means that the old expiry must not arrive any more, even if it was under way:
        // the one message comes at least 3000 us after start. Otherwise it had already been sent,
        // and is received below.
        if (AaSysTimerReset(id, 3000) == 0) {
            ASSERT_EQ(0u, receive(10000000).number);
            ASSERT_GE(monotonicUs() - start, 3000u);
        } else {
            ASSERT_EQ(0u, receive(10000000).number);
        }
        ASSERT_EQ(2u, AaSysTimerReset(id, 3000));
    }
}

TEST_F(TimerTest, DeletingWhileItFires)
{
    TestUser user;
    u32 sent = 0, deleted = 0;
    constexpr u32 count = 3000;
    for (u32 i = 0; i < count; ++i) {
        TAaSysTimerId id;
        // Latencies of 20 to 79 us meet waits of 0 to 79 us, so some timers are deleted long
        // before they expire, some long after, and some at that moment.
        ASSERT_EQ(0u, AaSysTimermCreate(&id, 20 + i % 60, 0, expiryMessage(user.address())));
        const u64 until = monotonicUs() + i % 80;
        while (monotonicUs() < until)
            ;
        // 0 promises that no message was or will be sent. Each other timer must have sent exactly
        // one, so both counts add up to 3000.
        if (AaSysTimerDelete(id) == 0)
            ++deleted;
    }
    while (sent + deleted < count && receive(10000000).number != ~0u)
        ++sent;
    EXPECT_EQ(count, sent + deleted);
    EXPECT_EQ(~0u, receive(20000).number);
    EXPECT_EQ(0u, runningTimers());
}

TEST_F(TimerTest, TheTimersOfAnEndedEuAreDeleted)
{
    TestUser user;
    TAaSysTimerId mine, its;
    ASSERT_EQ(0u, AaSysTimermCreate(&mine, 60000000, 0, expiryMessage(user.address())));
    // Read while the first timer holds its message, so the pool must return to this size once the
    // 100 messages of the ended thread are released.
    const i32 free = AaSysComGetIpcMessagePoolFreeSize();
    std::thread([&] {
        TestUser other;
        for (int i = 0; i < 100; ++i)
            ASSERT_EQ(0u, AaSysTimermCreate(&its, 60000000, 0, expiryMessage(other.address())));
    }).join();
    EXPECT_EQ(1u, runningTimers());
    // its holds the last ID that the thread created; the timer went with the thread.
    EXPECT_EQ(1u, AaSysTimerDelete(its));
    EXPECT_EQ(free, AaSysComGetIpcMessagePoolFreeSize());
    EXPECT_EQ(0u, AaSysTimerDelete(mine));
}

TEST_F(TimerTest, AMessageWithANewOwnerIsNeitherSentNorDestroyed)
{
    TestUser user;
    void* messages[] = {expiryMessage(user.address()), expiryMessage(user.address())};
    TAaSysTimerId expiring, deleted;
    // The 200 ms give the other thread time to take the message before the expiry. The second
    // timer, of 1000 s, ends only by being deleted.
    ASSERT_EQ(0u, AaSysTimermCreate(&expiring, 200000, 0, messages[0]));
    ASSERT_EQ(0u, AaSysTimermCreateLong(&deleted, 1000, 0, messages[1]));
    std::thread([&] {
        TestUser other;
        for (void* message : messages)
            AaSysComMsgTake(message);
        EXPECT_EQ(0u, AaSysTimerDelete(deleted));
        EXPECT_TRUE(waitFor([] { return runningTimers() == 0; }));
        for (void* message : messages) {
            // Had a timer sent or destroyed its message, this thread would no longer own it.
            EXPECT_EQ(AaProEuCurrent(), AaSysComMsgGetOwner(message));
            AaSysComMsgDestroy(&message);
        }
    }).join();
    EXPECT_EQ(1u, AaSysTimerDelete(expiring));
    EXPECT_EQ(~0u, receive(1000).number);
}

TEST_F(TimerTest, OnlyAReceiverThatDoesNotReadMissesPeriods)
{
    TestUser user;
    std::vector<TAaSysTimerId> together(3000);
    // All 3000 expire at about the same time while nobody reads. The period of 60 s keeps a second
    // expiry out of the test.
    for (TAaSysTimerId& id : together)
        ASSERT_EQ(0u, AaSysTimermCreate(&id, 200000, 60000000, expiryMessage(user.address())));
    usleep(300000); // until all have expired
    for (size_t i = 0; i < together.size(); ++i)
        ASSERT_NE(~0u, receive(1000000).number);

    // These stand in the queue ahead of the expiries, so the first expiry has to be received
    // selectively.
    for (int i = 0; i < 500; ++i)
        AaSysComMsgSendC(expiryId + 1, nullptr, 0, user.address(), user.address(), 0);
    void* message = AaSysComMsgCreate(expiryId, 20000, user.address());
    AaSysComMsgSetSender(message, user.address());
    const u64 end = monotonicUs() + 1000000; // enough time to fill the pool several times
    TAaSysTimerId id;
    // In one second, 2000 expiries of 20000 bytes would need 40 MB if nothing held them back.
    ASSERT_EQ(0u, AaSysTimermCreate(&id, 500, 500, message));
    const u16 expiry[] = {1, expiryId};
    void* first = AaSysComMsgReceiveSelective(5000000, expiry);
    EXPECT_NE(nullptr, first) << "a burst of short messages leaves room";
    AaSysComMsgDestroy(&first);
    while (monotonicUs() < end)
        usleep(1000);
    // Expiries are dropped while the receiver doesn't read, so that the pool keeps room for
    // others.
    EXPECT_GT(50u, AaSysComGetIpcMessagePoolUsage());
    while (void* next = AaSysComMsgReceive(0))
        AaSysComMsgDestroy(&next);
    EXPECT_NE(~0u, receive(5000000).number); // the timer continues
    ASSERT_EQ(message, AaSysTimermDelete(id));
    AaSysComMsgDestroy(&message);
    // Periodic timers still exist after an expiry, so deleting them succeeds.
    for (const TAaSysTimerId other : together)
        ASSERT_EQ(0u, AaSysTimerDelete(other));
}

TEST_F(TimerTest, CallbacksGetTheBlockAsItWas)
{
    calls = wrongBlocks = 0;
    u8 block[144];
    memset(block, 0xA5, sizeof block);
    TAaSysTimerId id;
    ASSERT_EQ(0u, AaSysTimercCreate(&id, 0, 0, 3, checkBlock, block, sizeof block));
    // The callback may run after this, and must still see 0xA5: the timer has its own copy of the
    // block.
    memset(block, 0, sizeof block);
    EXPECT_TRUE(waitFor([] { return calls == 1; }));

    // Delete periodic timers while their expiries are being handled.
    memset(block, 0xA5, sizeof block);
    for (int i = 0; i < 500; ++i) {
        ASSERT_EQ(0u, AaSysTimercCreate(&id, 1, 100, u32(i % 4), checkBlock, block, sizeof block));
        // calls is 1 from the first part, so this waits for a callback of the new timer. Of the
        // others, every fourth gets 100 us to fire, and the rest are deleted at once.
        if (i == 0)
            EXPECT_TRUE(waitFor([] { return calls > 1; }));
        else if (i % 4 == 0)
            AaSysTimeSleep(100, EAaSysTimeScale_Microseconds);
        ASSERT_EQ(0u, AaSysTimerDelete(id));
    }
    u32 last;
    // A callback may still run after its timer was deleted, so the result is read only once 20 ms
    // have passed without a new call.
    do {
        last = calls;
        AaSysTimeSleep(20, EAaSysTimeScale_Milliseconds);
    } while (calls != last);
    EXPECT_EQ(0u, wrongBlocks);
}

TEST_F(TimerTest, SlowCallbacksOverlap)
{
    // Static, because a lambda that captures nothing is needed for a plain function pointer.
    static std::atomic<u32> inside, most;
    TAaSysTimerId id;
    ASSERT_EQ(0u, AaSysTimercCreate(
                      &id, 1000, 1000, 0,
                      [](void*) -> u32 {
                          const u32 now = ++inside;
                          if (now > most)
                              most = now;
                          // Twenty periods long, so the next expiries come while this call is
                          // still running.
                          AaSysTimeSleep(20, EAaSysTimeScale_Milliseconds);
                          --inside;
                          return 0;
                      },
                      nullptr, 0));
    EXPECT_TRUE(waitFor([] { return most >= 3; }));
    EXPECT_EQ(0u, AaSysTimerDelete(id));
    // Deleting doesn't wait for running callbacks, and these should not run on into the next test.
    EXPECT_TRUE(waitFor([] { return inside == 0; }));
}

TEST_F(TimerTest, RefusesWhatItCannotDo)
{
    TestUser user;
    TAaSysTimerId id = 77;
    void* message = expiryMessage(user.address());
    AaSysComMsgSetSender(message, 0);
    EXPECT_EQ(2u, AaSysTimermCreate(&id, 1, 0, message));
    EXPECT_EQ(2u, AaSysTimermCreate(&id, 1, 0, nullptr));
    // Priorities go from 0 to 3.
    EXPECT_EQ(2u, AaSysTimercCreate(&id, 1, 0, 4, checkBlock, nullptr, 0));
    EXPECT_EQ(2u, AaSysTimercCreate(&id, 1, 0, 0, checkBlock, nullptr, 1));
    EXPECT_EQ(2u, AaSysTimercCreate(&id, 1, 0, 0, nullptr, nullptr, 0));
    // A refused call leaves the caller's ID as it was.
    EXPECT_EQ(77u, id);
    AaSysComMsgDestroy(&message);

    ASSERT_EQ(0u, AaSysTimercCreateLong(&id, 100000, 0, 0, checkBlock, nullptr, 0));
    u32 left = 0;
    EXPECT_EQ(0u, AaSysTimerGetTime(id, &left));
    // 100000 s are 10^11 us, more than 32 bits hold, so the time left is capped at the largest
    // value.
    EXPECT_EQ(0xFFFFFFFFu, left);
    EXPECT_EQ(nullptr, AaSysTimermDelete(id)); // not a message timer
    EXPECT_EQ(0u, AaSysTimerReset(id, 0));     // off, but still there
    EXPECT_EQ(0u, AaSysTimerGetTime(id, &left));
    EXPECT_EQ(0u, left);
    // A reset counts in microseconds, even for a timer created in seconds, and starts one that was
    // off.
    EXPECT_EQ(0u, AaSysTimerReset(id, 1000000));
    EXPECT_EQ(0u, AaSysTimerGetTime(id, &left));
    EXPECT_LE(left, 1000000u);
    EXPECT_EQ(0u, AaSysTimerDelete(id));
    EXPECT_EQ(1u, AaSysTimerGetTime(id, &left));
}

TEST_F(TimerTest, FourThousandAndNinetySixAtMost)
{
    std::vector<TAaSysTimerId> ids(4096);
    for (TAaSysTimerId& id : ids)
        ASSERT_EQ(0u, AaSysTimercCreateLong(&id, 1000, 0, 0, checkBlock, nullptr, 0));
    TAaSysTimerId more = 0;
    EXPECT_EQ(1u, AaSysTimercCreateLong(&more, 1000, 0, 0, checkBlock, nullptr, 0));
    EXPECT_EQ(0u, AaSysTimerDelete(ids[5]));
    EXPECT_EQ(0u, AaSysTimercCreateLong(&more, 1000, 0, 0, checkBlock, nullptr, 0));
    // The lower 16 bits name the slot, which is used again. The upper ones must differ, so that
    // the old ID doesn't reach the new timer.
    EXPECT_EQ(ids[5] & 0xFFFF, more & 0xFFFF);
    EXPECT_EQ(1u, AaSysTimerDelete(ids[5]));
    // The service stops, deletes all timers, and starts again.
    EXPECT_EQ(0u, AaSysTimeEeShutdown());
    EXPECT_EQ(0u, runningTimers());
    EXPECT_EQ(1u, AaSysTimercCreate(&more, 1, 0, 0, checkBlock, nullptr, 0));
    // Started again for the tests that follow.
    EXPECT_EQ(0u, AaSysTimeEeStartup());
}

// Other threads may hold the locks of threads and timers during the fork.
TEST_F(TimerTest, AForkedChildFindsNoLockHeld)
{
    // The + turns the lambda into a function pointer, so that both entries have one type.
    for (void (*call)() : {AaSysTimeDeleteEUsMTimers, +[] { AaProEuGetSystemId(1); }}) {
        std::jthread other([call](const std::stop_token& end) {
            while (!end.stop_requested())
                call();
        });
        for (int i = 0; i < 20; ++i) {
            // The child has only the thread that forked. A lock held by the other thread at this
            // moment would have nobody to release it there.
            const pid_t child = fork();
            if (child == 0) {
                alarm(10); // otherwise it would hang forever
                call();
                // Leaves without the exit handlers and the rest of the test run, which belong to
                // the parent.
                _exit(0);
            }
            int status = -1;
            waitpid(child, &status, 0);
            // A child ended by the alarm has a nonzero status, and the initial -1 remains if
            // waitpid fails.
            ASSERT_EQ(0, status);
        }
    }
}
