/*
 * Checks the message functions without a second node: the bytes of the header, the size limits,
 * the trailer, the byte order and the time stamps. Most tests build a message, change it through
 * the interface and then compare raw bytes, since other nodes depend on the exact layout.
 * Functions that may replace or destroy a message take the address of its pointer, so the tests go
 * on with the pointer that comes back.
 */
#include "SysComNode.h"
#include <numeric>

using Message = SysComTest;

TEST_F(Message, HasTheHeaderThatOtherNodesRead)
{
    void* m = AaSysComMsgCreate(0x2001, 100, 0x0F010610);
    AaSysComMsgSetSender(m, 0x10110402);
    // The fields are big-endian: id, receiver, sender, length and flags. The length includes the
    // header of 16 bytes, so a payload of 100 gives 116, which is 0x74.
    EXPECT_EQ(bytesOf(m, 16), (std::vector<int>{0, 0, 0x20, 0x01, 0x0F, 0x01, 0x06, 0x10, 0x10, 0x11, 0x04,
                                                0x02, 0, 0x74, 0, 0}));
    AaSysComMsgSetDscp(m, 46);
    AaSysComMsgSetDeliveryOrderBit(m);
    AaSysComMsgSetApf2B(m);
    AaSysComMsgSetMtm(m, 1);
    // The DSCP starts at bit 6: 46 shifted by 6 is 0x0B80. The remaining bits 0x28 here and the
    // 0x18 in the flags also come from the calls above.
    EXPECT_EQ(bytesOf(m, 2), (std::vector<int>{0x0B, 0xA8}));
    EXPECT_EQ(bytesOf(static_cast<u8*>(m) + 14, 2), (std::vector<int>{0x00, 0x18}));
    u8 dscp = 0;
    EXPECT_EQ(AaSysComMsgGetDscp(m, &dscp), 0u);
    EXPECT_EQ(dscp, 46);
    AaSysComMsgClearDscp(m);
    EXPECT_EQ(AaSysComMsgGetDscp(m, &dscp), 1u);

    // A reply swaps sender and receiver, has a zeroed payload and takes over neither the first two
    // bytes nor the flags of the request.
    void* reply = AaSysComMsgCreateInitializedReply(0x2002, 4, m);
    EXPECT_EQ(bytesOf(reply, 20),
              (std::vector<int>{0,    0,    0x20, 0x02, 0x10, 0x11, 0x04, 0x02, 0x0F, 0x01,
                                0x06, 0x10, 0,    20,   0,    0,    0,    0,    0,    0}));
    AaSysComMsgDestroy(&reply);
    AaSysComMsgDestroy(&m);
    EXPECT_EQ(m, nullptr);
}

TEST_F(Message, RefusesWhatDoesNotFit)
{
    void* largest = AaSysComMsgCreate(1, 65392, 1);
    EXPECT_EQ(AaSysComMsgGetPayloadSize(largest), 65392u);
    // One byte above the limit. The larger sizes below would wrap if the header were added without
    // a check: 65520 + 16 is 0 in 16 bits, and 0xFFFFFFFF + 16 is 15 in 32 bits.
    EXPECT_EQ(AaSysComMsgCreate(1, 65393, 1), nullptr);
    EXPECT_EQ(AaSysComMsgCreateX(1, 65520, 1, 1), nullptr);
    EXPECT_EQ(AaSysComMsgCreateReply(1, 65520, largest), nullptr);
    EXPECT_EQ(AaSysComMsgCreateReply(1, 0xFFFFFFFF, largest), nullptr);
    // A refused size leaves the message and its old size as they were.
    AaSysComMsgSetPayloadSize(&largest, 0xFFFFFFF0);
    EXPECT_EQ(AaSysComMsgGetPayloadSize(largest), 65392u);
    AaSysComMsgDestroy(&largest);
}

// A message as it comes from a gateway, with a trailer that contains a TTL.
static void* withTrailer(u8 ttl)
{
    void* m = AaSysComMsgCreateInitialized(0x2001, 4 + 8, 0x10110700);
    aaMsg::setMef(m, AaSysComMef_Trailer);
    std::memcpy(aaMsg::payload(m), "ABCD", 4);
    // The trailer is the last 8 bytes, and the TTL is the upper half of its last byte: a TTL of 2
    // gives 0x21.
    aaMsg::payload(m)[11] = u8(ttl << 4 | 1);
    return m;
}

