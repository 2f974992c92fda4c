/*
 * Tests the start-up's rules through their visible results: return codes, configuration tags, R&D
 * parameters and created folders. The starts that must be refused run through TestProcess, which
 * names an AA_CHILD function and passes its arguments. The other tests call the functions
 * directly, and within each of them the order of calls matters, because earlier calls set the
 * state that later ones check.
 */
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaError.h"
#include "AaMem.h"
#include "Init/FileSystem.h"
#include "Startup.h"
#include "TestProcess.h"
#include <gtest/gtest.h>
#include <unistd.h>
#include <utility>

namespace {
// Gives an empty string if the tag cannot be read. Otherwise the text is copied before its
// reference is released.
std::string stringTag(const char* name)
{
    char* value = nullptr;
    u32 length = 0;
    if (AaConfigTagGetString(name, &value, &length))
        return "";
    const std::string text(value);
    AaMemUnRef(&value);
    return text;
}
} // namespace

AA_CHILD(startsWithoutItsEarlyStep)
{
    return args[0] == "ce" ? int(AaStartupCeStartup()) : int(AaStartupEeStartup());
}

TEST(AaStartup, NothingStartsWithoutTheEarlyStep)
{
    EXPECT_EQ(1, TestProcess("startsWithoutItsEarlyStep", {"ce"}).wait());
    EXPECT_EQ(1, TestProcess("startsWithoutItsEarlyStep", {"ee"}).wait());
}

TEST(AaStartup, TheModeIsSetOnce)
{
    // Setting NotSet is refused with 0 and does not use up the single choice: Ee is still accepted
    // afterwards, and only then is Ce refused.
    EXPECT_EQ(0u, AaStartupSetStartupMode(EAaStartupMode_NotSet));
    EXPECT_EQ(i32(EAaStartupMode_NotSet), AaStartupGetStartupMode());
    EXPECT_EQ(1u, AaStartupSetStartupMode(EAaStartupMode_Ee));
    EXPECT_EQ(0u, AaStartupSetStartupMode(EAaStartupMode_Ce));
    EXPECT_EQ(0u, AaStartupIsCeStartupMode());
}

TEST(AaStartup, RegistersAtMost32ShutdownFunctions)
{
    auto function = [] {};
    // The handler registers a null function, which may itself cause a report. The flag is set
    // before that nested call, so a second report returns 0 instead of recursing without end.
    AaErrorCeHandlerRegister([](u32, EAaErrorFatality, i32, const void*, u32) {
        static bool isReported = false; // a handler may register functions, too
        return std::exchange(isReported, true) ? 0 : i32(AaStartupAtEeShutdown(nullptr));
    });
    EXPECT_EQ(1u, AaStartupAtEeShutdown(function)); // not a started application yet
    aaStartupHandleSignalsInEe();
    // The 32 places accept the same function repeatedly. The next attempt returns 3, whereas null
    // returns 2 even when all places are taken.
    for (int i = 0; i < 32; ++i)
        EXPECT_EQ(0u, AaStartupAtEeShutdown(function));
    EXPECT_EQ(3u, AaStartupAtEeShutdown(function));
    EXPECT_EQ(2u, AaStartupAtEeShutdown(nullptr));
}

TEST(AaStartup, HooksFillOnlyWhatIsUnset)
{
    TestNodeName node;
    ASSERT_EQ(0, chdir(node.folder().c_str()));
    // These values exist before the hooks run. The priority 3 must survive, but the 7 must give
    // way to the daemon's 0x1011. Resolution and packet size are left unset, so the hooks must
    // supply them.
    AaConfigTagSetU32("qox.service.aasyslog.priority", 3);
    AaConfigTagSetString("sys.ce.name", "ce1");
    AaConfigTagSetU16("qox.daemon.startup.ownnid", 0x1011);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", 7);
    QoxEarlyConfiguration();
    QoxCePreConfiguration();
    u32 priority = 0, packet = 0, resolution = 0;
    u16 nid = 0;
    AaConfigTagGetU32("qox.service.aasystime.resolution", &resolution);
    EXPECT_EQ(1000000000u, resolution);
    AaConfigTagGetU32("qox.service.aasyslog.priority", &priority);
    AaConfigTagGetU32("qox.service.aasyslog.packetsize", &packet);
    AaConfigTagGetU16("qox.service.aasyscom.ownnid", &nid);
    EXPECT_EQ(3u, priority);
    EXPECT_EQ(1472u, packet);
    EXPECT_EQ(0x1011, nid); // the value for the daemon has priority
    const std::string ram = stringTag("sys.fs.temp.path");
    EXPECT_TRUE(ram.ends_with("/ce1//ram/")) << ram;
    EXPECT_EQ(0, access(ram.c_str(), W_OK));
}

TEST(AaStartup, AnExistingPathIsNoFailure)
{
    TestNodeName node;
    int error = 0;
    // Only the folders before the last slash are created, so "name" itself must not exist
    // afterwards. The second call finds them present and must succeed as well.
    const std::string path = node.folder() + "/a/b/name";
    EXPECT_TRUE(AaStartupCreatePath(path.c_str(), &error));
    EXPECT_TRUE(AaStartupCreatePath(path.c_str(), &error));
    EXPECT_EQ(0, access((node.folder() + "/a/b").c_str(), F_OK));
    EXPECT_NE(0, access(path.c_str(), F_OK));
    EXPECT_FALSE(AaStartupCreatePath("/proc/none/", &error));
    EXPECT_FALSE(AaStartupCreatePath(nullptr, &error));
}

TEST(AaStartup, ParametersHaveTheirDefaults)
{
    // The domain limit is set before the domains are registered.
    AaConfigRadSetMaxDomainCount(105);
    aaStartupInitRadDomains();
    const struct {
        u32 key, value;
    } cases[] = {{0x10006, 0},       {0x1000E, 0xFFFFFFFF}, {0x10095, 0},
                 {0x3F0007, 180000}, {0x3F0063, 0},         {0x23000C, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(c.value, AaConfigRadGetValue(c.key)) << std::hex << c.key;
    EXPECT_STREQ("AaSysComMsgHistory", AaConfigRadGetTagString(0x100EA));
    EXPECT_EQ(236u, AaConfigRadGetTagCount(1));
}
