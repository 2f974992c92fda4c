/*
 * Checks how syslog packets leave a node: the parsing of addresses, the manager that holds packets
 * back and hands them to its devices, the file, UDP and console devices, and the choice of a
 * device by output mode or remote server request. Packets enter through put(), and a Collector
 * records those that reached it. The manager works through static calls, so its devices stay
 * registered after the call that added them; the tests that use it keep a SyslogNode for their
 * whole body, and several take their devices out again at the end. The UDP and console tests talk
 * to a real loopback socket and a real pipe.
 */
#include "AaFile.h"
#include "Devices/IpAddr.h"

#include "Devices/PlainDevices.h"
#include "SyslogNode.h"
#include "Output/OutputMode.h"
#include <arpa/inet.h>
#include <chrono>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <sys/socket.h>
#include <unistd.h>

using namespace aaSysLog::devices;

namespace {

// Keeps all packets. Set answer to make it fail.
class Collector : public Device {
public:
    explicit Collector(u32 domain = everyDomain) : Device(domain) { setName("Collector", "name=Collector"); }
    EVariant getVariant() const override { return EVariant_StringSearch; }
    // Yields 1 for a collector of every domain and 0 for one bound to a single domain.
    u32 getType() const override { return getLogDomain() == everyDomain; }
    EWriteResult write(const char* data, u32 length) override
    {
        // Copies by length, so zero bytes inside a packet are kept, and records before answering:
        // a packet shows up in got even when the answer reports a failure.
        got.emplace_back(data, length);
        return answer;
    }
    std::vector<std::string> got;
    EWriteResult answer = EWriteResult_Ok;
};

// The manager takes ownership, so the plain pointer is fetched before the move and is valid just
// as long as the manager keeps the device. An id of 0 from add() means that it was refused; the
// caller then gets nullptr.
Collector* addCollector(u32 domain = everyDomain)
{
    auto device = std::make_unique<Collector>(domain);
    Collector* known = device.get();
    return Manager::add(std::move(device)) ? known : nullptr;
}

void put(const std::string& packet, u32 domain = 0)
{
    Manager::outputDeviceWrite(packet.data(), u32(packet.size()), domain);
}

using Packets = std::vector<std::string>;

} // namespace

TEST(AaSysLogOutput, Addresses)
{
    const struct {
        const char* text;
        IpAddr::Type type;
        bool valid;
        const char* shown;
        u32 number;
    } cases[] = {
        {"192.0.2.1", IpAddr::IPv4, true, "::ffff:192.0.2.1", 0xC0000201},
        {"255.255.255.255", IpAddr::IPv4, true, "::ffff:255.255.255.255", 0xFFFFFFFF},
        {"0", IpAddr::IPv4, false, "::ffff:0.0.0.0", 0},
        {"::1", IpAddr::IPv6, true, "::1", 0xFFFFFFFF},
        {"300.1.1.1", IpAddr::IPv6, false, "::", 0xFFFFFFFF},
        {"", IpAddr::IPv6, false, "::", 0xFFFFFFFF},
    };
    for (auto& c : cases) {
        IpAddr address(c.text);
        EXPECT_EQ(c.type, address.getAddrType()) << c.text;
        EXPECT_EQ(c.valid, address.isValid()) << c.text;
        EXPECT_EQ(c.shown, address.getString()) << c.text;
        EXPECT_EQ(c.number, address.ipv4()) << c.text;
    }
    EXPECT_EQ(IpAddr("192.0.2.1"), IpAddr(0xC0000201));
    EXPECT_FALSE(IpAddr(0u).isValid());
    EXPECT_NE(IpAddr(0u), IpAddr());
}

