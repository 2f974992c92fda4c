/*
 * Calls the tag functions the way a client does and compares their numeric results, the values
 * read back and a log of observer calls with what is expected. The recording observers append to
 * one shared log, so a test that compares it clears it first, and the order of the entries is the
 * order of the calls. Each test uses tag names of its own, so values and observers that one leaves
 * behind do not disturb another. The last two tests cover special phases: the early start-up with
 * its move into the store, and the use of tags in a forked child.
 */
#include "AaConfigTag.h"
#include "AaMem.h"
#include "TestProcess.h"
#include <atomic>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

// Each call becomes one entry, for example "f(t.a,7)". The value is taken by its length, so it
// needs no terminator.
struct Calls {
    std::string log;
    void add(const char* who, const char* name, const void* value, u32 length)
    {
        log +=
            std::string(who) + "(" + name + "," + std::string(static_cast<const char*>(value), length) + ")";
    }
} calls;

void f(const char* name, const void* value, u32 length)
{
    calls.add("f", name, value, length);
}
void g(const char* name, const void* value, u32 length)
{
    calls.add("g", name, value, length);
}
// Removes its own registration during the call. This must succeed, and the observers after it must
// still be called.
void leaving(const char* name, const void* value, u32 length)
{
    calls.add("leaving", name, value, length);
    EXPECT_EQ(0, AaConfigTagUnregister(name, leaving));
}
void deleting(const char* name, const void* value, u32 length)
{
    calls.add("deleting", name, value, length);
    EXPECT_EQ(0, AaConfigTagDelete(name));
}
void joining(const char* name, const void* value, u32 length)
{
    calls.add("joining", name, value, length);
    // This has to come before the nested set, which would otherwise call this observer again, and
    // so on without end.
    AaConfigTagUnregister(name, joining);
    AaConfigTagSet(name, "2", 1); // observers get it before this set returns
    AaConfigTagRegister(name, f);
}

} // namespace

TEST(AaConfigTag, ReadsCheckTypeAndLength)
{
    u32 wide = 5;
    u16 word = 5;
    // The codes differ by cause: 2 for a tag that does not exist, 8 for another type, 7 for a
    // wrong length.
    EXPECT_EQ(2, AaConfigTagGetU32("t.read", &wide));
    ASSERT_EQ(0, AaConfigTagSetU16("t.read", 0x1234));
    EXPECT_EQ(8, AaConfigTagGetU32("t.read", &wide));
    EXPECT_EQ(0, AaConfigTagGetU16("t.read", &word));
    EXPECT_EQ(0x1234, word);
    // A value set without a type passes the type check of the next read, so only its length of 2
    // instead of 4 bytes is refused.
    ASSERT_EQ(0, AaConfigTagSet("t.read", &word, 2));
    EXPECT_EQ(7, AaConfigTagGetU32("t.read", &wide));
    // Failed reads leave the caller's variable as it was.
    EXPECT_EQ(5u, wide);

    void* value = nullptr;
    u32 length = 0;
    ASSERT_EQ(0, AaConfigTagGet("t.read", &value, &length));
    EXPECT_EQ(2u, length);
    EXPECT_EQ(0, std::memcmp(value, &word, 2));
    AaMemUnRef(&value);

    ASSERT_EQ(0, AaConfigTagSetU32("t.read", 7));
    EXPECT_EQ(8, AaConfigTagGetString("t.read", &value, &length));
    EXPECT_EQ(0, AaConfigTagDelete("t.read"));
    EXPECT_EQ(2, AaConfigTagDelete("t.read"));
}

TEST(AaConfigTag, LimitsOfNamesAndValues)
{
    EXPECT_EQ(0, AaConfigTagSetU32(std::string(79, 'n').c_str(), 1));
    EXPECT_EQ(1, AaConfigTagSetU32(std::string(80, 'n').c_str(), 1));
    EXPECT_EQ(1, AaConfigTagSetU32("", 1));
    EXPECT_EQ(1, AaConfigTagSetU32(nullptr, 1));
    // A string has one byte less than the 256 of a plain value, because its terminator is stored
    // too.
    EXPECT_EQ(0, AaConfigTagSetString("t.long", std::string(255, 'v').c_str()));
    EXPECT_EQ(1, AaConfigTagSetString("t.long", std::string(256, 'v').c_str()));
    char bytes[257] = {};
    EXPECT_EQ(0, AaConfigTagSet("t.long", bytes, 256));
    EXPECT_EQ(1, AaConfigTagSet("t.long", bytes, 257));
    EXPECT_EQ(1, AaConfigTagSet("t.long", bytes, 0));
}

