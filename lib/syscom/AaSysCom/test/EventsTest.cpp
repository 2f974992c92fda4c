/*
 * Tests the listeners for message events and the statistics counters. Each listener adds to its
 * own element of calls, and raise() clears them, creates and destroys one message and returns the
 * counts, so an expected vector shows who was called. Another test sets and removes a listener
 * while a second thread keeps raising events. The last one sends a message to its own sender and
 * looks for its trace in the counters.
 */
#include "AaStatistics.h"
#include "SysComNode.h"
#include <thread>

namespace {

using Events = SysComTest;

std::atomic<u32> calls[9];
// Each number gives a function with its own address, which is what tells one listener from another
// when it is set or removed.
template <u32 number>
void listener(u32, void*)
{
    ++calls[number];
}
constexpr TAaSysComMsgEventListener listeners[] = {listener<0>, listener<1>, listener<2>,
                                                   listener<3>, listener<4>, listener<5>,
                                                   listener<6>, listener<7>, listener<8>};

std::vector<u32> raise()
{
    for (auto& count : calls)
        count = 0;
    void* m = AaSysComMsgCreate(1, 0, 1);
    AaSysComMsgDestroy(&m);
    return {std::begin(calls), std::end(calls)};
}

} // namespace

TEST_F(Events, EachListenerGetsEachMessageOnce)
{
    for (const auto l : listeners)
        AaSysComEventListenerMsgSet(AaSysComMsgEvent_Created, l);
    // Setting a listener again must not lead to a second call. The ninth found no place, so its
    // count stays 0 and its removal below returns 0.
    AaSysComEventListenerMsgSet(AaSysComMsgEvent_Created, listeners[0]);
    EXPECT_EQ(raise(), (std::vector<u32>{1, 1, 1, 1, 1, 1, 1, 1, 0})); // eight at most
    EXPECT_EQ(AaSysComEventListenerMsgRemove(AaSysComMsgEvent_Created, listeners[8]), 0u);
    EXPECT_EQ(AaSysComEventListenerMsgRemove(AaSysComMsgEvent_Created, listeners[0]), 1u);
    EXPECT_EQ(raise(), (std::vector<u32>{0, 1, 1, 1, 1, 1, 1, 1, 0}));
    for (u32 i = 1; i < 8; ++i)
        EXPECT_EQ(AaSysComEventListenerMsgRemove(AaSysComMsgEvent_Created, listeners[i]), 1u);
    EXPECT_EQ(aaSysComTracing, 0u);
}

// A tracer frees what its listener uses as soon as the removal returns.
TEST_F(Events, RemovedListenersAreNotCalledAnyMore)
{
    // These are static so that check needs no capture and can be passed as a plain function
    // pointer.
    static std::atomic<bool> mayBeCalled{false};
    static std::atomic<bool> wasCalledTooLate{false};
    const auto check = [](u32, void*) {
        if (!mayBeCalled)
            wasCalledTooLate = true;
    };
    std::atomic<bool> stop{false};
    std::thread sender([&] {
        while (!stop)
            AaSysComHandleMsgEvent(AaSysComMsgEvent_Sent, nullptr);
    });
    for (u32 i = 0; i < 300; ++i) {
        // Calls are allowed from before the listener is set until its removal has returned. A call
        // that is still running, or starts, after that finds the flag cleared and is noted as too
        // late.
        mayBeCalled = true;
        AaSysComEventListenerMsgSet(AaSysComMsgEvent_Sent, check);
        std::this_thread::yield();
        AaSysComEventListenerMsgRemove(AaSysComMsgEvent_Sent, check);
        mayBeCalled = false;
    }
    stop = true;
    sender.join();
    EXPECT_FALSE(wasCalledTooLate);
}

TEST_F(Events, CountersFollowTheTraffic)
{
    const u32 self = address();
    AaSysComCountStatisticsEnable();
    // One message to itself is sent, counted as internal and received, so this single exchange has
    // to raise all the counters named below.
    AaSysComMsgSendC32(0x2001, nullptr, 0, self, self);
    void* m = AaSysComMsgReceive(0);
    AaSysComMsgDestroy(&m);
    for (const char* name :
         {"qox.aasyscom.msg.tx.total", "qox.aasyscom.msg.internal", "qox.aasyscom.msg.rx.total",
          "qox.aasyscom.api.receive", "qox.aasyscom.api.receivetimeout"}) {
        AaGpuCount* counter = AaGpuCountAlloc(name);
        EXPECT_GE(AaGpuCountGetValue(counter), 1) << name;
        AaGpuCountFree(counter);
    }
    AaSysComStatsDisable();
    EXPECT_EQ(aaSysComStatisticListeners, 0u);
}
