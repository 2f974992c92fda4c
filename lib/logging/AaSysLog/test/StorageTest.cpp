// The storage of a log domain: its levels, its file, and its state after processes were killed.
#include "AaSeverity.h"
#include "AaWire.h"
#include "CBipBuffer.h"
#include "SyslogNode.h"
#include <fcntl.h>
#include <csignal>
#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

// Copies the bytes, as the offset need not be aligned for T. The caller must see to it that the
// value lies within the string.
template <class T>
T at(const std::string& bytes, size_t offset)
{
    T value;
    memcpy(&value, bytes.data() + offset, sizeof value);
    return value;
}

// Reads the whole file as raw bytes, zeros included, in one read of the size that fstat()
// reported.
std::string fileOf(const std::string& path)
{
    int fd = open(path.c_str(), O_RDONLY);
    struct stat status {};
    fstat(fd, &status);
    std::string bytes(size_t(status.st_size), '\0');
    EXPECT_EQ(ssize_t(bytes.size()), read(fd, bytes.data(), bytes.size()));
    close(fd);
    return bytes;
}

} // namespace

TEST(AaSysLogStorage, OverloadIsGradedAndReported)
{
    SyslogNode node;
    ASSERT_EQ(0u, AaSysLogRegisterDomainBuffer(3, "small", 0, 51200));
    node.drain();
    CSyslogStorage& storage = node.storage(3);
    ASSERT_EQ(0u, AaSysLogSetLogDomain(3));

    // Keeps the sequence of load levels without repetitions. It is looked at after each print and
    // each removal, so a level that was skipped would be missing from the list.
    std::vector<u32> levels{1};
    auto note = [&] {
        if (levels.back() != storage.loadLevel)
            levels.push_back(storage.loadLevel);
    };
    // 2000 prints of 100 digits are 200000 characters for a storage of 51200 bytes, and nothing is
    // taken out meanwhile, so the storage must run full.
    for (int i = 0; i < 1000; ++i) {
        AaSysLogPrint(Inf, "%0100d", i);
        note();
        AaSysLogPrint(Err, "%0100d", i);
        note();
    }
    std::vector<std::string> notices;
    u32 infAfterLevel3 = 0;
    for (u32 left = 1; left != 0;) {
        SyslogTaker taker(&storage);
        if (SyslogObjectView view; taker.peek(view)) {
            // The text is copied before the object is removed from the ring. Texts without a
            // closing zero are no problem, as the length is given.
            std::string text(view.text, view.textLength);
            if (text.starts_with("QOX/AaSysLog, "))
                notices.push_back(text);
            else if (view.head.severity == Inf && notices.size() >= 2)
                ++infAfterLevel3;
            taker.remove();
        } else {
            left = 0;
        }
        note();
    }
    EXPECT_EQ((std::vector<u32>{1, 2, 3, 4, 3, 2, 1}), levels);
    EXPECT_EQ(0u, infAfterLevel3);
    const char* expected[] = {
        "reached LoadLevel2",    "reached LoadLevel3",    "is full, all prints will be dropped.",
        "dropped to LoadLevel3", "dropped to LoadLevel2", "dropped to LoadLevel1"};
    // Looks for the expected notices in their order: a notice advances the index if it contains
    // the next expected text. Other notices in between do no harm, but a missing or misplaced one
    // leaves the index short of the end.
    size_t found = 0;
    for (const std::string& notice : notices)
        if (found < std::size(expected) && notice.find(expected[found]) != std::string::npos)
            ++found;
    EXPECT_EQ(std::size(expected), found);
    // After the overload even an info print must be kept again.
    AaSysLogPrint(Inf, "again");
    EXPECT_EQ(1u, node.drain(3).size());
}

