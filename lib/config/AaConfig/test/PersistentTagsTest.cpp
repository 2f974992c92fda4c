// Persistent tags after restarts, kills and full disks.
#include "AaConfigFiles.h"
#include "AaConfigSharedPaths.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "ConfigNode.h"
#include <csignal>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <thread>

namespace {

std::string text(const char* name)
{
    char* value = nullptr;
    u32 length = 0;
    const EAaConfigRet result = AaConfigTagGetString(name, &value, &length);
    const std::string found = result ? "error " + std::to_string(result) : value;
    AaMemUnRef(&value);
    return found;
}

// Sets a persistent tag for each word "name=value" and deletes one for each "-name". Prints the results.
AA_CHILD(configPersist)
{
    startConfigApp();
    std::string results;
    for (const std::string& word : args) {
        const size_t equals = word.find('=');
        const std::string name = word.substr(0, equals);
        const char* value = word.c_str() + equals + 1;
        results +=
            std::to_string(name[0] == '-' ? AaConfigTagPersistentDelete(name.c_str() + 1)
                           : isdigit(value[0]) && name[0] == 'w'
                               ? AaConfigTagPersistentSetU16(name.c_str(), u16(atoi(value)))
                           : isdigit(value[0]) ? AaConfigTagPersistentSetU32(name.c_str(), u32(atoi(value)))
                                               : AaConfigTagPersistentSetString(name.c_str(), value)) +
            " ";
    }
    puts(results.c_str());
    return 0;
}

AA_CHILD(configWriter)
{
    startConfigApp();
    puts("ready");
    for (u32 i = 0;; ++i)
        AaConfigTagPersistentSetU32("k.counter", i);
}

AA_CHILD(configHolder)
{
    startConfigApp();
    AaConfigPcfLock lock(AaConfigPcfLock::Mode::Write);
    puts("held");
    for (;;)
        pause();
}

AA_CHILD(configShow)
{
    startConfigApp();
    for (const std::string& name : args) {
        u32 wide = 0;
        u16 word = 0;
        if (!AaConfigTagGetU32(name.c_str(), &wide))
            printf("%u\n", wide);
        else if (!AaConfigTagGetU16(name.c_str(), &word))
            printf("%u\n", word);
        else
            puts(text(name.c_str()).c_str());
    }
    return 0;
}

std::string persist(const std::vector<std::string>& words)
{
    TestProcess app("configPersist", words);
    return app.readLine();
}

} // namespace

TEST(AaConfigPersistent, TagsAreInTheFileAndInEveryProcessAfterARestart)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ("0 0 0 0 0 ", persist({"k.n=42", "w.p=8080", "k.s=a &lt; b & c", "k.e=", "k.n=43"}));
    const std::string expected = "<config>\n"
                                 "    <tag name=\"k.n\" type=\"u32\">43</tag>\n"
                                 "    <tag name=\"w.p\" type=\"u16\">8080</tag>\n"
                                 "    <tag name=\"k.s\" type=\"string\">a &amp;lt; b & c</tag>\n"
                                 "    <tag name=\"k.e\" type=\"string\"></tag>\n"
                                 "</config>\n";
    EXPECT_EQ(expected, node.read("rom/pcf.xml"));
    struct stat status {};
    EXPECT_EQ(0, stat(node.file("rom/pcf.xml").c_str(), &status));
    EXPECT_EQ(0664u, status.st_mode & 07777);
    EXPECT_EQ(990u, status.st_gid);

    // Names and values that could not be read back from the file are refused and change nothing.
    EXPECT_EQ("1 1 1 1 ", persist({"k.s=a<b", "k\"q=1", "k<q=1", "k.n =1"}));
    EXPECT_EQ(expected, node.read("rom/pcf.xml"));

    node.startCe();
    TestProcess app("configShow", {"k.n", "w.p", "k.s", "k.e", "qox.service.aaconfig.shell.stream.port"});
    for (const char* value : {"43", "8080", "a &lt; b & c", "", "error 2"})
        EXPECT_EQ(value, app.readLine());

    EXPECT_EQ("0 0 0 0 ", persist({"-k.n", "-k.s", "-w.p", "-k.e"}));
    EXPECT_EQ("", node.read("rom/pcf.xml"));
}

