/*
 * Follows clients through the whole life of the dispatcher: added and refused before the start,
 * served after it, and removed at the end. The dispatcher is one object for the process and is
 * never reset, so the steps build on each other and their order matters.
 */
#include "AaStartupDispatcher.h"
#include "SysComNode.h"

namespace {
constexpr u16 ownCpid = 0x6A0, early = 0x6A1, late = 0x6A2, question = 0x2005;

template <u16 id>
void* answer(void** message)
{
    return AaSysComMsgCreateReply(id, 0, *message);
}
// Both tables handle the same message but reply with different ids, so the reply shows which table
// is bound.
constexpr SSysDispatcherSicHandler rows[] = {{question, answer<0x3001>}};
constexpr SSysDispatcherSicHandler otherRows[] = {{question, answer<0x3002>}};
constexpr SAaStartupDispatcherHandlers table{rows, 1}, other{otherRows, 1};

class StartupDispatcherTest : public SysComTest {
protected:
    // Returns the id of the reply, or 0 if there is none.
    u16 ask(u16 cpid, u16 id = question)
    {
        AaSysComMsgSendC32(id, nullptr, 0, aaSysComAddress(cpid, testNid), self_);
        // The wait is longer for the message that has a handler. For other ids no reply is
        // expected, and the test need not wait as long.
        void* reply = AaSysComMsgReceive(id == question ? 10000000 : 200000);
        const u16 answer = reply ? AaSysComMsgGetId(reply) : 0;
        AaSysComMsgDestroy(&reply);
        return answer;
    }
    u32 self_ = address();
};
} // namespace

TEST_F(StartupDispatcherTest, ClientsComeAndGoBeforeAndAfterTheStart)
{
    EXPECT_EQ(0, AaStartup_AddDispatcherClient(early, nullptr));
    EXPECT_EQ(1, AaStartup_AddDispatcherClient(early, &table));
    EXPECT_EQ(0, AaStartup_AddDispatcherClient(early, &other)); // the first one stays
    EXPECT_EQ(1, AaStartup_RemoveDispatcherClient(late));
    // The table is not buffered here: binding fails while there is no dispatcher.
    EXPECT_FALSE(AaStartup_BindMsgHandlersToCpid(ownCpid, &table));

    EXPECT_FALSE(AaStartupStartMessageDispatcherThread(0, 16384));
    ASSERT_TRUE(AaStartupStartMessageDispatcherThread(ownCpid, 16384));
    EXPECT_FALSE(AaStartupStartMessageDispatcherThread(ownCpid, 16384));
    EXPECT_TRUE(AaStartup_BindMsgHandlersToCpid(ownCpid, &other));
    EXPECT_EQ(1, AaStartup_AddDispatcherClient(late, &table));
    // The EU already owns this CPID, so registering it again fails, and the table bound above
    // still answers with 0x3002.
    EXPECT_EQ(0, AaStartup_AddDispatcherClient(ownCpid, &table)); // already in use

    EXPECT_EQ(0x3001, ask(early));
    EXPECT_EQ(0x3001, ask(late));
    EXPECT_EQ(0x3002, ask(ownCpid));
    EXPECT_EQ(0, ask(early, question + 1));

    EXPECT_EQ(1, AaStartup_RemoveDispatcherClient(early));
    EXPECT_EQ(0, AaStartup_RemoveDispatcherClient(0x6A7));
    // The EU gives up the CPID some time after the call returns, so poll for it.
    EXPECT_TRUE(waitFor([] { return AaSysComUserQueryEuid(early) == 0; }));
}
