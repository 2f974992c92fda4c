/*
 * Checks the calls for IPC messages: allocation, sending, receiving, ownership, caching, analysis,
 * and what remains when threads or processes end. Tests with the fixture start with a node and a
 * queue for the test thread, and many of them end by comparing the free pool size with its value
 * at the start, so that one lost block makes them fail. Message ids tell the messages apart on
 * their way from allocation through a queue to release. Steps that need another process are
 * AA_CHILD bodies, started by name as a TestProcess. They report through their exit code, standard
 * output, a log or a shared page.
 */
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaRTOSApi.h"
#include "Analyser.h"
#include "Lists.h"
#include "Node.h"
#include "Print.h"
#include "State.h"
#include <algorithm>
#include <csignal>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <future>
#include <sstream>
#include <sys/mman.h>
#include <sys/resource.h>

AA_CHILD(ipcEcho)
{
    IPC_InitEe("app1");
    EXPECT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    // The queue must exist before the parent reads this line, because the parent sends to the id
    // in it.
    printf("%u\n", self());
    u32 size = 0;
    void* message = IPC_receive(&size);
    // Prints the offset instead of the address, so that the parent can compare it even if the pool
    // is mapped elsewhere in its process.
    printf("%u %u %d\n", size, IPC_getMsgOffsetInPool(message),
           IPC_sender(message) == u32(std::stoul(args[0])) && IPC_owner(message) == self() &&
               IPC_addressee(message) == self());
    IPC_send(&message, u32(std::stoul(args[0])));
    return message == nullptr ? 0 : 1;
}

