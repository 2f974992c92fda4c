#include "AaSysComRoutes.h"
#include "SysComNode.h"

namespace {

class Routes : public SysComTest {
protected:
    Routes()
    {
        closeTheNode();
        AaSysComLinkRegister(linkA, linkA, 0, 0, 1000);
        AaSysComLinkRegister(linkB, linkB, 0, 0, 65392);
    }
    ~Routes() override
    {
        for (u32 hop : hops)
            AaSysComHopDeregister(hop);
        AaSysComLinkDeregister(linkA);
        AaSysComLinkDeregister(linkB);
    }
    u32 add(u32 destination, u32 metric, u32 link)
    {
        hops.push_back(AaSysComHopRegister(destination, metric, link));
        return hops.back();
    }
    // The hop that a message would take, 0 for none.
    static u32 hopFor(u32 receiver, u32 size = 0)
    {
        void* m = AaSysComMsgCreate(1, size, receiver);
        const SAaSysComHop* hop = AaSysComRoutingTableFindHop(m);
        AaSysComMsgDestroy(&m);
        return hop ? hop->hopId : 0;
    }

    static constexpr u32 linkA = 0x660, linkB = 0x661;
    std::vector<u32> hops;
};

} // namespace

TEST_F(Routes, TheMostExactHopWins)
{
    EXPECT_EQ(hopFor(0x12340700), 0u);
    const u32 anywhere = add(0xFFFFFFFF, 255, linkB);
    const u32 board = add(0x12FFFFFF, 9, linkB);
    const u32 node = add(0x1234FFFF, 1, linkB);
    const u32 exactOnSmall = add(0x12340700, 5, linkA);
    const u32 exactOnBig = add(0x12340700, 7, linkB);
    EXPECT_EQ(hopFor(0x12340700), exactOnSmall);
    EXPECT_EQ(hopFor(0x12340700, 1001), exactOnBig);
    EXPECT_EQ(hopFor(0x12340701), node);
    EXPECT_EQ(hopFor(0x12030700), board);
    EXPECT_EQ(hopFor(0x33330700), anywhere);
    u32 found;
    EXPECT_EQ(AaSysComHopGetId(0x12340700, linkB, &found), 0u);
    EXPECT_EQ(found, exactOnBig);
    AaSysComLinkDeregister(linkB);
    EXPECT_EQ(hopFor(0x12340701), 0u);
}

TEST_F(Routes, IdsComeBackAndDuplicatesAreRefused)
{
    const u32 first = add(0x1234FFFF, 1, linkA);
    const u32 second = add(0x1235FFFF, 1, linkA);
    EXPECT_EQ(add(0x1234FFFF, 2, linkA), 0u);
    EXPECT_EQ(AaSysComHopDeregister(first), first);
    EXPECT_EQ(AaSysComHopDeregister(first), 0u);
    EXPECT_EQ(add(0x1236FFFF, 1, linkA), first);
    EXPECT_NE(second, first);
    EXPECT_EQ(add(aaSysComAddress(0xFFFF, testNid), 1, linkA), 0u) << "the own node needs no hop";
    SAaSysComHop* copy = nullptr;
    EXPECT_EQ(AaSysComHopGetAddedHopsCopy(&copy), 2u);
    AaSysComHopFreeAddedHopsCopy(&copy);
    EXPECT_EQ(copy, nullptr);
}

TEST_F(Routes, FullTablesRefuse)
{
    const u32 taken = aaSysComInfo()->links;
    for (u32 i = taken; i < aaSysComMaxLinks; ++i)
        ASSERT_NE(AaSysComLinkRegister(0x1000 + i, 0x600, 0, 0, 1), 0u);
    EXPECT_EQ(AaSysComLinkRegister(0x9999, 0x600, 0, 0, 1), 0u);
    EXPECT_EQ(aaSysComInfo()->links, aaSysComMaxLinks);
    for (u32 i = taken; i < aaSysComMaxLinks; ++i)
        AaSysComLinkDeregister(0x1000 + i);
}

static u32 carry(void* cpid)
{
    AaSysComEuUserRegister(*static_cast<u16*>(cpid));
    void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    AaSysComMsgEcho(&m);
    return 0;
}

TEST_F(Routes, MessagesForOtherNodesGoToTheLinksEu)
{
    const u16 cpid = linkB;
    u32 euId;
    ASSERT_EQ(AaSysComEuCreateAndStart(&euId, "link", carry, 4096, 16, &cpid, sizeof cpid), 0u);
    ASSERT_TRUE(waitFor([&] { return AaSysComUserQueryEuid(cpid) != 0; }));
    add(0x1234FFFF, 1, linkB);
    AaSysComMsgSendC32(0x2001, "ABCD", 4, 0x12340700, address());
    void* m = AaSysComMsgReceive(5000000);
    EXPECT_EQ(AaSysComMsgGetSender(m), 0x12340700u);
    AaSysComMsgDestroy(&m);
}
