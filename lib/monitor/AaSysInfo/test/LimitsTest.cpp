// The rules of limits and loads that would take a running node long to show.
#include "AaConfigTag.h"
#include "AaSafeFile.h"
#include "Files/FileManager.h"
#include "Limits/CpuOverload.h"
#include "Limits/MemoryOverload.h"
#include "TestProcess.h"
#include <csignal>
#include <fstream>
#include <sys/resource.h>

namespace aaSysInfo {
namespace {

TEST(SysInfo, QuotaFile)
{
    const auto parse = [](const std::string& inside) {
        return parseQuotaText("<service>" + inside + "</service>");
    };
    for (const char* rejected :
         {"", "<CPU><ClusterCPU_0 maxUsedTotalCpu='5'/></CPU>", "<memory><system maxUsedRam='x'/></memory>",
          "<memory><fs><dir name='a'>1</dir><dir>2</dir></fs></memory>", "<memory"})
        EXPECT_FALSE(parse(rejected)) << rejected;

    const auto quota = parse(
        R"(<memory><system maxUsedRom="-1" maxUsedRpram="4294967297"><maxUsedRam>70%</maxUsedRam></system>
            <processes><process name="a">1</process><process name="b">no</process><dir name="c">3</dir></processes>
            </memory><CPU><system maxUsedTotalCpu="85.5" samples=" +3"/><ClusterCPU_1#x maxUsedTotalCpu="nan"/>
            <ClusterCPU_2#3 maxUsedTotalCpu="85.5"/></CPU>)");
    ASSERT_TRUE(quota);
    const auto [system, ram, rom, rpram] = quota->memory;
    EXPECT_EQ(std::vector<u32>({100, 70, 100, 100}), std::vector({system, ram, rom, rpram}));
    ASSERT_EQ(2u, quota->processes.size());
    EXPECT_EQ("c", quota->processes[1].name);
    EXPECT_EQ(85.f, quota->cpu.maxUsedTotalCpu);
    EXPECT_EQ(3u, quota->cpu.samples);
    ASSERT_EQ(2u, quota->cpu.clusters.size());
    EXPECT_TRUE(quota->cpu.clusters[0].cores.empty());
    EXPECT_EQ(0, quota->cpu.clusters[0].maxTotal);
    EXPECT_EQ(std::vector<u32>({2, 3}), quota->cpu.clusters[1].cores);
    EXPECT_EQ(85.5f, quota->cpu.clusters[1].maxTotal);
}

TEST(SysInfo, ApplicationOverloads)
{
    std::string told;
    ApplicationOverloadMsgHandler handler({{"a", 50}, {"???", 200}, {"a", 999}}, [&](u32, const void* data,
                                                                                     u32) {
        const auto& message = *static_cast<const SAaSysInfoApplicationOverloadIndMsg*>(data);
        told += aaFormat("%u:%s %s %d/%d ", message.measurementId, message.overloadStatus ? "end" : "begin",
                         message.applicationName, int(message.pssUsage), int(message.pssLimit));
    });
    const std::pair<std::vector<ApplicationInfo>, const char*> samples[] = {
        {{{1, 50, "a"}, {2, 200, "b"}}, ""},
        {{{1, 51, "a"}, {2, 201, "b234567890123456789"}, {1, 0, "a"}},
         "1:begin a 51/50 2:begin b23456789012345 201/200 "},
        {{{1, 50, "a"}}, "2:end b23456789012345 0/200 "},
        {{{1, 49, "a"}}, "1:end a 49/50 "},
        {{}, "1:end a 0/50 "},
        {{}, ""}};
    for (const auto& [applications, expected] : samples) {
        handler.monitorUsage(applications);
        EXPECT_EQ(expected, std::exchange(told, ""));
    }
}

// A process that uses the library reports the first letters of its name. Other names are cut by the kernel
// and cleaned by the review.
TEST(SysInfo, LimitsHoldForShortenedNames)
{
    std::string told;
    ApplicationOverloadMsgHandler handler(
        {{"measurement_server", 50}, {"data-pump", 60}, {"datapump", 70}, {"???", 200}},
        [&](u32, const void* data, u32) {
            told +=
                std::to_string(static_cast<const SAaSysInfoApplicationOverloadIndMsg*>(data)->pssLimit) + ' ';
        });
    handler.monitorUsage({{1, 99, "measurement_se"},
                          {2, 99, "measurementser"},
                          {3, 99, "data-pump"},
                          {4, 99, "datapump"},
                          {5, 99, "measurement"}});
    EXPECT_EQ("50 50 60 70 ", told);
}

TEST(SysInfo, CpuOverloadNeedsItsSamplesInARow)
{
    std::string told;
    CpuOverloadMsgHandler handler(
        {.cpu = {.maxUsedTotalCpu = 80, .samples = 3}}, [&](u32, const void* data, u32) {
            told.back() = static_cast<const SAaSysInfoCpuOverloadIndMsg*>(data)->overloadStatus ? 'E' : 'B';
        });
    for (const float load : {85, 85, 80, 85, 85, 85, 85, 70, 85, 70, 70, 80, 70}) {
        told += '.';
        handler.monitorUsage({CpuLoad::valid, load, 0});
    }
    EXPECT_EQ(".....B.....E.", told);
}

TEST(SysInfo, CpuLoad)
{
    const TestNodeName node;
    const std::string path = node.folder() + "/stat";
    const auto write = [&](const std::string& lines) { std::ofstream(path) << lines << "intr 1\n"; };
    const std::string rest = " 0 0 0 0\n";
    // Core 1 has been offline from the start.
    write("cpu 0 0 0 0 9" + rest + "cpu0 0 0 0 0 9" + rest + "cpu2 0 0 0 0 0" + rest);
    CpuHandler handler(path);
    const auto loadAt = [&](u64 seconds, const std::string& lines) {
        write(lines);
        return handler.getCpuLoad(seconds * aaSecond);
    };
    EXPECT_EQ(CpuLoad::firstMeasurement, handler.getCpuLoad(aaSecond).state);
    EXPECT_EQ(CpuLoad::invalid, loadAt(2, "cpu 1 2 3\n").state);
    EXPECT_EQ(CpuLoad::invalid, loadAt(3, "cpu3 0 0 0 0 0" + rest).state);
    // Core 2 has gone offline, and the time of waiting for I/O has run backwards.
    const CpuLoad load = loadAt(6, "cpu 200 100 50 150 8" + rest + "cpu0 200 100 50 150 8" + rest);
    EXPECT_FLOAT_EQ(35, load.total);
    EXPECT_FLOAT_EQ(25, load.normal);
    const std::string row = load.row(false);
    const std::string offline = "-1.0;-1.0;-1.0;-1.0;-1.0;-1.0;-1.0;";
    EXPECT_EQ(";30.0;40.0;10.0;20.0;0.0;0.0;0.0;" + offline + offline + "\n", row.substr(row.find(';')));
}

TEST(SysInfo, SequenceNumbersWrapAround)
{
    EXPECT_EQ(2u, nextSequenceNo(9999));
    EXPECT_EQ(2u, oldestOf({2, 3, 7}));
    EXPECT_EQ(4999u, oldestOf({4999, 5000, 5001}));
    EXPECT_EQ(9998u, oldestOf({2, 3, 9998, 9999}));
}

TEST(SysInfo, ARowThatWasCutOffSpoilsNoOther)
{
    const TestNodeName node;
    AaConfigTagSetString("sys.fs.temp.path", (node.folder() + "/").c_str());
    AaFileCeStartup();
    AaFileEeStartup();
    FileHandler file("/ram/", "Series");
    ASSERT_TRUE(file.open("header\n", 1));
    signal(SIGXFSZ, SIG_IGN);
    const rlimit limit = {10, RLIM_INFINITY}, none = {RLIM_INFINITY, RLIM_INFINITY};
    ASSERT_EQ(0, setrlimit(RLIMIT_FSIZE, &limit));
    EXPECT_FALSE(file.write("1;2;3;\n"));
    setrlimit(RLIMIT_FSIZE, &none);
    EXPECT_TRUE(file.write("4;5;6;\n") && file.write("7;8;9;\n"));
    std::string path = file.getActiveCompressedFileName(), content;
    path = node.folder() + path.substr(4, path.size() - 4 - strlen(compressionSufix));
    EXPECT_EQ(0, aaSafeFileRead(path, content));
    EXPECT_EQ("header\n1;2\n4;5;6;\n7;8;9;\n", content);
}

TEST(SysInfo, SlotsOfEndedAndHangingProcessesAreReused)
{
    const auto shared = std::make_unique<SharedData>();
    constexpr u32 nobody = 0x7FFFFFF0;
    const u32 self = u32(getpid());
    ProcessSlot* hanging = shared->reserveSlot(self, "hangs");
    hanging->isMeasuring = true;
    shared->evict(*hanging);
    EXPECT_TRUE(hanging->stopEE && !shared->isRegistered(i32(self)));
    for (int i = 1; i < 99; ++i)
        ASSERT_NE(hanging, shared->reserveSlot(self, "lives"));
    ProcessSlot* last = shared->reserveSlot(nobody, "dead");
    EXPECT_EQ(last, shared->reserveSlot(self, "heir"));
    EXPECT_EQ(nullptr, shared->reserveSlot(self, "one too many"));
    shared->releaseSlot(*hanging);
    EXPECT_EQ(hanging, shared->reserveSlot(self, "next"));
    EXPECT_FALSE(hanging->stopEE);
}

} // namespace
} // namespace aaSysInfo