TEST(AaRTOSApi, MessageGoesToAnotherProcessAndBackWithoutACopy)
{
    Node node;
    ASSERT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    const i32 free = IPC_msgPoolFreeSizeGet();
    // 4 MiB are 4,194,304 bytes. The difference of 6,912 bytes is 27 pages of 256 bytes.
    EXPECT_EQ(4187392, free);
    TestProcess peer("ipcEcho", {std::to_string(self())});
    u32 peerId = u32(std::stoul(peer.readLine()));

    void* message = IPC_msgBufAlloc(1000, 0x1234, 1);
    ASSERT_NE(nullptr, message);
    auto* bytes = static_cast<u8*>(message);
    EXPECT_EQ(0x12, bytes[2]);
    EXPECT_EQ(0x34, bytes[3]);
    // The id is stored with its high byte first in bytes 2 and 3. These two are the bytes that are
    // not zero, so 1000 - 2 = 998 remain.
    EXPECT_EQ(998, std::count(bytes, bytes + 1000, 0));
    // Leaves the first 16 bytes alone. 16 + 984 = 1000, so byte 999, which is checked after the
    // way back, is the last one written.
    std::memset(bytes + 16, 0xA5, 984);
    u32 offset = IPC_getMsgOffsetInPool(message);
    IPC_send(&message, peerId);
    EXPECT_EQ(nullptr, message);
    EXPECT_EQ("1000 " + std::to_string(offset) + " 1", peer.readLine());

    u32 size = 0;
    message = IPC_receiveWithTimeout(5000, &size);
    // The same address, not just the same content, shows that no copy was made.
    ASSERT_EQ(static_cast<void*>(bytes), message);
    EXPECT_EQ(1000u, size);
    EXPECT_EQ(0xA5, bytes[999]);
    EXPECT_EQ(message, IPC_getMsgEeAddress(offset));
    IPC_msgBufFree(&message);
    EXPECT_EQ(0, peer.wait());
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

namespace {

// Takes the id before the size, unlike IPC_msgBufAlloc. The result can be null, for example for a
// size of 65,485 bytes.
void* letter(u16 id, u32 size = 100)
{
    return IPC_msgBufAlloc(size, id, 0);
}
void post(u16 id, u32 to, u32 size = 100)
{
    void* message = letter(id, size);
    IPC_send(&message, to);
}
// Joins bytes 2 and 3, high byte first: 0x12 and 0x34 give 0x1234. The message must not be null.
u16 idOf(const void* message)
{
    return u16(static_cast<const u8*>(message)[2] << 8 | static_cast<const u8*>(message)[3]);
}
// Reads the id before the release, because the buffer may belong to someone else afterwards. A
// missing message gives 0, so tests that use ids other than 0 notice it.
u16 drop(void* message)
{
    u16 id = message == nullptr ? 0 : idOf(message);
    IPC_msgBufFree(&message);
    return id;
}

class AaRTOSApiMessages : public testing::Test {
protected:
    AaRTOSApiMessages() { EXPECT_EQ(1u, IPC_msgQueueCreate(nullptr, 0)); }
    // Must stay before the field for the free size: members are initialised in the order of their
    // declaration, and the pool has to exist when its size is read.
    Node node;
    // Read before the constructor body creates the queue, so a test also notices if a queue itself
    // costs pool memory.
    const i32 free = IPC_msgPoolFreeSizeGet();
    // A value that no test expects. It shows whether a receive without a message really sets the
    // size to 0.
    u32 size = 77;
};

} // namespace

TEST_F(AaRTOSApiMessages, FiltersTakeTheFirstMatchAndKeepTheOrder)
{
    for (u16 id : {0x10, 0x30, 0x20, 0x40})
        post(id, self());
    // The first entry is the count of ids that follow. A positive count accepts these ids, and a
    // negative one, stored as u16, accepts all others. Of the queue 0x10, 0x30, 0x20, 0x40, the
    // first list takes 0x30, because the order in the queue decides and not the order in the list.
    // The second list then takes 0x10.
    const u16 listed[] = {2, 0x20, 0x30}, others[] = {u16(-2), 0x20, 0x30}, none[] = {1, 0x99};
    EXPECT_EQ(nullptr, IPC_receiveSelectiveWithTimeout(0, none, &size));
    EXPECT_EQ(0u, size);
    EXPECT_EQ(0x30, drop(IPC_receiveSelective(listed, &size)));
    EXPECT_EQ(100u, size);
    EXPECT_EQ(0x10, drop(IPC_receiveSelective(others, &size)));
    EXPECT_EQ(0x20, drop(IPC_receive(&size)));
    EXPECT_EQ(0x40, drop(IPC_receive(&size)));
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());

    // A waiting receiver takes the message that it wants, and leaves the earlier ones in the queue.
    Eu receiver([] {
        u32 size;
        const u16 wanted[] = {1, 0x55};
        EXPECT_EQ(0x55, drop(IPC_receiveSelectiveWithTimeout(3000, wanted, &size)));
        EXPECT_EQ(0x50, drop(IPC_receiveWithTimeout(0, &size)));
        EXPECT_EQ(0x51, drop(IPC_receiveWithTimeout(0, &size)));
    });
    for (u16 id : {0x50, 0x51, 0x55}) {
        // Gives the receiver time to sleep again, so that 0x50 and 0x51 can each wake it without
        // ending its wait.
        usleep(2000);
        post(id, receiver.id());
    }
}

