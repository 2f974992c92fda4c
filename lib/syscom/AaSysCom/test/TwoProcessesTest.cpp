#include "SysComNode.h"
#include <zlib.h>

// Sizes from 0 to the largest payload, most of them small.
static u32 sizeOf(u32 number)
{
    return number % 64 == 63 ? number * 7919 % 65385 + 8 : 8 + number % 500;
}

AA_CHILD(checkMessages)
{
    SysComNode::attach();
    AaSysComEuUserRegister(0x680);
    puts("ready");
    fflush(stdout);
    for (u32 expected = 0;; ++expected) {
        void* m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        const u8* p = static_cast<u8*>(AaSysComMsgGetPayload(m));
        const u32 size = AaSysComMsgGetPayloadSize(m);
        if (size == 0) {
            AaSysComMsgDestroy(&m);
            return 0;
        }
        if (aaLoad<u32>(p) != expected || size != sizeOf(expected) ||
            aaLoad<u32>(p + 4) != u32(crc32(0, p + 8, size - 8)))
            return 1;
        if (expected % 25 == 24)
            AaSysComMsgEcho(&m);
        else
            AaSysComMsgDestroy(&m);
    }
}

TEST_F(SysComTest, TwoHundredThousandMessagesArriveWholeAndInOrder)
{
    TestProcess child("checkMessages");
    ASSERT_EQ(child.readLine(), "ready");
    const u32 self = address();
    const i32 freeBefore = AaSysComGetIpcMessagePoolFreeSize();
    std::vector<u8> noise(65392);
    for (size_t i = 0; i < noise.size(); ++i)
        noise[i] = u8(i * i >> 3);
    u32 acknowledged = 0;
    for (u32 i = 0; i < 200000; ++i) {
        const u32 size = sizeOf(i);
        void* m = AaSysComMsgCreate(0x2002, size, aaSysComAddress(0x680, testNid));
        ASSERT_NE(m, nullptr);
        u8* p = static_cast<u8*>(AaSysComMsgGetPayload(m));
        std::memcpy(p + 8, noise.data() + i % 8, size - 8);
        aaStore(p, i);
        aaStore(p + 4, u32(crc32(0, p + 8, size - 8)));
        AaSysComMsgSendS(&m, self);
        while (i + 1 >= acknowledged + 50) {
            void* back = AaSysComMsgReceive(5000000);
            ASSERT_NE(back, nullptr) << "after message " << i;
            AaSysComMsgDestroy(&back);
            acknowledged += 25;
        }
    }
    AaSysComMsgSendC32(0x2002, nullptr, 0, aaSysComAddress(0x680, testNid), self);
    EXPECT_EQ(child.wait(), 0);
    while (void* m = AaSysComMsgReceive(0))
        AaSysComMsgDestroy(&m);
    EXPECT_EQ(AaSysComGetIpcMessagePoolFreeSize(), freeBefore);
}
