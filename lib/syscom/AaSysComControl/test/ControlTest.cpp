#include "SysComNode.h"
#include <algorithm>

namespace {

class ControlTest : public SysComTest {
protected:
    // The words of the answer; the first one is its message id.
    std::vector<u32> ask(u16 id, const std::vector<u32>& words)
    {
        AaSysComMsgSendC(id, words.data(), u32(words.size() * 4),
                         aaSysComAddress(AASYSCOM_CONTROL_CPID, testNid), self_, 0);
        void* m = AaSysComMsgReceive(10000000);
        if (!m)
            return {};
        std::vector<u32> answer(1 + aaMsg::payloadSize(m) / 4, aaMsg::id(m));
        std::memcpy(answer.data() + 1, aaMsg::payload(m), aaMsg::payloadSize(m));
        AaSysComMsgDestroy(&m);
        return answer;
    }
    using Words = std::vector<u32>;
    u32 self_ = address();
    u32 cpid_ = aaSysComCpid(self_);
};

// An echo-route request over these receivers.
void* echoRoute(const std::vector<u32>& receivers)
{
    void* m = AaSysComMsgCreateInitialized(AASYSCOM_ECHO_ROUTE_REQ_MSG,
                                           AaSysComControlCalculateEchoRouteMsgLen(u32(receivers.size()), 5),
                                           receivers[0]);
    void* route = AaSysComMsgGetPayload(m);
    AaSysComControlSetReceiverCountToEchoRouteReqMsg(route, u32(receivers.size()));
    AaSysComControlSetSequenceNumberToEchoRouteReqMsg(route, 7);
    for (u32 i = 0; i < receivers.size(); ++i)
        AaSysComControlSetReceiverAddressToEchoRouteReqMsg(route, i, receivers[i]);
    AaSysComControlSetEchoDataToEchoRouteReqMsg(route, "hello", 5);
    return m;
}

} // namespace

TEST_F(ControlTest, AnswersManagementRequests)
{
    EXPECT_EQ(ask(AASYSCOM_USER_REGISTER_REQ_MSG, {0x6A0, 0}), (Words{0x0BD2, 0x6A0, 0, 0x6A0, 0}));
    EXPECT_EQ(AaSysComUserQueryEuid(0x6A0), AaProEuCurrent());
    EXPECT_EQ(ask(AASYSCOM_USER_REGISTER_REQ_MSG, {0x6A1, 0x6FF}), (Words{0x0BD2, 0x6A1, 0x6FF, 0, 2}));
    EXPECT_EQ(ask(AASYSCOM_USER_REGISTER_REQ_MSG, {0xFF00, 0}), (Words{0x0BD2, 0xFF00, 0, 0, 1}));
    EXPECT_EQ(ask(AASYSCOM_USER_DEREGISTER_REQ_MSG, {0x6A0}), (Words{0x0BD4, 0x6A0, 0x6A0, 0}));
    EXPECT_EQ(ask(AASYSCOM_CONTROL_SCHED_CHANGE_REQ_MSG, {3, 4}), (Words{0x0B05, 3, 4, 1}));

    const Words users = ask(AASYSCOM_USER_LIST_REQ_MSG, {});
    ASSERT_GT(users.size(), 3u);
    EXPECT_EQ(reinterpret_cast<const u16*>(&users[1])[1], testNid);
    EXPECT_EQ(users[2], users.size() - 3);
    EXPECT_TRUE(std::is_sorted(users.begin() + 3, users.end()));
    EXPECT_TRUE(std::count(users.begin() + 3, users.end(), cpid_));

    const Words hop = ask(AASYSCOM_HOP_REGISTER_REQ_MSG, {0x1234FFFF, 5, AASYSCOM_SOCKET_LINK_CPID});
    ASSERT_EQ(hop.size(), 6u);
    EXPECT_EQ(hop[5], 0u);
    EXPECT_EQ(ask(AASYSCOM_HOP_DEREGISTER_REQ_MSG, {hop[4]}), (Words{0x0BDF, hop[4], 0}));
    EXPECT_EQ(ask(AASYSCOM_HOP_DEREGISTER_REQ_MSG, {hop[4]}), (Words{0x0BDF, hop[4], 1}));
    EXPECT_EQ(ask(AASYSCOM_HOP_DEREGISTER_REQ_MSG, {0}), (Words{0x0BDF, 0, 1}));
}

TEST_F(ControlTest, EchoRouteRequestsTravelInsideTheReceiveCalls)
{
    // This EU's receive call adds a time stamp and forwards the request. The last receiver keeps it.
    const u32 second = address(0x6A2);
    void* m = echoRoute({self_, second});
    AaSysComMsgSetSender(m, self_);
    AaSysComControlSendEchoRouteReqMsg(&m, 0);
    void* last = AaSysComMsgReceive(10000000);
    ASSERT_NE(last, nullptr);
    EXPECT_EQ(aaMsg::receiver(last), second);
    EXPECT_EQ(aaMsg::sender(last), self_);
    EXPECT_EQ(aaMsg::payload(last)[15], 2) << "stamped twice";
    char data[16] = {};
    u32 size = sizeof data;
    AaSysComControlGetEchoDataFromEchoRouteReqMsg(AaSysComMsgGetPayload(last), data, &size);
    EXPECT_EQ(std::string(data, size), "hello");
    AaSysComMsgDestroy(&last);
}

TEST_F(ControlTest, EchoDataEndsWithTheMessage)
{
    void* m = echoRoute({self_});
    AaSysComControlSetEchoDataSizeToEchoRouteReqMsg(AaSysComMsgGetPayload(m), 60000);
    std::vector<u8> data(60000);
    u32 size = u32(data.size());
    AaSysComControlGetEchoDataFromEchoRouteReqMsg(AaSysComMsgGetPayload(m), data.data(), &size);
    EXPECT_EQ(size, 8u);
    AaSysComMsgDestroy(&m);
}