TEST(AaSysLogOutput, PacketsWaitForWhatTheOutputNeeds)
{
    SyslogNode node;
    Collector* all = addCollector();
    put("1");
    put("2");
    put("3");
    // The result is the set of conditions still missing. Three of the four are reported here, so
    // the SIC bit comes back, and 0 follows once that one is reported too.
    EXPECT_EQ(u32(SYSLOG_DEVICE_ID_SIC),
              Manager::informOutputReady(SYSLOG_DEVICE_ID_UDP | SYSLOG_RAD_SYNCHED | SYSLOG_MASTERNID_SET));
    put("4");
    EXPECT_TRUE(all->got.empty());
    // Packets 1 to 4 are waiting, yet this is false until the output is ready; it tells about a
    // backlog that is being worked off.
    EXPECT_FALSE(Manager::isHoldingPackets());
    EXPECT_EQ(0u, Manager::informOutputReady(SYSLOG_DEVICE_ID_SIC));
    EXPECT_TRUE(Manager::isHoldingPackets());
    put("5");
    // One write brings out two waiting packets, oldest first, and the new packet queues behind
    // them. So "5" delivers 1 and 2, the two empty writes bring out 3, 4 and 5 without leaving
    // entries of their own, and "6" then goes straight through.
    EXPECT_EQ((Packets{"1", "2"}), all->got);
    put("");
    put("");
    EXPECT_FALSE(Manager::isHoldingPackets());
    put("6");
    EXPECT_EQ((Packets{"1", "2", "3", "4", "5", "6"}), all->got);
    Manager::removeByObject(all);
}

TEST(AaSysLogOutput, DevicesComeAndGo)
{
    SyslogNode node;
    Manager::forceOutputActivation();
    std::vector<Collector*> devices;
    // Runs until the manager refuses a device. The first three collectors get the domains 0, 1 and
    // 2, the others every domain; ids start at 1, so devices[i] has the id i + 1.
    for (u32 domain = 0; Collector* device = addCollector(domain < 3 ? domain : everyDomain); ++domain)
        devices.push_back(device);
    EXPECT_EQ(Manager::mostDevices, devices.size());
    // Destroys devices[2], whose pointer must not be used from here on. The next device gets the
    // freed id 3.
    Manager::remove(3);
    EXPECT_EQ(3u, Manager::add(std::make_unique<Collector>()));

    // The packet is for domain 1, so devices[0] of domain 0 is not asked and its failing answer
    // has no effect. devices[4] takes every domain and answers Full, for which the manager drops
    // it: id 5 is empty afterwards.
    devices[0]->answer = EWriteResult_Failed;
    devices[4]->answer = EWriteResult_Full;
    put("for 1", 1);
    EXPECT_EQ(Packets{}, devices[0]->got);
    EXPECT_EQ(Packets{"for 1"}, devices[1]->got);
    EXPECT_EQ(Packets{"for 1"}, devices[18]->got);
    EXPECT_EQ(nullptr, Manager::getDevice(5));
    EXPECT_EQ(devices[0], Manager::getDevice(1));
    for (u32 id = 1; id <= Manager::mostDevices; ++id)
        if (id != 5)
            Manager::remove(id);
    EXPECT_FALSE(Manager::isActive());
}

TEST(AaSysLogOutput, FileTakesWholeLinesUpToItsSize)
{
    SyslogNode node;
    std::string packet(60, 'a');
    // The packet holds two lines, each ended by a zero byte, of 61 and 51 bytes. The first fits
    // into the 100 bytes of the file, the second would end at 112, so it is left out whole and the
    // write reports Full.
    packet.append(1, '\0').append(50, 'b').append(1, '\0');
    {
        // The inner block destroys the device before the file is read back. The path /rpram leads
        // to the folder of the node.
        DeviceFile file(0, "/rpram/device.log", 100);
        ASSERT_TRUE(file.isConstructed());
        EXPECT_EQ(EWriteResult_Full, file.write(packet.data(), u32(packet.size())));
    }
    std::stringstream text;
    text << std::ifstream(node.folder + "/device.log").rdbuf();
    EXPECT_EQ(std::string(60, 'a'), text.str());
    EXPECT_FALSE(DeviceFile(0, "/nowhere/device.log", 100).isConstructed());
}

