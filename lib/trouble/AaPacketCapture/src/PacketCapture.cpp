#include "PacketCapture.h"
#include "AaDescriptor.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaNativePath.h"
#include "AaPortableName.h"
#include "AaSysTime.h"
#include "AaTagValues.h"
#include <fcntl.h>
#include <stdio_ext.h>
#include <sys/statvfs.h>

namespace AaPacketCapture {

namespace {
constexpr char locationTag[] = "qox.service.aapacketcapture.dump_file.location";
constexpr int snapshotLength = 65535;
constexpr int readTimeoutMs = 1000;
constexpr u64 roomForOthers = 4 << 20;

// Returns whether enough of the volume is free. Only snapshots delete capture files, and a full volume
// prevents snapshots. Streams have no volume; volumes without a limit report no blocks.
bool leavesRoom(FILE* sink)
{
    struct statvfs volume;
    return fstatvfs(fileno(sink), &volume) != 0 || volume.f_blocks == 0 ||
           u64(volume.f_bavail) * volume.f_frsize >= roomForOthers;
}
} // namespace

std::string dumpFolder()
{
    return aaTagText(locationTag).value_or("/ram/") + "aapacketcapture/";
}

PacketCapture::PacketCapture(std::string device, std::string euName)
    : device_(std::move(device)), euName_(std::move(euName)), dumpFilePath_(dumpFolder())
{
    if (!AaFileDirExists(dumpFilePath_.c_str()))
        AaFileCreateDir(dumpFilePath_.c_str());
    absoluteDumpPath_ = aaNativePath(dumpFilePath_);
    if (absoluteDumpPath_.empty()) {
        print.err("PacketCapture::%s: Failed to get absolute path, path=%s!", __func__,
                  dumpFilePath_.c_str());
        absoluteDumpPath_ = "/tmp/";
    }
}

void PacketCapture::fail(EAaPacketCaptureStatus status, const std::string& message,
                         const std::string& detail) const
{
    throw PacketCaptureException(status, message, device_, detail);
}

void PacketCapture::pcapOpen()
{
    char error[PCAP_ERRBUF_SIZE] = "";
    handle_.reset(pcap_create(device_.c_str(), error));
    if (!handle_)
        fail(EAaPacketCaptureStatus_PcapCreateFailed, "Error during pcap_create call", error);
    pcap_set_snaplen(handle_.get(), snapshotLength);
    pcap_set_timeout(handle_.get(), readTimeoutMs);
    const int status = pcap_activate(handle_.get());
    if (status < 0)
        handleActivateErrors(status);
    if (status > 0)
        handleActivateWarnings(status);
}

void PacketCapture::handleActivateWarnings(int status) const
{
    const char* device = device_.c_str();
    switch (status) {
    case PCAP_WARNING_PROMISC_NOTSUP:
        return print.wrn("PacketCapture::%s: Capture source doesn't support promiscuous mode, device: %s",
                         __func__, device);
    case PCAP_WARNING_TSTAMP_TYPE_NOTSUP:
        return print.wrn("PacketCapture::%s: The time stamp type specified isn't supported by the capture "
                         "source, device: %s",
                         __func__, device);
    case PCAP_WARNING:
        return print.wrn("PacketCapture::%s: PCAP_WARNING (%s), device: %s", __func__,
                         pcap_geterr(handle_.get()), device);
    default:
        return print.wrn("PacketCapture::%s: Unknown status %d, device: %s", __func__, status, device);
    }
}

void PacketCapture::handleActivateErrors(int status) const
{
    std::string text = pcap_statustostr(status), detail = pcap_geterr(handle_.get());
    switch (status) {
    case PCAP_ERROR_PROMISC_PERM_DENIED:
    case PCAP_ERROR_IFACE_NOT_UP:
    case PCAP_ERROR_RFMON_NOTSUP:
    case PCAP_ERROR_ACTIVATED:
        detail.clear();
        break;
    case PCAP_ERROR_PERM_DENIED:
    case PCAP_ERROR_NO_SUCH_DEVICE:
    case PCAP_ERROR:
        break;
    default:
        text = "Unknown error occurred";
    }
    fail(EAaPacketCaptureStatus_PcapCreateFailed, "Error during pcap_activate call: " + text, detail);
}

void PacketCapture::applyFilter(EAaPacketCaptureProtocol protocol, u16 port)
{
    static constexpr const char* names[] = {"sctp", "tcp", "udp", "udp"};
    const bool isKnown = protocol < std::size(names);
    applyFilter(isKnown ? aaFormat("%s port %u", names[protocol], port) : "");
    fileNameFilterPart_ = isKnown ? aaFormat("_%s_%u", names[protocol], port) : std::to_string(port);
}

void PacketCapture::applyFilter(const std::string& expression)
{
    const auto refuse = [this](const char* call, const char* detail) {
        fail(EAaPacketCaptureStatus_ApplyFilterFailed,
             aaFormat("Error when applying filter: call to %s failed", call), detail);
    };
    char error[PCAP_ERRBUF_SIZE] = "";
    bpf_u_int32 network = 0, netmask = 0;
    if (pcap_lookupnet(device_.c_str(), &network, &netmask, error) != 0)
        refuse("pcap_lookupnet()", error);
    bpf_program program{};
    if (pcap_compile(handle_.get(), &program, expression.c_str(), 1, netmask) != 0)
        refuse("pcap_compile()", pcap_geterr(handle_.get()));
    const int result = pcap_setfilter(handle_.get(), &program);
    pcap_freecode(&program);
    if (result != 0)
        refuse("pcap_setfilter()", pcap_geterr(handle_.get()));
}

void PacketCapture::leaveOut(const std::string& traffic)
{
    bpf_program program{};
    if (pcap_compile(handle_.get(), &program, ("not (" + traffic + ")").c_str(), 1, PCAP_NETMASK_UNKNOWN))
        return; // the link carries no IP, for example a CAN bus
    const int result = pcap_setfilter(handle_.get(), &program);
    pcap_freecode(&program);
    if (result != 0)
        fail(EAaPacketCaptureStatus_ApplyFilterFailed,
             "Error when applying filter: call to pcap_setfilter() failed", pcap_geterr(handle_.get()));
}

void PacketCapture::openDumpFile()
{
    SAaTime now{};
    AaUtcTimeGet(&now);
    dumpFileName_ = "sniffer_" + device_ + fileNameFilterPart_ + "_" + euName_ + "_" +
                    aaFormat("%.2u-%.2u-%.2u-%u", now.hour, now.minute, now.second, now.millisecond) +
                    ".pcap";
    dumpFileName_ = aaPortableName(dumpFileName_); // the names come from a message
    // In "/tmp", another user may have put a link here. Captured packets must not be readable by all users.
    const std::string path = absoluteDumpPath_ + dumpFileName_;
    unlink(path.c_str());
    const AaDescriptor own(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660));
    const char* const reason = own ? nullptr : strerror(errno);
    if (own)
        dumper_.reset(pcap_dump_open(handle_.get(), path.c_str()));
    if (!dumper_)
        fail(EAaPacketCaptureStatus_DumpFileOpenFailed,
             aaFormat("Error during pcap_dump_open call: %s", reason ? reason : pcap_geterr(handle_.get())),
             dumpFilePath_ + dumpFileName_);
}

