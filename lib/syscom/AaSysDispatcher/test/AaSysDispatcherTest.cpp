/*
 * Runs dispatchers in a test node and identifies the handler that ran by the id of its reply.
 * Orders and ordinary messages pass through the same EU in turn, so a reply also proves that the
 * orders sent before it were carried out. Destroying is only queued, so the tests wait until the
 * CPIDs are free before they check its effects.
 */
#include "AaSysDispatcher.h"
#include "SysComNode.h"
#include <atomic>

namespace {

// The order matters: a terminating dispatcher releases its slots from the first to the last, so
// the last CPID here is the last to go.
constexpr u16 cpids[] = {0x691, 0x692, 0x693};
// Changed in the dispatcher's EU and read by the test, hence atomic. The counters keep their
// values from one test to the next.
std::atomic<int> exits;
std::atomic<int> taken;

// The id of the reply shows which handler ran.
template <u16 id>
void* answer(void** message)
{
    // Leaves the handle set, so the dispatcher destroys the received message after the call.
    return AaSysComMsgCreateReply(id, 0, *message);
}
// Covers a handler that disposes of the message itself and sends no reply.
void* take(void** message)
{
    ++taken;
    AaSysComMsgDestroy(message);
    return nullptr;
}
void* answerWithParameter(void** message, void* parameter)
{
    // The parameter becomes the reply id, so a parameter paired with the wrong handler would show.
    return AaSysComMsgCreateReply(u16(reinterpret_cast<uintptr_t>(parameter)), 0, *message);
}

class DispatcherTest : public SysComTest {
protected:
    // Returns the id of the reply to a message, or 0 if there is none.
    u16 ask(u16 cpid, u16 id, const void* payload = nullptr, u32 size = 0, u32 patienceUs = 10000000)
    {
        // Waits up to 10 s by default, which only a failing test uses up. A test that expects
        // silence passes a shorter time, such as 200000 for 0.2 s.
        AaSysComMsgSendC32(id, payload, size, aaSysComAddress(cpid, testNid), self_);
        void* reply = AaSysComMsgReceive(patienceUs);
        const u16 answer = reply ? AaSysComMsgGetId(reply) : 0;
        if (reply)
            AaSysComMsgDestroy(&reply);
        return answer;
    }
    SAaSysDispatcherInstance* create(TAaSysDispatcherHandler errorHandler = nullptr)
    {
        return AaSysDispatcherSicEuCreate(3, cpids, "dispatcher", 16384, 10, nullptr, nullptr, errorHandler);
    }
    u32 self_ = address();
};

} // namespace

TEST_F(DispatcherTest, MessagesReachTheHandlersOfTheirCpid)
{
    auto* dispatcher = create(answer<0x3000>);
    ASSERT_NE(dispatcher, nullptr);
    // The id 0x2005 is there twice on purpose, to test the order of the search and the removal of
    // duplicates.
    const SSysDispatcherSicHandler rows[] = {
        {0x2005, answer<0x3001>}, {0x2005, answer<0x3002>}, {0x2006, take}};
    EXPECT_EQ(AaSysDispatcherSicBind(dispatcher, 0x691, 3, rows), 0u);
    EXPECT_EQ(AaSysDispatcherSicBind(dispatcher, 0x694, 3, rows), 1u);
    EXPECT_EQ(ask(0x691, 0x2005), 0x3001); // the first one counts
    // The handlers were bound to 0x691 only, so the same id at 0x692 goes to the error handler.
    EXPECT_EQ(ask(0x692, 0x2005), 0x3000);
    EXPECT_EQ(ask(0x691, 0x2006, nullptr, 0, 200000), 0);
    EXPECT_EQ(taken, 1);

    const u16 listed[] = {0x2005, 0x2007};
    // 0x2007 is not bound, so the whole list is refused and 0x2005 stays.
    EXPECT_EQ(AaSysDispatcherSicUnbind(dispatcher, 0x691, 2, listed), 1u);
    // A count of 1 uses only 0x2005. Both of its entries must go, otherwise the next reply would
    // be 0x3002.
    EXPECT_EQ(AaSysDispatcherSicUnbind(dispatcher, 0x691, 1, listed), 0u);
    EXPECT_EQ(ask(0x691, 0x2005), 0x3000);

    for (u16 cpid : {0x691, 0x692})
        EXPECT_EQ(AaSysDispatcherSicEuCpidUnbind(dispatcher, cpid), 0u);
    // This reply also shows that both CPIDs are gone. Without it, the count could still be above
    // 1, and the next unbind would be accepted.
    EXPECT_EQ(ask(0x693, 0x2005), 0x3000);
    EXPECT_EQ(AaSysDispatcherSicEuCpidUnbind(dispatcher, 0x693), 1u); // the last one
    EXPECT_EQ(AaSysDispatcherSicEuCpidBind(dispatcher, 0x693), 1u);
    EXPECT_EQ(AaSysDispatcherSicEuCpidBind(dispatcher, 0x691), 0u);
    EXPECT_EQ(ask(0x693, 0x2005), 0x3000);
    EXPECT_EQ(ask(0x691, 0x2005), 0x3000);

    EXPECT_EQ(AaSysDispatcherSicEuDestroy(
                  &dispatcher, [](void*) { ++exits; }, nullptr),
              0u);
    EXPECT_EQ(dispatcher, nullptr);
    // The exit function runs before the CPIDs are released, so its count is final once they are
    // free.
    EXPECT_TRUE(waitFor([] { return !AaSysComUserQueryEuid(0x691) && !AaSysComUserQueryEuid(0x693); }));
    EXPECT_EQ(exits, 1);
}