TEST(AaSysLogOutput, UdpTrafficClass)
{
    int receiver = socket(AF_INET, SOCK_DGRAM, 0), on = 1;
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof own;
    ASSERT_EQ(0, bind(receiver, reinterpret_cast<sockaddr*>(&own), size));
    // The port was left at 0 for bind(), so the system chose a free one; this reads it back for
    // the sender.
    getsockname(receiver, reinterpret_cast<sockaddr*>(&own), &size);
    // Makes the kernel attach the traffic class byte to received datagrams as a control message.
    setsockopt(receiver, IPPROTO_IP, IP_RECVTOS, &on, sizeof on);
    // The DSCP fills the upper six bits of that byte: 46 * 4 = 184. 255 does not fit into six bits
    // and is sent as class 0.
    for (auto [dscp, expected] : {std::pair{46, 184}, {255, 0}, {0, 0}}) {
        DeviceUdp device(IpAddr("127.0.0.1"), ntohs(own.sin_port), IpAddr(0u), u32(dscp));
        ASSERT_TRUE(device.isConstructed());
        // Five bytes are the four letters and the closing zero, which travels along.
        EXPECT_EQ(EWriteResult_Ok, device.write("line", 5));
        char data[16], control[64];
        iovec part{data, sizeof data};
        msghdr message{};
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = sizeof control;
        ASSERT_EQ(5, recvmsg(receiver, &message, 0));
        ASSERT_NE(nullptr, CMSG_FIRSTHDR(&message));
        EXPECT_EQ(expected, *CMSG_DATA(CMSG_FIRSTHDR(&message)));
    }
    EXPECT_TRUE(DeviceUdp(IpAddr("::1"), 9, IpAddr(0x7F000001), 0).isConstructed()); // not bound
    close(receiver);
}

TEST(AaSysLogOutput, ModeChoosesTheDevice)
{
    SyslogNode node;
    OutputDeviceManager& output = outputDeviceManager();
    SAaSysLogCtrlParams settings{1, 1, 2, {127, 0, 0, 1}, 9, 0};
    output.updateOutputMode(&settings);
    ASSERT_NE(nullptr, output.outputDevice());
    // Clears the lines of the first update, so that the last line below stems from the repeated
    // one. Equal settings change nothing and just leave a notice.
    SyslogNode::drain();
    output.updateOutputMode(&settings);
    EXPECT_TRUE(SyslogNode::drain().back().ends_with("output mode change not required"));
    // A new port alone is enough to make the update take effect.
    settings.udpPort = 10;
    output.updateOutputMode(&settings);
    EXPECT_EQ(10u, dynamic_cast<DeviceUdp&>(*output.outputDevice()).getPort());
    for (auto [mode, variant] : {std::pair{4, EVariant_Sim}, {0, EVariant_NoOutput}}) {
        settings.outputMode = u32(mode);
        output.updateOutputMode(&settings);
        EXPECT_EQ(variant, output.getDeviceVariant());
    }
    EXPECT_EQ(nullptr, Manager::getDevice(1));
}

TEST(AaSysLogOutput, TheRemoteStreamMayStartBeforeTheOutputModeIsKnown)
{
    SyslogNode node;
    // A local manager, not the shared one, as no output mode may have been set in it yet.
    OutputDeviceManager output;
    output.activateRemoteSysLogServerSlave();
    EXPECT_NE(nullptr, Manager::getDevice(1));
    output.deactivateRemoteSysLogServerSlave();
}

TEST(AaSysLogOutput, OnOtherNodesTheRemoteStreamEndsWhateverTheOutputIsByThen)
{
    SyslogNode node;
    OutputDeviceManager& output = outputDeviceManager();
    output.updateOutputMode({{0xFD, 15}, 9, 0});
    SAaSysLogCtrlParams settings{1, 1, 0, {}, 0, 0};
    output.updateOutputMode(&settings);
    output.activateRemoteSysLogServerSlave();
    settings.outputMode = 4;
    output.updateOutputMode(&settings);
    // The stream started first and has id 1, the output of mode 4 has id 2. Ending the stream must
    // remove id 1 and leave the output alone.
    ASSERT_TRUE(Manager::getDevice(1) && Manager::getDevice(2));
    output.deactivateRemoteSysLogServerSlave();
    EXPECT_TRUE(!Manager::getDevice(1) && output.outputDevice());
    settings.outputMode = 0;
    output.updateOutputMode(&settings);
}

