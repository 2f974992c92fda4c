// Tests the adapter with the real device library. Two of its calls are replaced here, so that a test sees
// their arguments and chooses the answer.
#include "AaPEXO.h"
#include "AaWire.h"
#include "TestProcess.h"
#include "pexo.h"

#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <dlfcn.h>
#include <filesystem>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <thread>
#include <unistd.h>

static std::function<i32(const void*)> exchange;
static std::vector<u32> checkpointRecords;

i32 pexo_syscom_service_exchange_basic(const void* request)
{
    using Call = i32 (*)(const void*);
    return exchange ? exchange(request) : reinterpret_cast<Call>(dlsym(RTLD_NEXT, __func__))(request);
}

i32 pexo_system_startup_time_get(void** records, size_t* count)
{
    using Call = i32 (*)(void**, size_t*);
    if (checkpointRecords.empty())
        return reinterpret_cast<Call>(dlsym(RTLD_NEXT, __func__))(records, count);
    *records = malloc(checkpointRecords.size() * 4);
    std::memcpy(*records, checkpointRecords.data(), checkpointRecords.size() * 4);
    *count = 2;
    return 0;
}

namespace {

class PexoTest : public testing::Test {
protected:
    ~PexoTest() override
    {
        exchange = nullptr;
        checkpointRecords.clear();
    }
    TestNodeName node_;
};

sockaddr_in gatewayAddress()
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(4000);
    return address;
}

// A record in the host's byte order, written field by field.
struct Bytes : std::string {
    using std::string::string;
    template <class T>
    Bytes& put(size_t offset, T value)
    {
        aaStore(data() + offset, value);
        return *this;
    }
};

} // namespace

TEST_F(PexoTest, GatewayRequestsArePacked)
{
    std::string sent;
    exchange = [&](const void* request) {
        u16 length;
        std::memcpy(&length, static_cast<const char*>(request) + 2, 2);
        sent.assign(static_cast<const char*>(request), length);
        return -ENOENT;
    };
    sockaddr_in address = gatewayAddress();
    EXPECT_EQ(20,
              AaPEXO_syscom_gw_add(1, 6, 0, "gw1", reinterpret_cast<sockaddr*>(&address), sizeof address));
    Bytes expected(72, '\0');
    expected.put<u16>(0, 17)
        .put<u16>(2, 72)
        .put<u32>(30, AF_INET)
        .put<u32>(34, 1)
        .put<u32>(38, 6)
        .put<u16>(54, 1);
    expected.replace(16, 3, "gw1").replace(26, 4, "\xff\xff\xff\xff");
    expected.replace(56, 16, reinterpret_cast<char*>(&address), 16);
    EXPECT_EQ(expected, sent);
    EXPECT_EQ(-ENOENT, AaPEXOGetLastError());
    std::thread([] { EXPECT_EQ(0, AaPEXOGetLastError()); }).join();

    AaPEXO_syscom_gw_del("gateway", 1, 0);
    EXPECT_EQ(2u, aaLoad<u32>(sent.data() + 36));
    AaPEXO_syscom_route_add_gw(0x1234, 8, 0x5678, 0xFF80, "gateway", 3);
    expected = Bytes(55, '\0');
    expected.put<u16>(0, 4).put<u16>(2, 55).put<u16>(16, 0x5678).put<u16>(18, 0x1234).put<u16>(20, 0xFF80);
    expected.put<u8>(22, 8).put<u32>(23, 3).replace(27, 7, "gateway");
    EXPECT_EQ(expected, sent);

    sent.clear();
    const std::string ten(10, 'x'), twenty(20, 'x');
    EXPECT_EQ(10, AaPEXO_syscom_gw_add(1, 6, 0, ten.c_str(), nullptr, 0));
    EXPECT_EQ(23, AaPEXO_syscom_gw_add(1, 6, 0, ten.c_str(), reinterpret_cast<sockaddr*>(&address), 129));
    EXPECT_EQ(10, AaPEXO_syscom_gw_listen(twenty.c_str(), 1));
    EXPECT_EQ(10, AaPEXO_syscom_gw_rename("a", nullptr));
    EXPECT_EQ(-EINVAL, AaPEXOGetLastError());
    EXPECT_EQ(1, AaPEXO_sshd_resetUserKeys(nullptr));
    EXPECT_EQ(-EINVAL, AaPEXOGetLastError());
    EXPECT_TRUE(sent.empty());
}