TEST_F(AaRTOSApiMessages, ReceiveEndsWithAMessageOrAfterItsTime)
{
    auto now = [] { return std::chrono::steady_clock::now(); };
    auto since = [&](auto start) { return std::chrono::duration<double, std::milli>(now() - start).count(); };
    auto start = now();
    EXPECT_EQ(nullptr, IPC_receiveWithTimeout(150, &size));
    EXPECT_GE(since(start), 149);
    EXPECT_LT(since(start), 400);
    EXPECT_EQ(0u, size);
    // Taken here, because self() in the new thread would not give the id of this queue.
    u32 to = self();
    std::thread sender([to] { // a thread without a queue may send
        usleep(50000);
        post(0x11, to);
    });
    start = now();
    EXPECT_EQ(0x11, drop(IPC_receiveWithTimeout(5000, &size)));
    // The message comes after about 50 ms and must end the wait long before the 5 seconds are
    // over.
    EXPECT_LT(since(start), 1000);
    sender.join();
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

TEST_F(AaRTOSApiMessages, WrongUseChangesNothing)
{
    u32 to = self();
    void* message = letter(1);
    // Copies that still point to the block after the message has been released.
    void *again = message, *same = message;
    IPC_msgBufFree(&message);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    IPC_msgBufFree(&again); // already released
    IPC_send(&same, to);
    EXPECT_EQ(nullptr, same);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());

    message = letter(2);
    again = message;
    IPC_send(&message, to);
    IPC_msgBufFree(&again); // already in a queue
    // Exactly 1: the released message sent above did not get into the queue, and the attempt to
    // free the queued one did not take it out.
    EXPECT_EQ(1u, IPC_msgQueueLengthGet(to));
    void* received = IPC_receive(&size);
    ASSERT_NE(nullptr, received);
    EXPECT_EQ(2, drop(received));

    message = letter(3);
    IPC_send(&message, 1); // no thread with a queue has this id
    // A send without a receiver still takes the message from the caller. The check of the free
    // size at the end shows that its block was released.
    EXPECT_EQ(nullptr, message);
    EXPECT_EQ(nullptr, letter(4, 65485));
    // The pointer is null since the previous send, so this sends no message at all.
    IPC_send(&message, to);
    message = again = letter(5);
    // The message and the one granted with it are the same block here. It must be released once
    // and must not reach the queue.
    IPC_sendAndGrant(&message, &again, to);
    std::thread([&] { again = letter(6); }).join();
    message = letter(7);
    IPC_sendAndGrant(&message, &again, to); // the two messages have different owners
    EXPECT_EQ(nullptr, again);
    IPC_restore(nullptr);
    EXPECT_EQ(0xFFFFFFFFu, IPC_getMsgOffsetInPool(&size));
    EXPECT_EQ(0xFFFFFFFFu, IPC_getInvalidOffsetInPool());
    EXPECT_EQ(nullptr, IPC_getMsgEeAddress(0xFFFFFFFF));
    // The first offset after a pool of 4 MiB.
    EXPECT_EQ(nullptr, IPC_getMsgEeAddress(4 << 20));
    std::thread([] {
        u32 size;
        EXPECT_EQ(nullptr, IPC_receive(&size)); // a thread without a queue
    }).join();
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    // None of the refused sends may have left a message in the queue.
    EXPECT_EQ(nullptr, IPC_receiveWithTimeout(0, &size));
}

TEST_F(AaRTOSApiMessages, BlockSizes)
{
    // A block holds 52 bytes besides the payload and is rounded up to a power of two. 204 + 52 =
    // 256 just fits into one page, while 205 + 52 = 257 needs 512 bytes. 65,484 + 52 = 65,536
    // fills the largest block of 256 pages.
    for (auto [payload, block] :
         {std::pair{0, 256}, {204, 256}, {205, 512}, {460, 512}, {461, 1024}, {65484, 65536}}) {
        void* message = letter(1, u32(payload));
        ASSERT_NE(nullptr, message);
        EXPECT_EQ(block, free - IPC_msgPoolFreeSizeGet()) << payload;
        IPC_msgBufFree(&message);
        EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    }
}

