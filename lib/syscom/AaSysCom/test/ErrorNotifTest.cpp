/*
 * Tests who is told when a message cannot be delivered. Addresses subscribe, and
 * AaSysComReportCommError() takes the lost message and sends them a notification with the
 * reporter, the error code and details of the loss. The tests also cover the limits on the number
 * of subscribers and on the memory that unread notifications may take.
 */
#include "SysComNode.h"

using CommError = SysComTest;

TEST_F(CommError, NotifiesEverySubscriber)
{
    const u32 self = address();
    EXPECT_EQ(AaSysComRegisterForErrors(AASYSCOM_ADDRESS_NONE), 0u);
    EXPECT_EQ(AaSysComRegisterForErrors(self), 1u);
    EXPECT_EQ(AaSysComRegisterForErrors(self), 1u);
    u32 more = 0;
    // The repeated registration above succeeds but takes no second place, so 34 of the 35 places
    // are still free.
    while (AaSysComRegisterForErrors(0x12000700 + more))
        ++more;
    EXPECT_EQ(more, 34u);
    for (u32 i = 0; i < more; ++i)
        EXPECT_EQ(AaSysComDeregisterForErrors(0x12000700 + i), 1u);

    void* lost = AaSysComMsgCreate(0x2001, 10, 0x12010700);
    AaSysComMsgSetSender(lost, self);
    AaSysComReportCommError(0x649, 113, &lost);
    EXPECT_EQ(lost, nullptr);
    void* m = AaSysComMsgReceive(0);
    ASSERT_EQ(AaSysComMsgGetId(m), AASYSCOM_COMM_ERROR_NOTIF_MSG);
    const auto n = aaLoad<SAaSysComCommErrorNotif>(AaSysComMsgGetPayload(m));
    EXPECT_EQ(n.reporter, aaSysComAddress(0x649, testNid));
    EXPECT_EQ(AaSysComMsgGetSender(m), n.reporter);
    EXPECT_EQ(n.errorCode, 113u);
    EXPECT_EQ(n.receiver, 0x12010700u);
    EXPECT_EQ(n.payloadSize, 10u);

    AaSysComReportCommError(0x649, 113, &m); // a lost notification causes no further one
    EXPECT_EQ(AaSysComMsgReceive(0), nullptr);
    EXPECT_EQ(AaSysComDeregisterForErrors(self), 1u);
    // Removing an address that is no longer subscribed also gives 1.
    EXPECT_EQ(AaSysComDeregisterForErrors(self), 1u);
}

TEST_F(CommError, ASubscriberThatDoesNotReadLeavesRoomInThePool)
{
    ASSERT_EQ(AaSysComRegisterForErrors(address()), 1u);
    for (int i = 0; i < 20000; ++i) { // the pool has room for about 16,000 of them
        void* lost = AaSysComMsgCreate(0x2001, 10, 0x12010700);
        AaSysComReportCommError(0x649, 113, &lost);
    }
    // Nothing reads the queue, so 20,000 notifications would fill the pool if sending did not stop
    // early.
    EXPECT_LE(AaSysComGetIpcMessagePoolUsage(), 10u);
}
