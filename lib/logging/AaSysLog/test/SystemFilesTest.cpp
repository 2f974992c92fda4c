/*
 * Checks which files of earlier runs and of the standby side are found and packed, by reading the
 * archives back with unzip and xz. Each input file contains its own path, so the output of a
 * command shows both the chosen files and their order.
 */
#include "AaSysLogFiles.h"
#include "Files/FileSteps.h"
#include "SyslogNode.h"
#include <fstream>
#include <gtest/gtest.h>

namespace {

std::string outputOf(const std::string& command)
{
    // A single read of at most 1000 bytes is enough for these short outputs. The string then
    // shrinks to the bytes that arrived.
    std::string output(1000, '\0');
    FILE* pipe = popen(command.c_str(), "r");
    output.resize(fread(output.data(), 1, output.size(), pipe));
    pclose(pipe);
    return output;
}

} // namespace

TEST(AaSysLogSystemFiles, OtherProgramsPackEarlierRunsAndTheStandbySide)
{
    SyslogNode node;
    EXPECT_FALSE(AaSysLogSystemArePm1FilesAvailable() || AaSysLogSystemAreStandbyFilesReady());
    EXPECT_EQ(1u, AaSysLogSystemStandbyHandle("/ram/standby.zip"));
    AaConfigTagSetString("qox.service.aasyslog.system.log.path", "/rom/");
    AaConfigTagSetString("qox.service.aasyslog.system.log.path_stb", "/stb");
    for (std::string name : {"rom/pm_1_a", "rom/pm_1_b", "rom/other", "stb/pm_2_SYSTEM", "stb/pm_1_SYSTEM",
                             "stb/systemlog_10.log", "stb/systemlog_2.log", "stb/systemlog_F_1.log"})
        std::ofstream(node.folder + '/' + name) << name << ' ';

    EXPECT_TRUE(AaSysLogSystemArePm1FilesAvailable() && AaSysLogSystemAreStandbyFilesReady());
    EXPECT_FALSE(AaSysLogSystemArePm2FilesAvailable());
    aaSysLog::Zip zip("/ram/own.zip");
    EXPECT_EQ(2u, AaSysLogSystemPm1AddToContainer(zip.get()));
    EXPECT_EQ(0u, AaSysLogSystemPm2AddToContainer(zip.get()));
    ASSERT_EQ(0, zip.close());
    EXPECT_EQ("rom/pm_1_a rom/pm_1_b ", outputOf("unzip -p " + node.folder + "/ram/own.zip"));

    ASSERT_EQ(0u, AaSysLogSystemStandbyHandle("/ram/standby.zip"));
    const std::string standby = node.folder + "/ram/standby.zip";
    EXPECT_EQ("pm_1_SYSTEM\npm_2_SYSTEM\nruntime_SYSTEM.log.xz\nruntime_SYSTEM_F.log.xz\n",
              outputOf("unzip -Z1 " + standby));
    // 2 comes before 10, so the order follows the number and not the text. The F file is missing
    // here, because it doesn't belong to this log.
    EXPECT_EQ("stb/systemlog_2.log stb/systemlog_10.log ",
              outputOf("unzip -p " + standby + " runtime_SYSTEM.log.xz | xz -d"));
    // Packing leaves all five source files in place.
    EXPECT_EQ(5u, aaSysLog::listFiles("/stb").size());
}
