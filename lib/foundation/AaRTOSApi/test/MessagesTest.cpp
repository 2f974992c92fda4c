/*
 * Sends a pool message to a second process and back, and checks that both work on the same buffer.
 * The offset in the pool must agree in both processes, the address must be the old one on return,
 * and the free size must end where it began.
 */
#include "Node.h"
#include <algorithm>
#include <cstring>

AA_CHILD(ipcEcho)
{
    IPC_InitEe("app1");
    EXPECT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    // Printed after the queue exists, so the test cannot send too early.
    printf("%u\n", self());
    u32 size = 0;
    void* message = IPC_receive(&size);
    printf("%u %u %d\n", size, IPC_getMsgOffsetInPool(message),
           IPC_sender(message) == u32(std::stoul(args[0])) && IPC_owner(message) == self() &&
               IPC_addressee(message) == self());
    IPC_send(&message, u32(std::stoul(args[0])));
    // Sending clears the pointer, so 0 means that the message was handed over.
    return message == nullptr ? 0 : 1;
}

TEST(AaRTOSApi, MessageGoesToAnotherProcessAndBackWithoutACopy)
{
    Node node;
    ASSERT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    const i32 free = IPC_msgPoolFreeSizeGet();
    EXPECT_EQ(4187392, free);
    TestProcess peer("ipcEcho", {std::to_string(self())});
    u32 peerId = u32(std::stoul(peer.readLine()));

    void* message = IPC_msgBufAlloc(1000, 0x1234, 1);
    ASSERT_NE(nullptr, message);
    auto* bytes = static_cast<u8*>(message);
    // The number 0x1234 is stored with its high byte first. These two bytes are the only ones not
    // 0, hence 998 zeros in 1000 bytes.
    EXPECT_EQ(0x12, bytes[2]);
    EXPECT_EQ(0x34, bytes[3]);
    EXPECT_EQ(998, std::count(bytes, bytes + 1000, 0));
    // Fills bytes 16 to 999 and leaves the start of the message alone.
    std::memset(bytes + 16, 0xA5, 984);
    u32 offset = IPC_getMsgOffsetInPool(message);
    IPC_send(&message, peerId);
    EXPECT_EQ(nullptr, message);
    EXPECT_EQ("1000 " + std::to_string(offset) + " 1", peer.readLine());

    u32 size = 0;
    message = IPC_receiveWithTimeout(5000, &size);
    ASSERT_EQ(static_cast<void*>(bytes), message);
    EXPECT_EQ(1000u, size);
    EXPECT_EQ(0xA5, bytes[999]);
    EXPECT_EQ(message, IPC_getMsgEeAddress(offset));
    IPC_msgBufFree(&message);
    EXPECT_EQ(0, peer.wait());
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}
