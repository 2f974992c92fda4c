/*
 * Tests the history of dropped messages and the limits that keep repeated losses and refusals out
 * of the log. restart() builds the history anew with a given capacity, and drop() adds an entry
 * whose major number serves as its mark. Child processes are killed while they write to the
 * history, or send refused messages from separate applications. The log tests count how often the
 * library says that a loss should be logged.
 */
#include "AaMessage.h"
#include "AaSysComStart.h"
#include "SysComNode.h"
#include <csignal>

namespace {

class DropHistory : public SysComTest {
protected:
    // The new capacity is set between the exit and the init, as the init takes no size of its own.
    static void restart(u32 capacity)
    {
        AaSysComMsgDropHistoryExitEe();
        aaSysComInfo()->dropHistorySize = capacity;
        AaSysComMsgDropHistoryInitCe();
    }
    // Puts back a large history, so that the small ones made here do not affect later tests.
    ~DropHistory() override { restart(1000); }
    static void drop(u32 major, u32 kind = 0)
    {
        u8 header[16] = {};
        AaSysComMsgDropHistoryAddMsg(header, 0x646, kind, major, -1);
    }
};

} // namespace

TEST_F(DropHistory, KeepsTheNewestInOrder)
{
    // With room for 3, the drops 1 to 5 leave 3, 4 and 5, oldest first, so entry i has major i +
    // 3.
    restart(3);
    for (u32 i = 1; i <= 5; ++i)
        drop(i, 9);
    SAaSysComMsgDropHistoryElement* copy = nullptr;
    ASSERT_EQ(AaSysComMsgDropHistoryGetListCopy(&copy), 3u);
    for (u32 i = 0; i < 3; ++i)
        EXPECT_EQ(copy[i].major, i + 3);
    EXPECT_STREQ(AaSysComMsgDropHistoryGetErrorTypeAsString(copy[0].kind), "Undefined");
    auto* const before = copy;
    // A call with the pointer still set returns 0 and leaves it unchanged, so the first copy can
    // still be used and freed below.
    EXPECT_EQ(AaSysComMsgDropHistoryGetListCopy(&copy), 0u);
    EXPECT_EQ(copy, before);
    // A fixed time lets the whole text be compared. The 3 and the -1 near its end are the numbers
    // that drop(3, 9) stored.
    copy->year = 2024;
    copy->month = 2;
    copy->day = 3;
    copy->hour = 4;
    copy->minute = 5;
    copy->second = 6;
    copy->microsecond = 7;
    char text[200];
    AaSysComMsgDropHistoryHistoryElementAsString(text, sizeof text, copy, 0);
    EXPECT_STREQ(text, "2024-02-03T04:05:06.000007Z  0x0000  0x00000000  0x00000000      0  0x0646  Undefined"
                       "              3             -1");
    AaSysComMsgDropHistoryFreeListCopy(&copy);
}

AA_CHILD(dropForEver)
{
    SysComNode::attach();
    u8 header[16] = {};
    puts("go");
    // The child never exits normally, so without the flush this line could stay in its buffer and
    // the parent would wait for it.
    fflush(stdout);
    for (;;)
        AaSysComMsgDropHistoryAddMsg(header, 0, 0, 1, 0);
}

TEST_F(DropHistory, SurvivesKilledWriters)
{
    restart(100);
    // Each kill hits the writer at a random point, and twenty rounds make it likelier that one
    // falls inside a write. The drop() after it must still return, whatever the dead process left
    // behind.
    for (int i = 0; i < 20; ++i) {
        TestProcess child("dropForEver");
        ASSERT_EQ(child.readLine(), "go");
        child.kill(SIGKILL);
        child.wait();
        drop(1);
    }
    EXPECT_GT(AaSysComMsgDropHistoryGetSize(), 0u);
}

TEST(AaSysComLosses, EachLossIsLoggedOnceForAnAbsentNode)
{
    const auto shouldLog = [](u32 receiver) {
        u8 header[aaSysComHeaderSize];
        aaMsg::fill(header, 1, 0, receiver, 0x10110700);
        return aaSysComShouldLogLoss(header);
    };
    // The first two receivers differ only in their lower 16 bits and belong to the same node,
    // 0x1301, so the second is not logged. 0x1302 is another node and has its own first loss.
    EXPECT_TRUE(shouldLog(0x13010700));
    EXPECT_FALSE(shouldLog(0x13010701));
    EXPECT_TRUE(shouldLog(0x13020700));
    u32 logged = 0;
    // The shift puts each number into the node part of the address. Fewer than 2500 of the 9999
    // losses may be logged, so invented nodes cannot flood the log.
    for (u32 node = 1; node <= 9999; ++node) // invented by a peer
        logged += shouldLog(node << 16);
    EXPECT_LT(logged, 2500u);
}

TEST_F(SysComTest, UndeliverableMessagesAreLoggedOnceForEachReceiverAndId)
{
    // Asks once for each of 16 receivers with 2 IDs, 32 pairs in all. The second round must give
    // 0, as each pair has then had its turn.
    const auto logged = [] {
        u32 count = 0;
        for (u32 receiver = 0x10110680; receiver < 0x10110690; ++receiver)
            for (const u16 id : {0x2001, 0x2002})
                count += aaSysComShouldLogRefusal(AaMessage::create(id, 0, receiver).get());
        return count;
    };
    EXPECT_GT(logged(), 24u); // of 32; a few may share a limit
    EXPECT_EQ(0u, logged());
}

AA_CHILD(sendOne)
{
    SysComNode::attach();
    AaSysComMsgQueueCreate();
    // The three children name the same sender address, receiver and ID, so only their processes
    // tell them apart.
    AaMessage::create(0x2001, 0, u32(std::stoul(args[0]))).send(0x10110680);
    // Keeps the process alive while the parent examines its message.
    pause();
    return 0;
}

TEST_F(SysComTest, EachApplicationWithARefusedMessageIsLogged)
{
    const std::vector<std::string> receiver = {std::to_string(address())};
    const TestProcess senders[] = {{"sendOne", receiver}, {"sendOne", receiver}, {"sendOne", receiver}};
    u32 logged = 0;
    for ([[maybe_unused]] const TestProcess& sender : senders)
        logged += aaSysComShouldLogRefusal(AaMessage::receive(10'000'000).get());
    EXPECT_GT(logged, 1u); // of 3; two may share a limit
}
