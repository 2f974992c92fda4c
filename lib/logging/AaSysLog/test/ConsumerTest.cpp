/*
 * Checks how a log consumer moves stored prints into packets and hands these to the output
 * devices. The fixture sets up a node, adds a device that records packets and empties the log. The
 * tests then print, or fill a storage directly, call the consumer's pass until it returns false
 * and compare the recorded lines. One test runs a snapshot on a second thread, with the status as
 * the handshake between both sides, and another looks for a startup log file.
 */
#include "AaSafeFile.h"
#include "AaConfigTag.h"
#include "AaNativePath.h"
#include "AaSeverity.h"
#include "AaWire.h"
#include "Consumer/LogConsumer.h"
#include "Lines/SyslogLines.h"
#include "SyslogNode.h"
#include "Output/ActiveDevices.h"
#include <gtest/gtest.h>
#include <thread>

using namespace aaSysLog::devices;

namespace {

// Holds only a reference to the vector, so the device must leave the manager before the vector is
// destroyed; the fixture's destructor sees to that.
class Packets : public Device {
public:
    explicit Packets(std::vector<std::string>& packets) : Device(everyDomain), packets_(packets)
    {
        setName("Packets", "name=Packets");
    }
    // Must differ from EVariant_SnapshotFreezeFile, because the snapshot test looks that variant
    // up and expects to find no device.
    EVariant getVariant() const override { return EVariant_StringSearch; }
    EWriteResult write(const char* data, u32 length) override
    {
        // Copies by length, since a packet can hold several lines separated by NULs.
        packets_.emplace_back(data, length);
        return EWriteResult_Ok;
    }

private:
    std::vector<std::string>& packets_;
};

// The node's service, with its configuration known and its output ready.
class AaSysLogConsumer : public testing::Test {
protected:
    AaSysLogConsumer()
    {
        service.output.setPacketSize(1472);
        service.outputMode = 4;
        Manager::forceOutputActivation();
        device = Manager::add(std::make_unique<Packets>(packets));
        // Removes the prints made so far, so that a test finds only what it causes itself.
        SyslogNode::drain();
    }
    ~AaSysLogConsumer() override { Manager::remove(device); }

    std::vector<std::string> texts() const
    {
        std::vector<std::string> result;
        for (auto& packet : packets) {
            SyslogLines lines(packet.data(), packet.size());
            // The walker leaves out the NUL, so the two characters cut off here are the carriage
            // return and line feed.
            for (std::string_view line; lines.next(line);)
                result.push_back(textOf(std::string(line.substr(0, line.size() - 2))));
        }
        return result;
    }

    SyslogNode node;
    CSyslogService& service = aaSyslogService();
    LogConsumer consumer{service};
    std::vector<std::string> packets;
    u32 device;
};

} // namespace

TEST_F(AaSysLogConsumer, FillsPacketsWithWholeLines)
{
    constexpr u32 count = 60;
    std::vector<std::string> expected;
    for (u32 i = 0; i < count; ++i) {
        // The lengths vary so that lines meet the packet's end at different places: number 8 gets
        // 296 dots, number 9 gets 33.
        std::string text = "number " + std::to_string(i) + std::string(i * 37 % 300, '.');
        AaSysLogPrintE(Err, TEST_FEATURE, "%s", text.c_str());
        expected.push_back("EXTLOG/Feature, " + text);
    }
    // Starts at one, because the pass that returns false has written a packet too.
    u32 passes = 1;
    while (consumer.handlePrintOut(1))
        ++passes;
    EXPECT_EQ(expected, texts());
    EXPECT_EQ(packets.size(), passes);
    for (u32 i = 0; i < packets.size(); ++i) {
        EXPECT_LE(packets[i].size(), 1472u);
        // Length of the next packet's first line with its NUL. Had that line still fitted, this
        // packet would have been closed too early. The last packet has no successor, so 1472 lets
        // the check pass for whatever size above zero it has.
        const size_t next = i + 1 < packets.size() ? packets[i + 1].find('\0') + 1 : 1472;
        EXPECT_GT(packets[i].size() + next, 1472u) << "room for one more";
    }
    EXPECT_FALSE(consumer.handlePrintOut(1));
    EXPECT_FALSE(consumer.foundPrints());
}

// With the output level at Err, 297 of the 300 prints are refused. They must take neither packet
// room nor passes of their own, so a single pass sends numbers 0, 100 and 200 in one packet.
TEST_F(AaSysLogConsumer, RefusedPrintsLeaveRoom)
{
    service.filter->setOutputLevel(Err);
    for (u32 i = 0; i < 300; ++i)
        AaSysLogPrintE(i % 100 ? Inf : Err, TEST_FEATURE, "%u", i);
    EXPECT_FALSE(consumer.handlePrintOut(1));
    EXPECT_EQ((std::vector<std::string>{"EXTLOG/Feature, 0", "EXTLOG/Feature, 100", "EXTLOG/Feature, 200"}),
              texts());
    EXPECT_EQ(1u, packets.size());
}