TEST_F(PexoTest, GatewayTablesAreKept)
{
    sockaddr_in address = gatewayAddress();
    auto* socketAddress = reinterpret_cast<sockaddr*>(&address);
    EXPECT_EQ(0, AaPEXO_syscom_gw_add(2, 17, 0, "gw1", socketAddress, sizeof address));
    EXPECT_EQ(18, AaPEXO_syscom_gw_add(2, 17, 0, "gw1", socketAddress, sizeof address));
    EXPECT_EQ(0, AaPEXO_syscom_gw_connect("gw1", "child", socketAddress, sizeof address, 0));
    EXPECT_EQ(25, AaPEXO_syscom_gw_connect("gw1", "child", socketAddress, sizeof address, 0));
    EXPECT_EQ(0, AaPEXO_syscom_gw_rename("child", "renamed"));
    EXPECT_EQ(20, AaPEXO_syscom_route_add_gw(0x1020, 12, 0x1011, 0, "child", 3));
    EXPECT_EQ(0, AaPEXO_syscom_route_add_gw(0x1020, 12, 0x1011, 0, "renamed", 3));
    EXPECT_EQ(0, AaPEXO_syscom_route_del_with_mask(0x102F, 12)) << "the same 12 bits";
    EXPECT_EQ(20, AaPEXO_syscom_route_del_with_mask(0x1020, 12));
    EXPECT_EQ(0, AaPEXO_syscom_gw_del("gw1", 1, 1));
    EXPECT_EQ(20, AaPEXO_syscom_gw_listen("renamed", 1)) << "children go with their parent";
}

AA_CHILD(pexoFrame)
{
    u64 bcn = 0;
    return AaPEXO_bcn_get(&bcn) == 0 && (bcn >> 24) - std::stoull(args[0]) < 1000 ? 0 : 1;
}

TEST_F(PexoTest, AllProcessesSeeTheSameFrame)
{
    EXPECT_EQ(0, AaPEXO_bcn_clk_sfn_set(0x1234FFF));
    u32 sfn = 0;
    ASSERT_EQ(0, AaPEXO_sfn_waitForNext(&sfn));
    EXPECT_LT(sfn, 50u) << "the counter wraps";
    EXPECT_EQ(0, TestProcess("pexoFrame", {std::to_string(0x1234FFF)}).wait());
    EXPECT_EQ(0, AaPEXO_sfn_set(7));
    ASSERT_EQ(0, AaPEXO_sfn_waitForNext(&sfn));
    EXPECT_LE(7u, sfn);
    EXPECT_GT(50u, sfn);
}

TEST_F(PexoTest, CheckpointsWithTooManyAttributesAreRefused)
{
    std::vector<SAaPEXOCheckpoint> checkpoints;
    SAaPEXOSystemInfo info;
    EXPECT_EQ(0, AaPEXO_system_checkpoints_time_get(checkpoints, info));
    EXPECT_EQ(2u, checkpoints.size());

    checkpointRecords = {0, 0, 0x1ABCDEF, 0, 0, 0, 5, 2, 8, 9, 0, 0, 0, 0, 0, 0, 6, 0};
    aaStore<u64>(&checkpointRecords[0], 0x123456);
    aaStore<u64>(&checkpointRecords[4], 77);
    checkpoints.clear();
    info = {};
    EXPECT_EQ(0, AaPEXO_system_checkpoints_time_get(checkpoints, info));
    ASSERT_EQ(2u, checkpoints.size());
    EXPECT_EQ(0x123456ABCDEFu, u64(checkpoints[0].timestamp.bcn)); // the record is packed
    EXPECT_EQ((std::vector<u32>{8, 9}), checkpoints[0].attributes);
    EXPECT_EQ("ID = 5, bcn_n1 = 0x123456, bcn_n2 = 0x1abcdef, cpu_ms = 77", info.lines[0]);

    checkpointRecords.back() = 11;
    EXPECT_EQ(22, AaPEXO_system_checkpoints_time_get(checkpoints, info));
    EXPECT_TRUE(checkpoints.empty());
    EXPECT_TRUE(info.lines.empty());
}

TEST_F(PexoTest, PasswordsFollowThePolicy)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root";
    char text[20] = "";
    u32 first = 0;
    EXPECT_EQ(2, AaPEXO_password_change("no such user", nullptr, "long enough", 0, nullptr));
    EXPECT_EQ(4, AaPEXO_password_change("daemon", "", "short", sizeof text, text));
    EXPECT_STREQ("The password is too", text);
    EXPECT_EQ(0, AaPEXO_password_checkDefaultPassword("daemon", &first));
    EXPECT_EQ(1u, first);
    EXPECT_EQ(0, AaPEXO_password_changeHistoryLen(2));
    EXPECT_EQ(0, AaPEXO_password_change("daemon", "", "long enough", 0, nullptr));
    EXPECT_EQ(4, AaPEXO_password_change("daemon", "", "long enough", 0, nullptr));
    EXPECT_EQ(0, AaPEXO_password_checkDefaultPassword("daemon", &first));
    EXPECT_EQ(0u, first);
    EXPECT_EQ(0, AaPEXO_password_reset("daemon"));
    EXPECT_EQ(0, AaPEXO_password_checkDefaultPassword("daemon", &first));
    EXPECT_EQ(1u, first);
}

TEST_F(PexoTest, SettingsThatCannotBeReadAreNotReplaced)
{
    const std::filesystem::path folder = std::string(getenv("PEXO_STATE")) + "/auth";
    std::filesystem::create_directories(folder);
    for (const char* name : {"settings", "first"})
        std::filesystem::create_symlink(name, folder / name); // a link to itself
    EXPECT_NE(0, AaPEXO_password_changeHistoryLen(2));
    EXPECT_NE(0, AaPEXO_password_reset("daemon"));
    EXPECT_TRUE(std::filesystem::is_symlink(folder / "settings"));
}