TEST(AaConfigTag, ObserversAreCalledOnEverySetAndOneShotsOnce)
{
    calls.log.clear();
    EXPECT_EQ(0, AaConfigTagRegister("t.a", f));
    EXPECT_EQ(0, AaConfigTagRegisterOneShot("t.a", g));
    EXPECT_EQ(0u, AaConfigTagIsSet("t.a"));
    u32 value;
    // Registering makes the name known, so the result is 6 for a tag without a value, not 2 as for
    // an unknown one.
    EXPECT_EQ(6, AaConfigTagGetU32("t.a", &value));
    AaConfigTagSet("t.a", "7", 1);
    // Setting the same value again still calls f, but g was used up by the first set.
    AaConfigTagSet("t.a", "7", 1);
    EXPECT_EQ("f(t.a,7)g(t.a,7)f(t.a,7)", calls.log);

    calls.log.clear();
    EXPECT_EQ(0, AaConfigTagRegisterOneShot("t.a", g)); // called at once, and not stored
    AaConfigTagSet("t.a", "8", 1);
    EXPECT_EQ("g(t.a,7)f(t.a,8)", calls.log);
    EXPECT_EQ(3, AaConfigTagUnregister("t.a", g));
    EXPECT_EQ(0, AaConfigTagUnregister("t.a", f));
}

TEST(AaConfigTag, ObserversMayUnregisterDeleteAndRegister)
{
    calls.log.clear();
    for (TAaConfigTagObserver o : {leaving, joining, deleting, g})
        ASSERT_EQ(0, AaConfigTagRegister("t.b", o));
    AaConfigTagSet("t.b", "1", 1);
    // The set of "1" calls leaving, then joining. Joining sets "2", which goes to deleting, and
    // that removes the tag with its observers. So g gets neither value, and the outer set stops
    // after joining.
    EXPECT_EQ("leaving(t.b,1)joining(t.b,1)deleting(t.b,2)", calls.log);

    calls.log.clear();
    AaConfigTagSet("t.b", "3", 1); // joining registered f after the tag was deleted
    EXPECT_EQ("f(t.b,3)", calls.log);

    calls.log.clear();
    EXPECT_EQ(0, AaConfigTagRegister("t.b", leaving)); // leaves in the call that registers it
    EXPECT_EQ(0, AaConfigTagRegister("t.b", deleting));
    EXPECT_EQ(0u, AaConfigTagIsSet("t.b"));
    EXPECT_EQ("leaving(t.b,3)deleting(t.b,3)", calls.log);
    AaConfigTagDelete("t.b");
}

// For the sanitizers, because readers and observers hold different locks.
TEST(AaConfigTag, AnyThreadMayDoAnything)
{
    // It is static so that the lambda below can use it without a capture; only a lambda without
    // captures converts to an observer's function pointer.
    static std::atomic<u32> seen;
    seen = 0;
    auto work = [](u32 seed) {
        std::minstd_rand random(seed);
        const TAaConfigTagObserver observers[] = {
            [](const char* name, const void*, u32 length) {
                seen += length;
                AaConfigTagIsSet(name);
            },
            [](const char* name, const void*, u32) { AaConfigTagDelete(name); }};
        for (int i = 0; i < 3000; ++i) {
            // With only three names, the four threads often meet on the same tag.
            const std::string name = "t.any." + std::to_string(random() % 3);
            // One draw in eight picks the observer that deletes the tag, so that tags live long
            // enough to be read.
            const TAaConfigTagObserver observer = observers[random() % 8 == 0];
            char* text = nullptr;
            u32 length = 0;
            switch (random() % 6) {
            case 0:
                AaConfigTagRegister(name.c_str(), observer);
                break;
            case 1:
                AaConfigTagUnregister(name.c_str(), observer);
                break;
            case 2:
            case 3:
                // Each value is a beginning of "value", 1 to 5 bytes long. A reader can thus tell
                // from the length alone which text belongs to it, and a mix of two sets would
                // show.
                AaConfigTagSet(name.c_str(), "value", 1 + random() % 5);
                break;
            default:
                if (AaConfigTagGetString(name.c_str(), &text, &length) == EAaConfigRet_Ok) {
                    EXPECT_EQ(std::string("value").substr(0, length), text);
                }
                AaMemUnRef(&text);
            }
        }
    };
    std::vector<std::thread> threads;
    for (u32 seed = 1; seed <= 4; ++seed)
        threads.emplace_back(work, seed);
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_LT(0u, seen);
    for (const char* name : {"t.any.0", "t.any.1", "t.any.2"})
        AaConfigTagDelete(name);
}