TEST_F(Message, KeepsItsTrailerAtTheEnd)
{
    void* m = withTrailer(2);
    EXPECT_EQ(AaSysComMsgGetPayloadSize(m), 4u);
    // Each check uses up one hop. A TTL of 2 passes once, and at 0 it stays refused instead of
    // wrapping to a large value.
    EXPECT_EQ(AaSysComMsgCheckTtl(m), 1u);
    EXPECT_EQ(AaSysComMsgCheckTtl(m), 0u);
    EXPECT_EQ(AaSysComMsgCheckTtl(m), 0u);
    AaSysComMsgSetTtlValue(m, 9);
    // Growing and shrinking must both move the trailer to the new end, or the TTL would be read
    // from payload bytes.
    for (const u32 size : {100u, 2u}) {
        AaSysComMsgSetPayloadSize(&m, size);
        EXPECT_EQ(AaSysComMsgGetPayloadSize(m), size);
        EXPECT_EQ(AaSysComMsgGetTtlValue(m), 9u);
    }
    EXPECT_EQ(std::memcmp(AaSysComMsgGetPayload(m), "AB", 2), 0);

    void* copy = AaSysComMsgCreateCopy(m); // the trailer becomes payload
    EXPECT_EQ(AaSysComMsgGetMef(copy), 0u);
    // 2 bytes of payload and the 8 bytes of the former trailer. Without a trailer the TTL reads as
    // 15.
    EXPECT_EQ(AaSysComMsgGetPayloadSize(copy), 10u);
    EXPECT_EQ(AaSysComMsgGetTtlValue(copy), 15u);
    AaSysComMsgDestroy(&copy);
    AaSysComMsgDestroy(&m);
}

TEST_F(Message, ConvertsForeignWordsAtTheFinalTarget)
{
    struct Case {
        const char* what;
        u16 id;
        u32 apf;
        u32 size;
        u16 nid;
        bool destroyed;
        bool swapped;
    } const cases[] = {
        {"foreign words", 0x2001, 1, 12, testNid, false, true},
        {"for the local alias", 0x2001, 1, 12, AASYSCOM_NODE_LOCAL, false, true},
        {"not whole words", 0x2001, 1, 10, testNid, true, false},
        {"for another node", 0x2001, 1, 12, 0x1201, false, false},
        {"a gateway request in the wrong order", 0x1289, 1, 12, testNid, true, false},
        {"big-endian bytes", 0x2001, 2, 12, testNid, false, false},
        {"little-endian bytes", 0x2001, 3, 10, testNid, false, false},
        {"host order", 0x2001, 0, 10, testNid, false, false},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.what);
        void* m = AaSysComMsgCreateInitialized(c.id, c.size, aaSysComAddress(0x700, c.nid));
        u8* payload = aaMsg::payload(m);
        std::iota(payload, payload + c.size, 0);
        AaSysComMsgSetApf(m, c.apf);
        AaSysComIfFinalTargetSwapToHost(&m);
        EXPECT_EQ(m == nullptr, c.destroyed);
        if (m) {
            // The payload pointer is from before the call, so the words must be swapped in place.
            // The first word 0, 1, 2, 3 becomes 3, 2, 1, 0.
            EXPECT_EQ(payload[0], c.swapped ? 3 : 0);
            EXPECT_EQ(AaSysComMsgGetApf(m), c.swapped ? 0 : c.apf);
        }
        AaSysComMsgDestroy(&m);
    }
}

TEST_F(Message, RawDataStaysInsideTheCallersBuffer)
{
    u8 payload[8] = {9, 9, 9, 9, 9, 9, 9, 9};
    // Raw data fills whole words: 5 bytes take up 8, and the rest is set to 0. Reading back must
    // write just the 5 bytes asked for.
    AaSysComSetRawData(payload, "ABCDE", 5);
    EXPECT_EQ(bytesOf(payload, 8), (std::vector<int>{'A', 'B', 'C', 'D', 'E', 0, 0, 0}));
    u8 out[8] = {7, 7, 7, 7, 7, 7, 7, 7};
    AaSysComGetRawData(payload, out, 5);
    EXPECT_EQ(out[5], 7);
}

TEST_F(Message, IsStampedAtMostTwelveTimes)
{
    void* m = AaSysComMsgCreateInitialized(0x8877, 128, 1);
    u16 always = 2;
    std::memcpy(aaMsg::payload(m), &always, 2);
    for (u32 i = 0; i < 20; ++i)
        AaSysComSetPmTimestamp(m, i + 1);
    // The count stands at offset 2, then come twelve u16 from offset 4 and twelve u64 from offset
    // 32. The last ones are at 4 + 11 * 2 and 32 + 11 * 8 and end the payload at 128. Stamps 13 to
    // 20 must change nothing, so the twelfth place still holds 12.
    EXPECT_EQ(aaLoad<u16>(aaMsg::payload(m) + 2), 12);
    EXPECT_EQ(aaLoad<u16>(aaMsg::payload(m) + 4 + 22), 12);
    EXPECT_NE(aaLoad<u64>(aaMsg::payload(m) + 32 + 88), 0u);
    AaSysComMsgDestroy(&m);
}
