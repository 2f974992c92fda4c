#include "AaConfigRadInternal.h"
#include "AaGpuHelpers.h"
#include "AaSafeFile.h"
#include "AaLightPrint.h"
#include "AaSysComLightLogger.h"
#include "TableGenerator.h"
#include "TestProcess.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cstring>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sstream>

using Helpers::Common::LightLogger;
using Helpers::Common::TableGenerator;

TEST(TableGeneratorTest, RendersTablesAndLogLines)
{
    TableGenerator table{"Name", "Value"};
    table += {"a", Helpers::Common::GetIpAddrAsPAE("10.0.0.1")};
    auto text = [&] {
        std::ostringstream stream;
        stream << table;
        return stream.str();
    };
    EXPECT_EQ(" ------ ---------- \n"
              "  Name   Value     \n"
              " ------ ---------- \n"
              "  a      10.0.0.1  \n"
              " ------ ---------- \n",
              text());
    table.setStyle(TableGenerator::Framed);
    table.setTitle("T");
    EXPECT_EQ("        T: 1       \n"
              "+------+----------+\n"
              "| Name | Value    |\n"
              "+------+----------+\n"
              "| a    | 10.0.0.1 |\n"
              "+------+----------+\n",
              text());
    table.setSyslogMode(true);
    EXPECT_EQ("T: 1\nName:a   Value:<QOXMCU_65>10.0.0.1</QOXMCU_65> \n", text());
    EXPECT_FALSE(table.removeRow(1));
    EXPECT_TRUE(table -= 0);
    EXPECT_EQ("0x00FF", Helpers::Common::HexToString(255, 4));
}

// Parameters have values only if their R&D domain exists.
static void registerDomain()
{
    AaConfigRadSetMaxTagCount(1, 16);
    AaConfigRadSetDefault(0x10000, "Renamed%s", 0);
}

TEST(LightLoggerTest, DebugLinesFollowTheirFlag)
{
    TestNodeName node;
    std::string file = node.folder() + "/log";
    setenv("QOX_EARLY_LOGFILE", file.c_str(), 1);
    auto logged = [&](const std::string& text) {
        std::string log;
        aaSafeFileRead(file, log);
        return log.find(text) != std::string::npos;
    };
    LightLogger::printDebug(0x10000, "f", "early");
    AaConfigRadSetMaxDomainCount(64);
    AaConfigRad_InitiazeCallbacks();
    AaConfigRadRegisterDomain(1, "QOX", registerDomain);
    LightLoggerEarlyRegister();
    LightLoggerRegister();
    LightLoggerLogDebug(0x10000, "f", nullptr, "off");
    EXPECT_FALSE(logged("early") || logged("off"));

    AaConfigRadSetValue(0x10000, 1);
    EXPECT_TRUE(LightLoggerIsFlagActive(0x10000));
    LightLoggerLogDebug(0x10000, "f", nullptr, "x=%d", 1);
    EXPECT_TRUE(logged("QOX/Renamed%s, f(): x=1"));
    constexpr AaLightPrint print{0x10000}, notCached{0x1000B};
    EXPECT_TRUE(print.isOn());
    EXPECT_FALSE(notCached.isOn());
    print.in("h").dbg("y=%d", 2);
    notCached.in("h").dbg("off");
    EXPECT_TRUE(logged("QOX/Renamed%s, h(): y=2"));
    AaConfigRadSetValue(0x1000B, 1);
    EXPECT_TRUE(notCached.isOn());
    AaConfigRadSetValue(0x10000, 0);
    EXPECT_FALSE(LightLoggerIsFlagActive(0x10000));
    EXPECT_FALSE(LightLoggerIsFlagActive(0x12345));

    sockaddr_storage address{};
    auto& v4 = reinterpret_cast<sockaddr_in&>(address);
    v4 = {AF_INET, htons(80), {htonl(0x0A000001)}, {}};
    LightLoggerLogInfo(0x12345, "g", &address, "with address");
    EXPECT_TRUE(logged("QOX/QOX_HELPERS, g() (<QOXMCU_65>10.0.0.1</QOXMCU_65>:80): with address"));
    address.ss_family = AF_UNIX;
    LightLoggerLogInfo(0x12345, "g", &address, "without");
    EXPECT_TRUE(logged("g() (- N/A -): without"));
    notCached.in("g", &address)(Wrn, "nor %s", "this");
    EXPECT_TRUE(logged("QOX/QOX_HELPERS, g() (- N/A -): nor this"));
}

TEST(AaGpuHelpers, HexdumpFitsItsLineAndShowsEverything)
{
    u8 bytes[] = {0x41, 0x42, 0x43, 0x20};
    u8* cursor = bytes;
    u32 left = sizeof bytes;
    char line[52];
    AaGpuHelpersHexdumpBuild(&cursor, &left, line, sizeof line, 4, 1, 0);
    EXPECT_STREQ(" 41424320 | ABC.", line);
    EXPECT_EQ(0u, left);

    std::vector<u8> many(1000, 'z');
    for (u32 size = 1; size <= 60; ++size) {
        for (u32 flags = 0; flags < 4; ++flags) {
            std::vector<char> exact(size); // so that the sanitizer reports an access beyond the end
            cursor = many.data();
            left = u32(many.size());
            AaGpuHelpersHexdumpBuild(&cursor, &left, exact.data(), size, 4, flags & 1, flags & 2);
            const std::string text = exact.data();
            const size_t shown = many.size() - left;
            EXPECT_EQ(flags & 1 ? shown : 0u, size_t(std::count(text.begin(), text.end(), 'z')));
        }
    }

    char name[31];
    AaGpuHelpersRandomStringBuild(name, sizeof name);
    EXPECT_EQ(30u, strlen(name));
    EXPECT_EQ(30u, strspn(name, "abcdefghijklmnopqrstuvwxyz1234567890ABCDEFGHIJKLMNOPQRSTUVWXYZ"));
}