TEST(AaConfigPersistent, ANewValueReplacesBothLinesOfADuplicateTag)
{
    ConfigNode node;
    node.write("rom/pcf.xml",
               "<config><tag name=\"a\" type=\"u32\">1</tag><tag name=\"b\" type=\"u32\">2</tag>"
               "<tag name=\"a\" type=\"u32\">3</tag></config>");
    node.startCe();
    EXPECT_EQ("0 ", persist({"a=4"}));
    EXPECT_EQ("<config>\n    <tag name=\"a\" type=\"u32\">4</tag>\n    <tag name=\"b\" type=\"u32\">2</tag>\n"
              "</config>\n",
              node.read("rom/pcf.xml"));
}

TEST(AaConfigPersistent, TagsSurviveKilledWriters)
{
    ConfigNode node;
    node.startCe();
    ASSERT_EQ("0 ", persist({"k.base=1"}));
    for (int i = 0; i < 50; ++i) {
        TestProcess writer("configWriter");
        ASSERT_EQ("ready", writer.readLine());
        std::this_thread::sleep_for(std::chrono::microseconds(100 * i)); // kills at a new point each time
        writer.kill(SIGKILL);
        writer.wait();
        const std::string file = node.read("rom/pcf.xml");
        ASSERT_TRUE(file.starts_with("<config>\n    <tag name=\"k.base\" type=\"u32\">1</tag>\n") &&
                    file.ends_with("</config>\n"))
            << file;
    }
    EXPECT_EQ("0 ", persist({"k.after=1"}));
}

TEST(AaConfigPersistent, TheLockOfAKilledProcessIsFree)
{
    ConfigNode node;
    node.startCe();
    TestProcess holder("configHolder");
    ASSERT_EQ("held", holder.readLine());
    TestProcess waiting("configPersist", {"k.n=1"});
    EXPECT_EQ("", waiting.readLine(100));
    holder.kill(SIGKILL);
    EXPECT_EQ("0 ", waiting.readLine());
    EXPECT_EQ("0 ", persist({"k.n=2"}));
}

TEST(AaConfigPersistent, AFullDiskFailsAndLosesNothing)
{
    ConfigNode node;
    ASSERT_EQ(0, mount("none", node.file("rom").c_str(), "tmpfs", 0, "size=16k"));
    node.startCe();
    ASSERT_EQ("0 ", persist({"k.n=1"}));
    const std::string before = node.read("rom/pcf.xml");
    const std::string filler(12 * 1024, 'x');
    node.write("rom/filler", filler);
    EXPECT_EQ("10 ", persist({"k.s=" + std::string(255, 'v')}));
    EXPECT_EQ(before, node.read("rom/pcf.xml"));
    umount2(node.file("rom").c_str(), MNT_DETACH);
}

TEST(AaConfigPersistent, AnUnreadableFileIsNotReplacedAndADamagedOneIsKept)
{
    ConfigNode node;
    node.write("rom/pcf.xml", "<config><tag name=\"k.n\"");
    node.startCe();
    EXPECT_EQ("0 ", persist({"k.m=1"}));
    EXPECT_EQ("<config><tag name=\"k.n\"", node.read("rom/pcf.xml.bad"));
    EXPECT_NE(std::string::npos, node.read("rom/pcf.xml").find("k.m"));

    ASSERT_EQ(0, remove(node.file("rom/pcf.xml").c_str()));
    ASSERT_EQ(0, mkdir(node.file("rom/pcf.xml").c_str(), 0700)); // exists, but cannot be read as a file
    EXPECT_EQ("10 10 ", persist({"k.m=2", "-k.m"}));
}

// Forks while it holds both locks, releases them and takes them again. The child lives until this process
// ends.
AA_CHILD(configForkUnderLocks)
{
    startConfigApp();
    int life[2];
    if (pipe(life))
        return 1;
    alarm(30);
    for (const bool forks : {true, false}) {
        const AaConfigPcfLock pcf(AaConfigPcfLock::Mode::Write);
        const AaConfigObjectLock rad(radFileObject, LOCK_EX);
        if (char end; forks && fork() == 0)
            _exit(close(life[1]) + int(read(life[0], &end, 1)));
    }
    return 0;
}

TEST(AaConfigFileLocks, AForkedChildDoesNotKeepThem)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ(0, TestProcess("configForkUnderLocks").wait());
}