// A filling log gets up to five turns in a pass. Without any output, prints are only removed.
TEST_F(AaSysLogConsumer, FullLogsGetMoreTurns)
{
    AaConfigTagSetU32("qox.service.aasyslog.buffersize", 0x2000000);
    ASSERT_EQ(0u, AaSysLogRegisterDomainBuffer(7, "SMALL", 0, 100000));
    CSyslogStorage& storage = SyslogNode::storage(7);
    // Puts objects straight into the storage and stops at the first one that brings the fullness
    // to the wanted percentage.
    auto fill = [&](u32 percent) {
        while (storage.fullnessPercent() < percent)
            storage.put(Err, 100, std::string(100, 'x').c_str(), 1, 0, 100000000);
    };
    fill(95);
    SyslogNode::drain();
    // True tells that prints remain after the five turns.
    EXPECT_TRUE(consumer.handlePrintOut(1));
    EXPECT_EQ(5u, packets.size());

    Manager::remove(device);
    service.outputMode = 0;
    packets.clear();
    while (consumer.handlePrintOut(1)) {
    }
    EXPECT_EQ(0u, storage.count());
    EXPECT_TRUE(packets.empty());
    // The destructor removes the id stored here, so a new device has to replace the one removed
    // above.
    device = Manager::add(std::make_unique<Packets>(packets));
}

// Both the domain's length limit of 60000 and the text of 20000 characters lie far above the
// packet size. The line must be cut to fill exactly one packet, and the print behind it must still
// arrive whole in the next.
TEST_F(AaSysLogConsumer, DamagedConfigurationOfADomainStaysInsideThePacket)
{
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_DEFAULT);
    buffer->print.maxLength = 60000;
    SyslogNode::storage().put(Err, 20000, std::string(20000, 'y').c_str(), 1, 0, 100000000);
    AaSysLogPrint(Err, "behind");
    while (consumer.handlePrintOut(1)) {
    }
    ASSERT_EQ(2u, packets.size());
    EXPECT_EQ(1472u, packets[0].size());
    EXPECT_EQ("behind", texts()[1]);
}

// Prints made during a snapshot are kept apart, and come out after those from before it.
TEST_F(AaSysLogConsumer, SnapshotLosesNothing)
{
    AaConfigTagSetU32("qox.service.aasyslog.snapshot.collection.startup.log.size", 100000);
    ASSERT_EQ(0u, AaSysLogRegisterDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT, "SnapshotCollection", 0, 100000));
    SyslogNode::drain();
    std::vector<std::string> expected;
    // Records the texts in the order of printing, which is also the order in which they must come
    // out.
    auto print = [&](const char* when) {
        for (int i = 0; i < 50; ++i) {
            AaSysLogPrintE(Err, TEST_FEATURE, "%s %d", when, i);
            expected.push_back("EXTLOG/Feature, " + std::string(when) + " " + std::to_string(i));
        }
    };
    auto waitForStatus = [](u32 status) {
        return waitFor([=] { return AaSysLogGetSnapshotStatus() == status; });
    };
    print("before");
    AaSysLogSetSnapshotStatus(snapshotTaken);
    // Needs its own thread because this one plays the other side: it waits for snapshotEmptied and
    // then sets snapshotProduced, after which the consumer gets to snapshotOver.
    std::thread snapshot([&] { consumer.runSnapshot(1); });
    print("at first");
    EXPECT_TRUE(waitForStatus(snapshotEmptied));
    print("meanwhile");
    AaSysLogSetSnapshotStatus(snapshotProduced);
    print("afterwards");
    EXPECT_TRUE(waitForStatus(snapshotOver));
    snapshot.join();
    while (consumer.handlePrintOut(1)) {
    }
    std::vector<std::string> found = texts();
    // Lines from other sources may be mixed in; only this test's prints have a known order.
    std::erase_if(found, [](auto& text) { return !text.starts_with("EXTLOG"); });
    EXPECT_EQ(expected, found);
    EXPECT_EQ(nullptr, Manager::getDeviceByVariant(EVariant_SnapshotFreezeFile));
}

// One pass must both create the file, named after the domain, and write the line that is already
// waiting.
TEST_F(AaSysLogConsumer, StartupLogIsOpenBeforeItsFirstLine)
{
    ASSERT_EQ(0u, AaSysLogRegisterDomainBuffer(5, "FIVE", 100000, 100000));
    AaConfigTagSetU32("sys.fs.temp.online", 1);
    AaSysLogSetLogDomain(5);
    AaSysLogPrint(Err, "the very first");
    consumer.handlePrintOut(1);
    std::string text;
    EXPECT_EQ(0, aaSafeFileRead(aaNativePath("/ram/startup_FIVE.log"), text));
    EXPECT_NE(text.npos, text.find("the very first"));
}