TEST(AaSysLogStorage, APrintThatIsTooLongForTheRingBlocksNoOthers)
{
    SyslogNode node;
    CSyslogStorage& storage = node.storage();
    // Longer than the whole storage of 51200 bytes, so it could not fit even if the ring were
    // empty. The put must give up without leaving the storage marked as full.
    std::string huge(60000, 'x');
    AaSysLogRegisterDomainBuffer(3, "small", 0, 51200);
    node.storage(3).put(Err, u32(huge.size()), huge.c_str(), 0, 0, 100000000);
    EXPECT_FALSE(node.storage(3).isFull());
    // The last carriage return and line feed are not kept, print numbers run from 1 to 255.
    node.drain();
    u32 last = 0;
    // 600 prints take the number past 255 at least twice.
    for (int i = 0; i < 600; ++i) {
        storage.put(Err, 5, "abc\r\n", 0, 0, 100000000);
        SyslogTaker taker(&storage);
        SyslogObjectView view;
        ASSERT_TRUE(taker.peek(view));
        EXPECT_EQ("abc", std::string(view.text, view.textLength));
        // The length in the head still counts the two characters that were cut from the text.
        EXPECT_EQ(5u, view.head.length);
        // The follower of 7 is 7 % 255 + 1 = 8, that of 255 is 1. In the first round last is 0 and
        // the number is compared with itself: whatever lies in 1 to 255 passes, but 0 does not, as
        // 0 - 1 wraps around in unsigned arithmetic and gives 1.
        EXPECT_EQ((last ? last : view.head.printNumber - 1) % 255 + 1, view.head.printNumber);
        last = view.head.printNumber;
        taker.remove();
    }
}

TEST(AaSysLogStorage, AFrozenLogDoesNotBlockPrintersWithLongTimeouts)
{
    SyslogNode node;
    std::thread frozen;
    // This thread holds the storage for the whole time, as a stopped process would. The prints
    // come from a second thread, which must return although the lock is not released.
    node.storage().lock();
    auto start = std::chrono::steady_clock::now();
    std::thread([&] {
        AaSysLogPrintETmo(Err, TEST_FEATURE, 30, "given up");
        aaSyslogShared()->filter.freezeInput();
        node.storage().put(Err, 1, "x", 0, 0, 60000);
    }).join();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    // Input and lock are given back before the drain, which needs the storage itself. The log must
    // be empty: both prints were given up, not delayed.
    aaSyslogShared()->filter.restoreInput();
    node.storage().unlock();
    EXPECT_TRUE(node.drain().empty());
}

TEST(AaSysLogStorage, AnOverloadThatEndsDuringAFreezeLeavesTheLevelAsItWas)
{
    SyslogNode node;
    CSyslogFilter& filter = aaSyslogShared()->filter;
    const u32 level = filter.inputLevel;
    // Fills the log until the overload changes the input level. The limit on the rounds keeps the
    // test from running forever if that does not happen.
    for (int i = 0; i < 100000 && filter.inputLevel == level; ++i)
        node.storage().putLimited(Err, 5, "flood");
    ASSERT_EQ(Err, filter.inputLevel);
    filter.freezeInput();
    // Emptying the log ends the overload while the input is frozen. The level must stay Off until
    // the restore, and must then be the one from before the overload, not the Err that was in
    // force when the freeze began.
    node.drain();
    EXPECT_EQ(EAaSysLogSeverityLevel_Off, filter.inputLevel);
    filter.restoreInput();
    EXPECT_EQ(level, filter.inputLevel);
}

AA_CHILD(syslogEndlessPrinter)
{
    joinSyslogNode();
    for (int i = 0;; ++i) {
        // A full log would drop prints, and the parent expects to find all of its own. So the
        // child pauses while the load is above level 1.
        while (SyslogNode::storage().loadLevel > 1) // leaves room for the others
            usleep(100);
        AaSysLogPrintE(Err, TEST_FEATURE, "%s %d end", args[0].c_str(), i);
        // At this point the numbers 0 to 100 have been printed. The parent waits for this line and
        // may therefore expect more than 100 prints, however early it kills the child.
        if (i == 100)
            puts("running");
    }
}

AA_CHILD(syslogDyingInside)
{
    joinSyslogNode();
    CSyslogStorage& storage = SyslogNode::storage();
    // Leaves the storage in the worst state: the mutex is held, and 100 bytes of the ring are
    // reserved and filled with garbage, but not committed. SIGKILL cannot be caught, so nothing
    // gets tidied up.
    pthread_mutex_lock(&storage.domainMutex);
    memset(CBipoBuffer_PutReserve(storage.ring, 100), 0xEE, 100);
    kill(getpid(), SIGKILL);
    return 0;
}