TEST(AaConfigTag, DefaultIsStoredWhereThereIsNoValue)
{
    AaConfigTagRegister("t.default", f);
    calls.log.clear();
    for (const char* wanted : {"first", "second"}) {
        void* value = nullptr;
        u32 length = 0;
        // The first round stores the default, which calls f. The second finds that value and
        // ignores its own default, so f is called once.
        ASSERT_EQ(0, AaConfigTagGetDefault("t.default", &value, &length, wanted, 5));
        EXPECT_EQ("first", std::string(static_cast<char*>(value), length));
        AaMemUnRef(&value);
    }
    EXPECT_EQ("f(t.default,first)", calls.log);
    AaConfigTagDelete("t.default");
}

TEST(AaConfigTag, EarlyTagsAndObserversMoveIntoTheStore)
{
    AaConfig_TagDatabaseEarlyStartup();
    AaConfigTagEarlyStartup();
    calls.log.clear();
    EXPECT_EQ(0, AaConfigTagSet("t.early", "1", 1));
    EXPECT_EQ(0, AaConfigTagRegister("t.early", f));
    EXPECT_EQ(0, AaConfigTagRegisterOneShot("t.early", g));
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(0, AaConfigTagRegister("t.early", f));
    EXPECT_EQ(9, AaConfigTagRegister("t.early", f)); // five observers are the limit
    // Together with "t.early" these are 256 tags, the most that fit before the start-up is
    // complete; the next one gets 10.
    for (int i = 1; i < 256; ++i)
        ASSERT_EQ(0, AaConfigTagSetU32(("t.early." + std::to_string(i)).c_str(), u32(i)));
    EXPECT_EQ(10, AaConfigTagSetU32("t.early.full", 1));
    // Before the start-up is complete, neither setting nor registering calls an observer, although
    // the tag has a value.
    EXPECT_EQ("", calls.log);

    AaConfig_TagDatabaseEeStartup();
    EXPECT_EQ(0, AaConfigTagEeStartup());
    // The calls are made up for here, in the order of registration. The same function registered
    // four times is called four times, and the one-shot g is gone afterwards.
    EXPECT_EQ("f(t.early,1)g(t.early,1)f(t.early,1)f(t.early,1)f(t.early,1)", calls.log);
    u32 value = 0;
    EXPECT_EQ(0, AaConfigTagGetU32("t.early.255", &value));
    EXPECT_EQ(255u, value);
    calls.log.clear();
    AaConfigTagSet("t.early", "2", 1);
    EXPECT_EQ("f(t.early,2)f(t.early,2)f(t.early,2)f(t.early,2)", calls.log);
}

// The pause keeps the setting thread inside a set for longer, so that a fork is likely to happen
// in the middle of one.
static void lingering(const char*, const void*, u32)
{
    usleep(100);
}

AA_CHILD(tagsAfterFork)
{
    AaConfigTagRegister("t.fork", lingering);
    std::thread([] {
        for (u32 i = 0;; ++i)
            AaConfigTagSetU32("t.fork", i);
    }).detach();
    for (int i = 0; i < 30; ++i) {
        // The child has only the thread that called fork. A lock that the setting thread held at
        // this moment would have no owner there to release it.
        const pid_t child = fork();
        if (child == 0) {
            // A child that hangs on a lock is ended by the signal, and its status is then not 0.
            alarm(20);
            u32 value;
            _exit(AaConfigTagSetU32("t.child", 1) || AaConfigTagGetU32("t.child", &value));
        }
        // If fork fails, child is -1, and waitpid can return -1 as well. The status is then still
        // -1, so the failure is noticed.
        int status = -1;
        if (waitpid(child, &status, 0) != child || status != 0)
            return 1;
    }
    // The detached thread is still setting tags, so the process ends without running destructors
    // under it.
    _exit(0);
}

TEST(AaConfigTag, AForkedChildCanUseTags)
{
    EXPECT_EQ(0, TestProcess("tagsAfterFork").wait());
}
