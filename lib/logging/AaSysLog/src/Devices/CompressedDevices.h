// The devices of the compressed output modes.
#pragma once
#include "Lz4Packets.h"
#include "PlainDevices.h"

namespace aaSysLog::devices {

// A datagram consists of the message id as a big-endian word and the record.
class DeviceCompressedUdp final : public DeviceUdp {
public:
    DeviceCompressedUdp(const IpAddr& address, u32 port, const IpAddr& bindAddress,
                        const SPacketsConfiguration& packets);
    ~DeviceCompressedUdp() override { flushBuffer(); }

    std::string getName() const override;
    EVariant getVariant() const override { return EVariant_CompressedUdp; }
    EWriteResult write(const char* data, u32 length) override;
    void flushBuffer() override { compressor_.flush(); }
    void writeCompressedPacket(std::string_view record); // sends another node's record unchanged

private:
    void sendPacket(const Lz4Block& block);

    Lz4Compressor compressor_;
    u32 maxPacketSize_;
    u64 uncompressedBytes_ = 0, compressedBytes_ = 0;
};

class DeviceCompressedSic final : public DeviceSic {
public:
    DeviceCompressedSic(u32 targetAddress, const SPacketsConfiguration& packets);
    ~DeviceCompressedSic() override { flushBuffer(); }

    EVariant getVariant() const override { return EVariant_CompressedSic; }
    EWriteResult write(const char* data, u32 length) override;
    void flushBuffer() override { compressor_.flush(); }

private:
    void sendCompressedData(const Lz4Block& block);

    Lz4Compressor compressor_;
};

} // namespace aaSysLog::devices