TEST(AaSysLogStorage, DeadHolderIsRepaired)
{
    SyslogNode node;
    for (int i = 0; i < 3; ++i) {
        AaSysLogPrint(Err, "before");
        // A process ended by a signal is reported as the negative signal number.
        EXPECT_EQ(-SIGKILL, TestProcess("syslogDyingInside").wait());
        if (i != 1) // once, the consumer is the first to lock the storage afterwards
            AaSysLogPrint(Err, "after");
        std::vector<std::string> texts;
        for (const std::string& line : node.drain())
            if (std::string text = textOf(line); !text.starts_with("D0x0001/")) // the child's start
                texts.push_back(text);
        // The print from before the crash must have survived, the garbage must not show up, and
        // the next user must get the lock.
        EXPECT_EQ(i != 1 ? (std::vector<std::string>{"before", "after"}) : std::vector<std::string>{"before"},
                  texts);
    }
}

// Processes are killed in the middle of a print while others go on printing.
TEST(AaSysLogStorage, KilledPrintersLeaveTheLogWhole)
{
    SyslogNode node;
    // The lowest number still acceptable for each printer; a new name starts at 0.
    std::map<std::string, int> next;
    int strange = 0, own = 0;
    auto check = [&] {
        for (const std::string& line : node.drain()) {
            char who[32];
            int number = 0, end = 0;
            std::string text = textOf(line);
            // %n is not counted in the result, so 2 stands for name and number. It is reached just
            // when " end" has matched too; for a text that was cut off, end stays 0 and the line
            // counts as strange. At most 31 characters and a zero fit into who.
            if (sscanf(text.c_str(), "EXTLOG/Feature, %31s %d end%n", who, &number, &end) == 2 && end) {
                strange += number < next[who]; // a full log may drop prints, but none comes twice or late
                next[who] = number + 1;
                own += std::string(who) == "parent";
            } else if (!text.starts_with("QOX/") && !text.starts_with("D0x0001/")) {
                ++strange;
            }
        }
    };
    int printed = 0;
    for (int round = 0; round < 25; ++round) {
        std::string name = "child" + std::to_string(round);
        TestProcess child("syslogEndlessPrinter", {name});
        ASSERT_EQ("running", child.readLine());
        // The number of prints grows from 300 to 468, so the kill hits the child at different
        // points of its work.
        for (int i = 0; i < 300 + round * 7; ++i)
            AaSysLogPrintE(Err, TEST_FEATURE, "parent %d end", printed++);
        child.kill(SIGKILL);
        // Once the child is gone it cannot add lines, so the check sees everything it left behind.
        child.wait();
        check();
        EXPECT_GT(next[name], 100);
    }
    check();
    EXPECT_EQ(0, strange);
    // The parent's prints must be there without a gap, whatever state the killed children left the
    // storage in.
    EXPECT_EQ(printed, own);
    EXPECT_FALSE(node.storage().isFull());
}

AA_CHILD(syslogDyingNode)
{
    SyslogNode* node = new SyslogNode(args[0]);
    for (int i = 1; i <= 500; ++i) {
        AaSysLogPrintE(Err, TEST_FEATURE, "last words %d", i);
        // The first 250 prints are taken out by the consumer, the others stay in the log. The walk
        // in the parent has to find both halves.
        if (i == 250)
            node->drain();
    }
    // Tells the parent that the 500 prints are done. The process then waits to be killed, so the
    // node is not closed in an orderly way.
    puts("done");
    for (;;)
        pause();
}

