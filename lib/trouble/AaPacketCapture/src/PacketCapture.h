// One capture of one interface: opens it, sets the filter, opens the file or stream, and runs the loop. The
// controller's EU prepares the capture and may stop it; a worker runs the loop. Failures are exceptions.
#pragma once
#include "Protocol.h"
#include <mutex>
#include <pcap/pcap.h>

namespace AaPacketCapture {

struct PacketCaptureException : std::exception {
    PacketCaptureException(EAaPacketCaptureStatus status, std::string message, std::string device,
                           std::optional<std::string> detail = {})
        : status(status), message(std::move(message)), device(std::move(device)), detail(std::move(detail))
    {
    }
    const char* what() const noexcept override { return message.c_str(); }

    EAaPacketCaptureStatus status; // the status for the requester
    std::string message, device;
    std::optional<std::string> detail;
};

// A connected TCP stream. A write fails when the receiver reads nothing for some seconds.
struct ReceiverStream {
    FILE* stream;
    u16 ownPort;
};
ReceiverStream connectToReceiver(const std::string& address, u16 port, const std::string& device);
std::string receiverText(const std::string& address, u16 port);

class PacketCapture {
public:
    // euName, the requester's name, becomes part of the file name.
    PacketCapture(std::string device, std::string euName);

    void pcapOpen();
    void numOfPacketsToCapture(int count) { packetCount_ = count; }
    void numOfBytesToCapture(long bytes) { byteLimit_ = bytes; }
    void applyFilter(EAaPacketCaptureProtocol protocol, u16 port);
    void applyFilter(const std::string& expression);
    void openDumpFile();
    void connectToRemotePcapSink(const std::string& address, u16 port);

    // Returns after the number of packets. A stop throws an exception with the status CaptureSuccess.
    void capturePackets();
    SAaPacketCaptureStatistics getCaptureStats() const { return stats_; } // zeros until it has returned
    void stopProcessing(); // for any thread; works even before the loop starts
    void flush();          // for any thread; then the file contains all records

    // Paths on volumes. A stream has no file name.
    const std::string& getDumpFilePath() const { return dumpFilePath_; }
    const std::string& getDumpFileName() const { return dumpFileName_; }

private:
    [[noreturn]] void fail(EAaPacketCaptureStatus status, const std::string& message,
                           const std::string& detail) const;
    void handleActivateWarnings(int status) const;
    [[noreturn]] void handleActivateErrors(int status) const;
    void handlePacket(const pcap_pkthdr* header, const u_char* bytes);
    void leaveOut(const std::string& traffic);
    void closeSink();

    const std::string device_, euName_;
    std::string dumpFilePath_, absoluteDumpPath_, dumpFileName_, fileNameFilterPart_;
    std::unique_ptr<pcap_t, decltype(&pcap_close)> handle_{nullptr, pcap_close};
    std::mutex dumperLock_;
    std::unique_ptr<pcap_dumper_t, decltype(&pcap_dump_close)> dumper_{nullptr, pcap_dump_close};
    SAaPacketCaptureStatistics stats_{};
    int packetCount_ = -1;
    long byteLimit_ = 0;
    int writeError_ = 0; // the error that ended the file or stream
};

} // namespace AaPacketCapture