TEST_F(DispatcherTest, ParametersStayWithTheirHandlers)
{
    const auto parameter = [](uintptr_t value) { return reinterpret_cast<void*>(value); };
    auto* dispatcher = AaSysDispatcherWithParamSicEuCreate(1, cpids, "dispatcher", 16384, 10, nullptr,
                                                           nullptr, answerWithParameter, parameter(0x3000));
    ASSERT_NE(dispatcher, nullptr);
    const SSysDispatcherWithParamSicHandler rows[] = {{0x2005, answerWithParameter, parameter(0x3001)},
                                                      {0x2006, answerWithParameter, parameter(0x3002)}};
    EXPECT_EQ(AaSysDispatcherWithParamSicBind(dispatcher, 0x691, 2, rows), 0u);
    EXPECT_EQ(ask(0x691, 0x2005), 0x3001);
    EXPECT_EQ(ask(0x691, 0x2006), 0x3002);
    // An unbound id reaches the error handler with the error parameter.
    EXPECT_EQ(ask(0x691, 0x2007), 0x3000);
    AaSysDispatcherWithParamSicEuDestroy(&dispatcher, nullptr, nullptr);
}

TEST_F(DispatcherTest, AFailedStartLeavesNoCpid)
{
    const u16 tooHigh[] = {0x691, 0x692, 0xFF00};
    EXPECT_EQ(AaSysDispatcherSicEuCreate(3, tooHigh, "dispatcher", 16384, 10, nullptr, nullptr, nullptr),
              nullptr);
    // Needs no wait: the EU gives back the first two CPIDs before it wakes the creator.
    EXPECT_EQ(AaSysComUserQueryEuid(0x691), 0u);
    EXPECT_EQ(AaSysComUserQueryEuid(0x692), 0u);
}

// Orders contain addresses of code, so an order from another process must have no effect.
TEST_F(DispatcherTest, ForgedOrdersAreIgnored)
{
    auto* dispatcher = create(answer<0x3000>);
    ASSERT_NE(dispatcher, nullptr);
    // Laid out like a terminate order without entries: 4 + 4 + 8 + 8 + 32 = 56 bytes, the least
    // that the EU accepts. The instance is right and the count is 0, so only the key is wrong.
    struct {
        u32 command = 1, key = 0;
        void* instance;
        void (*exitFunction)(void*) = [](void*) { ++exits; };
        u64 rest[4] = {};
    } forged{.instance = dispatcher};
    exits = 0;
    AaSysComMsgSendC(0x13FB, &forged, sizeof forged, aaSysComAddress(0x691, testNid), self_, 0);
    // 12 bytes are too short for an order, so this one must be dropped before its fields are read.
    AaSysComMsgSendC(0x13FB, &forged, 12, aaSysComAddress(0x691, testNid), self_, 0);
    // The reply comes after both forged orders were handled, so the count below is conclusive.
    EXPECT_EQ(ask(0x691, 0x2005), 0x3000);
    EXPECT_EQ(exits, 0);
    AaSysDispatcherSicEuDestroy(&dispatcher, nullptr, nullptr);
}

// This happens if the previous order has just unbound this CPID.
TEST_F(DispatcherTest, AnOrderArrivesWithoutTheFirstCpid)
{
    auto* dispatcher = create();
    ASSERT_NE(dispatcher, nullptr);
    // The slot still names this CPID, so the order takes its address from it. It arrives all the
    // same, because it is sent to the EU.
    AaSysComUserDeregister(cpids[0]);
    EXPECT_EQ(AaSysDispatcherSicEuDestroy(&dispatcher, nullptr, nullptr), 0u);
    EXPECT_TRUE(waitFor([] { return !AaSysComUserQueryEuid(cpids[2]); }));
}

// This happens if an application starts again while its old process still stops.
TEST_F(DispatcherTest, ASuccessorKeepsItsCpid)
{
    auto* old = create(answer<0x3000>);
    // Takes over the first CPID while the old dispatcher still lists it. The old one must then
    // leave that registration alone when it terminates.
    auto* successor =
        AaSysDispatcherSicEuCreate(1, cpids, "dispatcher", 16384, 10, nullptr, nullptr, answer<0x3001>);
    ASSERT_TRUE(old && successor);
    AaSysDispatcherSicEuDestroy(&old, nullptr, nullptr);
    EXPECT_TRUE(waitFor([] { return !AaSysComUserQueryEuid(cpids[2]); })); // the last one that it releases
    // A reply of 0x3001 shows that the successor still holds the CPID; the old dispatcher would
    // answer 0x3000.
    EXPECT_EQ(ask(cpids[0], 0x2005), 0x3001);
    AaSysDispatcherSicEuDestroy(&successor, nullptr, nullptr);
}
