// Devices that send packets uncompressed. The UDP and SysCom devices are also the base classes of the
// compressing ones.
#pragma once
#include "AaDescriptor.h"
#include "Device.h"
#include "Files/TextFile.h"
#include "IpAddr.h"
#include <netinet/in.h>

namespace aaSysLog::devices {

class DeviceUdp : public Device {
public:
    // Sends from bindAddress if it is of the same kind as the destination, IPv4 or IPv6. dscp 0 keeps the
    // default traffic class.
    DeviceUdp(const IpAddr& address, u32 port, const IpAddr& bindAddress, u32 dscp);

    EVariant getVariant() const override { return EVariant_Udp; }
    bool isConstructed() const override { return bool(socket_); }
    EWriteResult write(const char* data, u32 length) override;
    const IpAddr& getAddress() const { return address_; }
    u32 getPort() const { return port_; }
    bool leadsToReceiverOf(const sockaddr_in6& node) const; // true if these packets go to that node

protected:
    DeviceUdp(Unnamed, const IpAddr& address, u32 port, const IpAddr& bindAddress, u32 dscp);

private:
    bool open(const IpAddr& bindAddress, u32 dscp);
    void setTrafficClass(u32 dscp);

    IpAddr address_;
    u32 port_;
    sockaddr_in6 destination_{};
    AaDescriptor socket_;
};

class DeviceSic : public Device { // to another node's logging service
public:
    explicit DeviceSic(u32 targetAddress);

    EVariant getVariant() const override { return EVariant_Sic; }
    bool isConstructed() const override { return constructed_; }
    EWriteResult write(const char* data, u32 length) override;
    u32 getTargetSicAddress() const { return target_; }
    bool leadsTo(u32 service) const;

protected:
    DeviceSic(Unnamed, u32 targetAddress);
    void send(u16 messageId, const void* data, u32 length);

private:
    u32 target_;
    u32 own_;
    bool constructed_;
    u64 silentUntil_ = 0;
};

// Writes the lines of one log domain until the file has its full size.
class DeviceFile : public Device {
public:
    DeviceFile(u32 domain, const std::string& fileName, u32 maximumSize,
               TextFile::Type type = TextFile::plain);

    EVariant getVariant() const override { return EVariant_File; }
    u32 getType() const override { return 0; }
    bool isConstructed() const override { return bool(file_); }
    EWriteResult write(const char* data, u32 length) override;
    void flushBuffer() override { file_.flush(); }

private:
    const char* className_;
    TextFile file_;
    u32 maximumSize_;
};

class DeviceSnapshotFreezeFile : public DeviceFile {
public:
    DeviceSnapshotFreezeFile(const std::string& fileName, u32 maximumSize)
        : DeviceFile(AASYSLOG_DOMAIN_SNAPSHOT, fileName, maximumSize, TextFile::xz)
    {
    }
    EVariant getVariant() const override { return EVariant_SnapshotFreezeFile; }
};

// Writes to standard output. While nothing reads there, lines are dropped, because the node must go on.
class DeviceSim : public Device {
public:
    DeviceSim();
    EVariant getVariant() const override { return EVariant_Sim; }
    EWriteResult write(const char* data, u32 length) override;

private:
    u32 missing_ = 0; // lines dropped since standard output was blocked
};

} // namespace aaSysLog::devices
