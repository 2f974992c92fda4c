#include "AaConfigRadInternal.h"
#include "AaSafeFile.h"
#include "AaSysComLightLogger.h"
#include "TableGenerator.h"
#include "TestProcess.h"

#include <arpa/inet.h>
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

// The R&D domain must exist for its parameters to hold values.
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
}