TEST_F(PexoTest, ProcessDumpsAreTakenOnTheirOccasions)
{
    const std::string kept = node_.folder() + "/pexo/procdumps",
                      forSnapshot = node_.folder() + "/board_procdumps.tar";
    const auto count = [&] {
        std::error_code none;
        return std::distance(std::filesystem::directory_iterator(kept, none), {});
    };
    const auto taken = [&] {
        const auto number = count();
        std::filesystem::remove_all(kept);
        return number > 0;
    };
    const auto configure = [](u32 period, u32 atShutdown, u32 atSnapshot) {
        u64 conf = 0;
        AaPEXO_procdump_conf_open(&conf);
        AaPEXO_procdump_conf_setMemBudget(conf, 100);
        AaPEXO_procdump_conf_setFirstDumpDelay(conf, 0);
        AaPEXO_procdump_conf_setDumpPeriod(conf, period);
        AaPEXO_procdump_conf_setShutdownDumpStatus(conf, atShutdown);
        AaPEXO_procdump_conf_setSnapshotDumpStatus(conf, atSnapshot);
        EXPECT_EQ(0, AaPEXO_procdump_conf_setAndClose(&conf));
    };
    for (const u32 on : {0u, 1u}) {
        configure(0, on, !on);
        EXPECT_EQ(0, AaPEXO_watchdog_reboot());
        EXPECT_EQ(on, taken());
        EXPECT_EQ(0, pexo_trbl_store(forSnapshot.c_str(), nullptr));
        EXPECT_EQ(!on, taken());
        EXPECT_EQ(on, system(("tar -tf " + forSnapshot + " | grep -q Z.tar.xz").c_str()) != 0);
    }
    configure(1, 0, 0);
    EXPECT_TRUE(waitFor([&] { return count() > 1; }));
    configure(0, 0, 0);
    EXPECT_EQ(0, AaPEXO_procdump_startDumping(nullptr, nullptr, 0)); // waits for a dump that is in progress
}

TEST_F(PexoTest, LogsKeepTheirNewestLines)
{
    const std::string path = node_.folder() + "/pexo/events.log";
    AaPEXO_reset_enableAutoReset();
    std::ofstream events(path);
    for (int i = 0; i < 400000; ++i)
        events << i << '\n';
    events.close();
    AaPEXO_reset_enableAutoReset();
    std::ifstream kept(path);
    std::string first, last;
    std::getline(kept, first);
    for (std::string line; std::getline(kept, line);)
        last = line;
    EXPECT_EQ(6u, first.size()) << first;
    EXPECT_TRUE(last.ends_with("automatic reset on")) << last;
}

TEST_F(PexoTest, SmallAnswers)
{
    char name[16];
    EXPECT_EQ(0, AaPEXO_board_getCeName(0x1011, name, sizeof name));
    EXPECT_STREQ("QOX-1011", name);
    EXPECT_EQ(7, AaPEXO_board_getCeName(0x1011, name, 5));
    EXPECT_STREQ("QOX-", name);
    EXPECT_EQ(1, AaPEXO_board_getCeName(0, name, sizeof name));
    u32 period = 0;
    EXPECT_EQ(0, AaPEXO_watchdog_setPeriod(33));
    EXPECT_EQ(0, AaPEXO_watchdog_getPeriod(&period));
    EXPECT_EQ(33u, period);
    EXPECT_EQ(0, AaPEXO_watchdog_ping());
    EXPECT_EQ(0, AaPEXO_watchdog_reboot());
    EXPECT_EQ(0, access((node_.folder() + "/pexo/reboot").c_str(), F_OK));
    u64 conf = 0;
    EXPECT_EQ(0, AaPEXO_procdump_conf_open(&conf));
    EXPECT_EQ(7, AaPEXO_procdump_conf_setSmapsStatus(conf, 2));
    EXPECT_EQ(0, AaPEXO_procdump_conf_setMemBudget(conf, 100));
    EXPECT_EQ(0, AaPEXO_procdump_conf_setAndClose(&conf));
    char path[256] = "";
    EXPECT_EQ(0, AaPEXO_procdump_startDumping(nullptr, path, sizeof path));
    EXPECT_EQ(0, access(path, F_OK)) << path;
    EXPECT_EQ(10, AaPEXO_sshd_SetParam(2, "-hmac-md5\nPermitRootLogin yes", 0));
    EXPECT_EQ(0, AaPEXO_sshd_SetParam(2, "-hmac-md5", 0));
    EXPECT_EQ(10, AaPEXO_sshd_SetParam(7, "x", 1));
    u64 ignored = 1;
    EXPECT_EQ(6, AaPEXO_cma_alloc(1, &ignored, nullptr));
    EXPECT_EQ(0u, ignored);
}