void PacketCapture::connectToRemotePcapSink(const std::string& address, u16 port)
{
    const auto [stream, ownPort] = connectToReceiver(address, port, device_);
    // The header only fills the stream's buffer. So this fails only for a link type that files don't support;
    // then the stream stays open.
    dumper_.reset(pcap_dump_fopen(handle_.get(), stream));
    if (!dumper_) {
        fclose(stream);
        fail(EAaPacketCaptureStatus_DumpStreamOpenFailed,
             aaFormat("Error during pcap_dump_fopen call: %s", pcap_geterr(handle_.get())),
             receiverText(address, port));
    }
    // Otherwise each packet of the stream would be captured too, and cause an even larger one.
    leaveOut(aaFormat("tcp port %u and tcp port %u", ownPort, port));
}

void PacketCapture::handlePacket(const pcap_pkthdr* header, const u_char* bytes)
{
    if (writeError_)
        return;
    constexpr size_t recordHeader = 16;
    const AaMutexLock lock(dumperLock_);
    FILE* const stream = pcap_dump_file(dumper_.get());
    // Write only whole records, because the file may be copied between two packets.
    const bool isBufferFull = __fpending(stream) + recordHeader + header->caplen > __fbufsize(stream);
    if (isBufferFull)
        pcap_dump_flush(dumper_.get());
    pcap_dump(reinterpret_cast<u_char*>(dumper_.get()), header, bytes);
    const bool isWritten = isBufferFull || byteLimit_ > 0;
    if (isWritten)
        pcap_dump_flush(dumper_.get());
    if (ferror(stream))
        writeError_ = errno ? errno : EIO; // nothing after a missing part would be readable
    else if (isWritten && !leavesRoom(stream))
        writeError_ = ENOSPC;
    if (writeError_ || (byteLimit_ > 0 && pcap_dump_ftell(dumper_.get()) >= byteLimit_))
        stopProcessing();
}

void PacketCapture::flush()
{
    const AaMutexLock lock(dumperLock_);
    if (dumper_)
        pcap_dump_flush(dumper_.get());
}

void PacketCapture::closeSink()
{
    const AaMutexLock lock(dumperLock_);
    if (!writeError_ && pcap_dump_flush(dumper_.get()) != 0)
        writeError_ = errno ? errno : EIO;
    dumper_.reset();
}

void PacketCapture::capturePackets()
{
    const auto handlePacketWrapper = [](u_char* self, const pcap_pkthdr* header, const u_char* bytes) {
        reinterpret_cast<PacketCapture*>(self)->handlePacket(header, bytes);
    };
    const int result =
        pcap_loop(handle_.get(), packetCount_, handlePacketWrapper, reinterpret_cast<u_char*>(this));
    closeSink();
    if (writeError_ || result == PCAP_ERROR)
        fail(EAaPacketCaptureStatus_CaptureFailure, "Error during pcap_loop call",
             writeError_ ? strerror(writeError_) : pcap_geterr(handle_.get()));
    if (result == PCAP_ERROR_BREAK)
        fail(EAaPacketCaptureStatus_CaptureSuccess, "Loop break during pcap_loop call",
             pcap_statustostr(PCAP_ERROR_BREAK));
    pcap_stat stats{};
    if (pcap_stats(handle_.get(), &stats) != 0)
        fail(EAaPacketCaptureStatus_StatsCollectionFailed, "Error during pcap_stats call",
             pcap_geterr(handle_.get()));
    stats_ = {stats.ps_recv, stats.ps_drop, stats.ps_ifdrop};
}

void PacketCapture::stopProcessing()
{
    pcap_breakloop(handle_.get()); // wakes a loop that waits for packets
}

} // namespace AaPacketCapture