TEST(AaSysLogStorage, PrintsSurviveAKilledNode)
{
    TestNodeName name;
    TestProcess ce("syslogDyingNode", {name.folder()});
    ASSERT_EQ("done", ce.readLine());
    ce.kill(SIGKILL);
    ce.wait();
    std::string path = name.folder() + "/aasyslog/runtime_DEFAULT.bin";
    std::string bytes = fileOf(path);
    ASSERT_EQ(0x600000u, bytes.size());
    // Fixes the layout of the file byte by byte. The storage starts at offset 32 with its own
    // magic number, so offsets within the storage are 32 higher in the file.
    EXPECT_EQ(0x01BC5DAEu, at<u32>(bytes, 0));
    EXPECT_EQ(0x0DDC0DE1u, at<u32>(bytes, 4));
    EXPECT_STREQ("UNIT1", bytes.data() + 8);
    EXPECT_EQ(0x0DDC0DE5u, at<u32>(bytes, 32));
    EXPECT_EQ(44u, at<u32>(bytes, 36));
    EXPECT_STREQ("DEFAULT", bytes.data() + 72);
    const u32 ring = 32 + CSyslogStorage::ringOffset, data = ring + 80;
    EXPECT_EQ(0x01CB2AD0u, at<u32>(bytes, ring - 4));
    EXPECT_EQ(0x600000u - 208 - data, at<u32>(bytes, data - 4));

    // The walk also returns prints that the consumer has taken out.
    auto buffer = static_cast<SAaSysLogBuffer*>(static_cast<void*>(bytes.data()));
    ASSERT_TRUE(buffer->storage.isSoftwareCompatible(u32(bytes.size()) - 240));
    // The walk goes from the newest print to the oldest, so the numbers must count down from 500
    // without a gap. Prints with other texts are passed over. Ending at 0 proves that all were
    // found, also the ones drained before.
    int words = 500;
    u32 size;
    SyslogObjectView print;
    for (const void* object = buffer->storage.lastLog(&size); print.parse(object, size);
         object = buffer->storage.previousLog(&size))
        if (int number = 0; sscanf(print.text, "EXTLOG/Feature, last words %d", &number) == 1) {
            EXPECT_EQ(words--, number);
        }
    EXPECT_EQ(0, words);
}

TEST(AaSysLogStorage, OlderStoragesAreConverted)
{
    struct { // of version 4
        u32 magic = 0x0DDC0DE4, objectSize = 40;
        u32 words[8] = {0, 0, 0, 0, 100, 0, 1, 5};
        char name[30] = "OLD";
        u8 rest[30]{};
        u32 marker = 0x01CB2AD0;
        alignas(4) u8 ring[4096]{};
    } old;
    // 4 + 4 + 8 * 4 + 30 + 30 = 100, so the compiler has put no padding before the marker.
    static_assert(offsetof(decltype(old), marker) == 100);
    // 1024 elements of 8 bytes are the 8192 bytes named as capacity below, aligned for the
    // storage.
    std::vector<u64> memory(1024);
    auto storage = reinterpret_cast<CSyslogStorage*>(memory.data());
    EXPECT_FALSE(storage->convertFrom(&old, sizeof old, 8192));        // an empty header is not a ring
    storage->construct(4096 + CSyslogStorage::ringOffset, 25, 70, 90); // provides a valid ring
    // The freshly built, empty ring is copied into the old storage, which makes its contents valid
    // for the conversion.
    memcpy(old.ring, storage->ring, sizeof old.ring);
    EXPECT_TRUE(storage->convertFrom(&old, sizeof old, 8192));
    EXPECT_STREQ("OLD", storage->domainName);
    EXPECT_EQ(5u, storage->domainId);
    // 500 bytes less cut into the ring, so the old storage is incomplete and must be refused.
    EXPECT_FALSE(storage->convertFrom(&old, sizeof old - 500, 8192));

    // A print in the old format: a head of 36 bytes, then "hello" with its closing zero. The
    // number is stored at offset 0, the second at 6 and the text length at 30.
    u8 object[36 + 6] = {0, 0, 12, 31, 23, 59};
    aaStore<u16>(object, 0x11);
    aaStore<u16>(object + 6, 58);
    aaStore<u16>(object + 30, 5);
    memcpy(object + 36, "hello", 6);
    char buffer[64];
    u32 size = sizeof object;
    SyslogObjectView view;
    const void* converted = storage->convertObject(object, &size, buffer, sizeof buffer);
    ASSERT_TRUE(view.parse(converted, size));
    EXPECT_EQ(0x11u, view.head.printNumber);
    EXPECT_EQ(58, view.head.time.second);
    EXPECT_STREQ("hello", view.text);
    // The call gets the size by pointer and may have changed it, so it is set again. With a buffer
    // of 48 bytes the converted print does not fit, and the result is nullptr.
    size = sizeof object;
    EXPECT_EQ(nullptr, storage->convertObject(object, &size, buffer, 48));
}