TEST_F(AaRTOSApiMessages, OwnershipMovesWithinAProcess)
{
    void *message = letter(1), *granted = letter(2), *kept = letter(3);
    // The send sets the other pointer to null, so the receiving thread needs this copy to find the
    // granted message.
    void* const grantedAddress = granted;
    std::atomic<bool> restored = false;
    Eu other([&] {
        u32 size;
        void* received = IPC_receive(&size);
        EXPECT_EQ(1, idOf(received));
        EXPECT_EQ(self(), IPC_owner(received));
        // The granted message is not in the queue. It has already changed its owner when the
        // message sent with it arrives.
        EXPECT_EQ(self(), IPC_owner(grantedAddress));
        drop(received);
        drop(grantedAddress);
        IPC_restore(kept);
        EXPECT_EQ(self(), IPC_owner(kept));
        post(9, self());
        // Set after the post, so that message 9 is in this thread's queue when the test thread
        // looks for it there.
        restored = true;
        // Keeps the queue alive until the test thread has taken message 9 out of it.
        waitFor([&] { return IPC_msgQueueLengthGet(self()) == 0; });
        drop(kept);
    });
    IPC_sendAndGrant(&message, &granted, other.id());
    EXPECT_EQ(nullptr, granted);
    EXPECT_TRUE(waitFor([&] { return restored.load(); }));
    EXPECT_EQ(9, drop(IPC_receiveFrom(other.id(), &size)));
    other.join();
    // Two messages were handed over and the third was claimed by IPC_restore, so this thread owns
    // none.
    EXPECT_EQ(0u, IPC_msgQueueOwnedLengthGet(self()));

    void* original = letter(0x4321);
    std::memset(static_cast<u8*>(original) + 4, 0x5A, 96);
    void* copy = rtos_dup_message(original);
    EXPECT_EQ(0, std::memcmp(original, copy, 100));
    EXPECT_EQ(2u, IPC_msgQueueOwnedLengthGet(self()));
    drop(original);
    drop(copy);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

TEST_F(AaRTOSApiMessages, CacheGivesTheSameBufferBack)
{
    IPC_enableMsgCachingEu(1024);
    void* first = letter(1);
    void* const address = first;
    IPC_msgBufFree(&first);
    // A cached buffer still counts as used: 100 + 52 bytes take one block of 256.
    EXPECT_EQ(free - 256, IPC_msgPoolFreeSizeGet());
    void* big = letter(2, 600); // too large for the cached buffer, which stays
    EXPECT_NE(address, big);
    void* second = letter(3);
    EXPECT_EQ(address, second);
    // The buffer is reused, but it must carry the new id and not the old one.
    EXPECT_EQ(3, idOf(second));
    IPC_msgBufFree(&second);
    IPC_msgBufFree(&big); // replaces the smaller buffer in the cache
    // The cache holds one buffer. 600 + 52 bytes need a block of 1024, which stays, while the
    // block of 256 goes back to the pool.
    EXPECT_EQ(free - 1024, IPC_msgPoolFreeSizeGet());
    // Destroying the queue also frees the cached buffer.
    IPC_msgQueueDestroy();
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    EXPECT_EQ(1u, IPC_msgQueueCreate(nullptr, 0));
    drop(letter(4));
    IPC_enableMsgCachingEu(0);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

TEST_F(AaRTOSApiMessages, AnalysisNamesTheBiggestUsers)
{
    std::vector<void*> held;
    for (int i = 0; i < 5; ++i)
        held.push_back(letter(0x10));
    held.push_back(letter(0x20, 5000));
    Eu other([] {
        void* message = letter(0x30, 300);
        u32 size;
        drop(IPC_receive(&size));
        drop(message);
    });
    // The analysis must not run before the other thread has allocated its message, or the second
    // thread and the third id would be missing.
    ASSERT_TRUE(waitFor([&] { return IPC_msgQueueOwnedLengthGet(other.id()) == 1; }));
    AaRtos::PoolAnalysis analysis = AaRtos::rtos_get_msgpool_info(2);
    ASSERT_EQ(2u, analysis.threads.size());
    EXPECT_EQ(self(), analysis.threads[0].euId);
    // Whole blocks count, not payloads: five messages of 100 bytes take 256 each, and 5000 + 52
    // bytes take 8192, together 9472. The other thread has one block of 512.
    EXPECT_EQ(5 * 256 + 8192u, analysis.threads[0].ownedBytes);
    EXPECT_EQ(other.id(), analysis.threads[1].euId);
    EXPECT_EQ(3u, analysis.differentIds);
    EXPECT_EQ(0x10, analysis.common[0].id);
    // One list is ordered by the number of messages, the other by size, so the five small messages
    // lead the first and the single large one the second.
    EXPECT_EQ(5u, analysis.common[0].senderCount);
    EXPECT_EQ(0x20, analysis.biggest[0].id);
    EXPECT_EQ(5000u, analysis.biggest[0].userSize);
    // Ends the wait of the other thread, which then frees its own message.
    post(1, other.id());
    for (void* message : held)
        drop(message);
}

namespace {

// A file that cannot be opened gives an empty text, so that a search in it finds nothing.
std::string textOf(const std::string& file)
{
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
}

// Runs a child that is the CE of its own node. Returns its log.
std::string logOf(const char* child)
{
    TestNodeName name;
    std::string log = name.folder() + "/log";
    // Must be set before the child starts, because the child gets a copy of the environment.
    setenv("QOX_EARLY_LOGFILE", log.c_str(), 1);
    EXPECT_EQ(0, TestProcess(child).wait());
    return textOf(log);
}

// Builds the arguments as main() would get them: writable strings and a null pointer at the end
// that is not counted. They are valid until the command returns.
i32 run(i32 (*command)(i32, char**), std::vector<std::string> words)
{
    std::vector<char*> argv;
    for (auto& word : words)
        argv.push_back(word.data());
    argv.push_back(nullptr);
    return command(i32(words.size()), argv.data());
}

} // namespace

AA_CHILD(ipcHistory)
{
    AaConfigRadSetMaxDomainCount(0x40);
    AaConfigRadRegisterDomain(0x3F, "QOXHISTORY", [] {
        AaConfigRadSetMaxTagCount(0x3F, 0x80);
        AaConfigRadSetDefault(0x3F000E, "AaRTOSApiMessageOperationsHistoryEnable", 1);
    });
    IPC_InitCe();
    IPC_InitEe("QOX");
    IPC_msgQueueCreate(nullptr, 0);
    IPC_enableMsgCachingEu(1024);
    // The numbers that the test expects start here: 0 creates 0x77, 1 puts it into the cache, 2
    // takes the buffer out again for 0x78, 3 sends and 4 receives it. A message call added in
    // between would shift them.
    drop(letter(0x77));
    void* message = letter(0x78);
    IPC_send(&message, self());
    u32 size;
    // The message is not freed, so that the pool report below can still list 0x78.
    message = IPC_receive(&size);
    bool refused = run(RTOS_ShellMsgPoolInfoCommand, {"msgpool"}) == -1 &&
                   run(RTOS_ShellMsgPoolInfoCommand, {"msgpool", "-e", "12ab"}) == -1;
    run(RTOS_ShellMsgHistoryCommand, {"msghistory", "-s"});
    run(RTOS_ShellMsgPoolInfoCommand, {"msgpool", "-s"});
    run(RTOS_ShellEuInfoCommand, {"rtoseu", "-s"});
    return refused ? 0 : 1;
}

TEST(AaRTOSApi, HistoryAndCommandsShowTheMessages)
{
    std::string text = logOf("ipcHistory");
    size_t at = 0;
    for (const char* line :
         {"Nr:0, op:create,", "Nr:1, op:cache,", "Nr:2, op:getCached,", "Nr:3, op:send,", "Nr:4, op:receive,",
          "Biggest users of message pool (mode=POSIX)", "0x78 ", "Total EUs: 1"}) {
        // Each search starts where the previous line was found, so the lines must also appear in
        // this order.
        at = text.find(line, at);
        ASSERT_NE(std::string::npos, at) << line;
    }
}

AA_CHILD(ipcToEnded)
{
    IPC_InitCe();
    IPC_InitEe("QOX");
    // Makes 400 sends, but with just four different pairs of receiver and id. This thread has no
    // queue, so the log shows 0x0 as the sender.
    for (int i = 0; i < 100; ++i)
        for (u32 receiver : {1, 2})
            for (u16 id : {0x81, 0x82})
                post(id, receiver);
    return 0;
}

TEST(AaRTOSApi, LogNamesEachEndedReceiverAndMessageOnce)
{
    std::string text = logOf("ipcToEnded");
    for (const char* receiver : {"0x1", "0x2"})
        for (const char* id : {"0x81", "0x82"}) {
            std::string line = std::string("ID: ") + id + ", sender EUID: 0x0, the receiver EU: " + receiver;
            size_t first = text.find(line);
            EXPECT_NE(std::string::npos, first) << line;
            // The first and the last occurrence are the same if the line is in the log once.
            EXPECT_EQ(first, text.rfind(line)) << line;
        }
}

AA_CHILD(ipcUnread)
{
    IPC_InitCe();
    IPC_InitEe("QOX");
    IPC_msgQueueCreate(nullptr, 0);
    Helpers::Common::LightLogger::radFlagUpdateCallback(AaRtos::print.featureId, 1);
    // The second line that the test looks for reports 49 messages, so fewer sends could not
    // produce it.
    for (int i = 0; i < 49; ++i)
        post(1, self());
    return 0;
}

TEST(AaRTOSApi, LogShowsThatAQueueGrowsThoughItsThreadDoesNotRead)
{
    std::string text = logOf("ipcUnread");
    for (const char* count : {"33", "49"})
        EXPECT_NE(std::string::npos, text.find(std::string("in queue is increasing; rcv msg cnt=") + count));
}

// The counts of a stopping process.
struct StopPage {
    // Both start at 0, because the parent extends a new file with ftruncate, which fills it with
    // zeros.
    std::atomic<u32> cleaned, ready;
};
static StopPage* stopPage;
constexpr u32 stoppingReceivers = 100; // so many that some end while the stop handles them

AA_CHILD(ipcStopping)
{
    IPC_InitEe("stopping");
    int fd = open(args[0].c_str(), O_RDWR);
    stopPage =
        static_cast<StopPage*>(mmap(nullptr, sizeof(StopPage), PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
    // The function captures nothing and reaches the counter through the static pointer to the
    // page.
    static const TIpcMsgCleanup cleanups[] = {[](void*) { ++stopPage->cleaned; }, nullptr};
    std::atomic<u32> sleeper = 0;
    for (u32 i = 0; i < stoppingReceivers; ++i)
        std::thread([] {
            IPC_msgQueueCreate(cleanups, 2);
            // These messages are neither sent nor freed, so the thread still owns them when the
            // stop begins.
            for (u16 id : {1, 2, 3})
                letter(id);
            ++stopPage->ready;
            u32 size;
            IPC_receive(&size);
        }).detach();
    // This thread works with the pool but does not read its queue, so what is posted to it stays
    // unread until the stop.
    std::thread([&] {
        IPC_msgQueueCreate(cleanups, 2);
        sleeper = self();
        for (;; usleep(1000))
            drop(letter(1));
    }).detach();
    // Threads without a queue may still write to these messages.
    const void *own = letter(6), *early = nullptr, *late = nullptr, *left = nullptr;
    // Must come before the next thread destroys its queue: the message of that thread has to
    // outlive it, as checked at the end.
    AaRtos::stopFollows();
    const auto endWith = [](const void*& message, auto wait) {
        IPC_msgQueueCreate(cleanups, 2);
        message = letter(6);
        wait();
    };
    std::thread(endWith, std::ref(early), IPC_msgQueueDestroy).join();
    std::atomic<bool> isStopped = false;
    const auto work = [&] {
        // A request to cancel the thread stays pending from here on, so that it can still run
        // after the stop.
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
        ++stopPage->ready;
        waitFor([&] { return isStopped.load(); });
    };
    std::thread busy(endWith, std::ref(late), [&] {
        work();
        IPC_msgQueueDestroy();
    });
    std::thread leaving(endWith, std::ref(left), work); // a std::thread may end without destroying its queue
    // Waits for the 100 receivers and the two threads that run work(), 102 in total. Their
    // messages exist by then.
    waitFor([&] { return sleeper != 0 && stopPage->ready == stoppingReceivers + 2; });
    for (int i = 0; i < 5; ++i)
        post(5, sleeper);
    IPC_ExitEe();
    // Set after the stop, so one thread destroys its queue, and the other ends with its queue,
    // when the stop is already over.
    isStopped = true;
    busy.join();
    leaving.join();
    const auto isKept = [](const void* payload) {
        const AaRtos::Message* message = AaRtos::messageOf(payload);
        return AaRtos::intact(message) && message->owner == 0; // no clean-up after a thread frees it
    };
    // After the stop, an allocation must give null. _exit() runs no destructors or exit handlers,
    // which matters because detached threads may still use the variables of this function.
    _exit(letter(7) == nullptr && isKept(own) && isKept(early) && isKept(late) && isKept(left) ? 0 : 1);
}

TEST_F(AaRTOSApiMessages, AStopReleasesUnreadMessagesAndTheEndOfTheProcessAllOthers)
{
    std::string path = node.name.folder() + "/page";
    int fd = open(path.c_str(), O_RDWR | O_CREAT, 0600);
    // Without this size, an access to the mapped page would raise SIGBUS.
    ASSERT_EQ(0, ftruncate(fd, sizeof(StopPage)));
    auto* page = static_cast<StopPage*>(mmap(nullptr, sizeof(StopPage), PROT_READ, MAP_SHARED, fd, 0));
    close(fd);
    TestProcess stopping("ipcStopping", {path});
    EXPECT_EQ(0, stopping.wait());
    // The five messages posted to the sleeping thread. Messages that were allocated but not sent
    // are not passed to the clean-up function.
    EXPECT_EQ(5u, page->cleaned);
    // Must be asked before the next call, which removes what the ended process left.
    EXPECT_TRUE(AaRtos::rtos_ee_left_remains());
    AaRtos::rtos_cleanup_zombie_eus(1);
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    munmap(page, sizeof(StopPage));
}

TEST_F(AaRTOSApiMessages, CancelledReceiverLeavesItsQueueUsable)
{
    std::atomic<u32> id = 0;
    std::thread waiting([&] {
        // Cancelling a thread unwinds its stack, so this destructor runs although IPC_receive does
        // not return.
        struct Leave { // does the same as an EU's exit handler
            ~Leave() { IPC_msgQueueDestroy(); }
        } leave;
        IPC_msgQueueCreate(nullptr, 0);
        letter(1);
        // Set last, so that the queue and the message exist before the thread can be cancelled.
        id = self();
        u32 size;
        IPC_receive(&size);
    });
    ASSERT_TRUE(waitFor([&] { return id != 0; }));
    usleep(5000);
    pthread_cancel(waiting.native_handle());
    waiting.join();
    // The message that the cancelled thread allocated was released together with its queue.
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
    post(1, self());
    EXPECT_EQ(1, drop(IPC_receive(&size)));
}

TEST_F(AaRTOSApiMessages, SignalHandlersSendUnlessTheyInterruptAMessageCall)
{
    // Static, because a signal handler cannot capture variables.
    static std::atomic<u32> had = 0, refused = 0;
    const auto before = signal(SIGUSR1, [](int) {
        void* message = letter(1);
        // An allocation gives null if the signal interrupted a message call of the same thread.
        ++(message != nullptr ? had : refused);
        IPC_send(&message, self());
    });
    // pthread_self() is evaluated here, in the test thread, so the signals go to this thread and
    // not to the one that sends them. The destructor of the jthread requests the stop and joins.
    const auto interrupt = [thread = pthread_self()](useconds_t pause) {
        return std::jthread([=](const std::stop_token& end) {
            for (; !end.stop_requested(); usleep(pause))
                pthread_kill(thread, SIGUSR1);
        });
    };
    {
        std::jthread whileItWaits = interrupt(1000);
        for (int i = 0; i < 20; ++i)
            EXPECT_EQ(1, drop(IPC_receiveWithTimeout(5000, &size)));
    }
    // A receiver that sleeps counts as interruptible, so most handlers could allocate.
    EXPECT_LT(refused, 10u);
    {
        // Without a pause, many signals arrive within an allocation or a release. The loop goes on
        // until both outcomes were frequent enough.
        std::jthread whileItWorks = interrupt(0);
        waitFor([] {
            for (int i = 0; i < 1000; ++i)
                drop(letter(2));
            return had > 100 && refused > 20;
        });
    }
    // Follows the end of the second jthread, because a late SIGUSR1 with its default action would
    // end the process.
    signal(SIGUSR1, before);
    EXPECT_GT(refused, 20u);
    // Each successful handler sent one message and 20 were received above. With 120 in total, 100
    // must still be in the queue, none lost.
    for (u32 i = had; i != 20; --i)
        ASSERT_EQ(1, drop(IPC_receiveWithTimeout(0, &size)));
}

// A clean-up that cannot read /proc treats no thread as dead.
TEST_F(AaRTOSApiMessages, CleanUpWithoutDescriptorsRemovesNoRunningThreads)
{
    u32 ownerId = self();
    Eu other([=] {
        void* kept = letter(1);
        u32 size;
        EXPECT_EQ(2, drop(IPC_receiveWithTimeout(5000, &size)));
        IPC_send(&kept, ownerId);
    });
    rlimit before, none;
    getrlimit(RLIMIT_NOFILE, &before);
    // Keeps the hard limit, so that the soft limit can be raised again afterwards.
    none = {0, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    EXPECT_EQ(0u, AaRtos::rtos_cleanup_zombie_eus(1));
    setrlimit(RLIMIT_NOFILE, &before);
    // The other thread can receive this and send its own message back if the clean-up has left its
    // queue and its memory alone.
    post(2, other.id());
    EXPECT_EQ(1, drop(IPC_receiveWithTimeout(5000, &size)));
}

TEST_F(AaRTOSApiMessages, AThreadThatOnlyInheritedTheIdDoesNotKeepTheQueue)
{
    u32 left = 0;
    std::thread([&] { // ends without destroying its queue
        IPC_msgQueueCreate(nullptr, 0);
        letter(1);
        left = AaRtos::thisThread.rtosId;
    })
        .join();
    std::atomic<u32> heir = 0; // 0 also ends it
    std::jthread thread([&] {
        const u32 id = u32(gettid());
        heir = id;
        heir.notify_one();
        heir.wait(id);
    });
    heir.wait(0);
    const u32 euId = heir;
    // Makes the slot of the ended thread look as if its id had been given to the running one. Just
    // the start time still tells them apart.
    AaRtos::Slot& slot = AaRtos::rtos_core->eus[left];
    slot.euId = euId;
    slot.threadId = euId;
    slot.threadStart = 1; // both may have started in the same clock tick
    AaRtos::rtos_set_rtos_id(euId, left);
    // The running thread has the same id but another start time, so the slot counts as abandoned
    // and its message is released.
    EXPECT_EQ(1u, AaRtos::rtos_cleanup_zombie_eus(1));
    heir = 0;
    heir.notify_one();
    EXPECT_EQ(free, IPC_msgPoolFreeSizeGet());
}

// 15 MiB, which is outside a pool of 4 MiB and in the last part of one of 16 MiB.
constexpr u32 farAway = 15 << 20;

// Sends a message from the far end of a bigger pool to the EU whose id is in the file. Then allocates until
// the pool is exhausted.
AA_CHILD(ipcGreedyCe)
{
    // Must precede IPC_InitCe, which creates the pool with this size.
    AaConfigTagSetU32("sys.ce.msgpool.size", 16);
    IPC_InitCe();
    IPC_InitEe("QOX");
    printf("%d\n", IPC_msgPoolTotalSizeGet());
    u32 to = 0;
    waitFor([&] { return bool(std::ifstream(args[0]) >> to); });
    void* message;
    // Each message takes 64 KiB and stays allocated, so that later ones have to come from higher
    // offsets.
    do
        message = letter(0x42, 60000);
    while (IPC_getMsgOffsetInPool(message) < farAway);
    static_cast<u8*>(message)[16] = 0x42;
    IPC_send(&message, to);
    // The receiver must have taken the message before this process uses up the pool and ends.
    waitFor([&] { return IPC_msgQueueLengthGet(to) == 0; });
    for (;;)
        letter(1, 30000);
}

AA_CHILD(ipcFar)
{
    IPC_InitEe("far");
    IPC_msgQueueCreate(nullptr, 0);
    // Written after the queue was created, because the sender starts as soon as it can read the
    // id.
    std::ofstream(args[0]) << self() << std::endl;
    u32 size;
    auto* message = static_cast<u8*>(IPC_receiveWithTimeout(5000, &size));
    return message != nullptr && IPC_getMsgOffsetInPool(message) >= farAway && message[16] == 0x42 ? 0 : 1;
}

TEST(AaRTOSApi, ExhaustedPoolEndsTheProcessWithAReport)
{
    TestNodeName name;
    std::string log = name.folder() + "/log", to = name.folder() + "/to";
    setenv("QOX_EARLY_LOGFILE", log.c_str(), 1);
    TestProcess ce("ipcGreedyCe", {to});
    // 16 MiB less 99 pages of 256 bytes. Reading this line also makes sure that the pool exists
    // before the second process starts.
    EXPECT_EQ("16751872", ce.readLine());
    TestProcess far("ipcFar", {to}); // this process does not have the tag
    EXPECT_EQ(0, far.wait(10000));
    EXPECT_EQ(-SIGABRT, ce.wait(10000));
    std::string text = textOf(log);
    for (const char* line : {"Biggest users of message pool (mode=POSIX)", "Different message IDs in pool: ",
                             "Message pool exhausted. Check message pool usage report for culprit."})
        EXPECT_NE(std::string::npos, text.find(line)) << line;
}

TEST(AaRTOSApi, AHaltedReportEndsNoOtherReporter)
{
    Node node;
    std::promise<void> halted, goesOn;
    std::thread reporter([&] {
        AaRtos::AnalyserLock lock;
        halted.set_value();
        goesOn.get_future().wait();
    });
    halted.get_future().wait();
    // The other thread holds the lock until the next line, so this would hang if it waited for the
    // release without a limit.
    AaRtos::AnalyserLock{};
    goesOn.set_value();
    reporter.join();
}