TEST(AaSysLogOutput, RemoteServerIsCheckedFirst)
{
    SyslogNode node;
    const AaSysLogRemoteSyslogStartReq good{2, "127.0.0.1", 514, 12, 46, "192.0.2.1"};
    // Each case changes a fresh copy of the good request, so one broken field cannot hide another.
    // Just the result 1 counts as refused.
    auto isRefused = [&](auto change) {
        AaSysLogRemoteSyslogStartReq request = good;
        change(request);
        return outputDeviceManager().activateRemoteSyslogServer(request) == 1;
    };
    EXPECT_FALSE(isRefused([](auto&) {}));
    EXPECT_TRUE(isRefused([](auto& r) { r.logFormat = 3; }));
    EXPECT_TRUE(isRefused([](auto& r) { r.destinationPort = 65535; }));
    EXPECT_TRUE(isRefused([](auto& r) { r.korvaId = 0; }));
    EXPECT_TRUE(isRefused([](auto& r) { r.destinationAddress[0] = 0; }));
    // Fills the array to its last byte, so the address has no closing zero.
    EXPECT_TRUE(isRefused([](auto& r) { memset(r.sourceAddress, 'x', sizeof r.sourceAddress); }));
    EXPECT_TRUE(isRefused([](auto& r) { r.sourceAddress[0] = 0; })); // required with a traffic class
    EXPECT_FALSE(isRefused([](auto& r) { r.sourceAddress[0] = 0, r.dscp = 0; }));
}

// While nothing reads the console, its lines are lost, but the node goes on.
TEST(AaSysLogOutput, BlockedConsole)
{
    int pipeEnds[2], console = dup(STDOUT_FILENO);
    // Empties the buffer of stdout into the real console before the descriptor is redirected;
    // otherwise older text would end up in the pipe.
    fflush(stdout);
    ASSERT_EQ(0, pipe(pipeEnds));
    DeviceSim device;
    dup2(pipeEnds[1], STDOUT_FILENO);
    std::string packet(1000, 'x');
    // Adds the end of the first line and then a line without text. With 1006 bytes per packet, 200
    // packets are about 200 kB, more than a pipe takes by default on Linux, so the console is
    // blocked for a part of them.
    packet.append("\r\n\0\r\n\0", 6);
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 200; ++i)
        EXPECT_EQ(EWriteResult_Ok, device.write(packet.data(), u32(packet.size())));
    const auto took = std::chrono::steady_clock::now() - start;
    // The write end stays open, so a blocking read would wait forever once the pipe is empty.
    fcntl(pipeEnds[0], F_SETFL, O_NONBLOCK);
    std::string all;
    char buffer[65536];
    for (ssize_t n; (n = read(pipeEnds[0], buffer, sizeof buffer)) > 0;)
        all.append(buffer, size_t(n));
    // The pipe has room again and the line must get through. Its seventh byte, the closing zero,
    // is not output.
    device.write("back\r\n", 7);
    ssize_t n = read(pipeEnds[0], buffer, sizeof buffer);
    // The console is restored before the checks, so that their failure messages can be seen.
    dup2(console, STDOUT_FILENO);
    for (int fd : {pipeEnds[0], pipeEnds[1], console})
        close(fd);
    EXPECT_LT(took, std::chrono::seconds(10));
    EXPECT_GT(all.size(), 50000u);
    EXPECT_EQ(all.npos, all.find("\n\r\n"));
    EXPECT_EQ("back\r\n", std::string(buffer, size_t(std::max<ssize_t>(n, 0))));
}
