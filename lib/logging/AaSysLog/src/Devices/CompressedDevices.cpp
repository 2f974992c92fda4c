#include "CompressedDevices.h"
#include "AaFormat.h"
#include "AaWire.h"
#include "SelfPrint.h"

namespace aaSysLog::devices {

constexpr u32 sysComHeaderSize = 16;

DeviceCompressedUdp::DeviceCompressedUdp(const IpAddr& address, u32 port, const IpAddr& bindAddress,
                                         const SPacketsConfiguration& packets)
    : DeviceUdp(Unnamed{}, address, port, bindAddress, 0),
      compressor_(packets, sizeof(u32) + Lz4Block::frame,
                  [this](const Lz4Block& block) { sendPacket(block); }),
      maxPacketSize_(packets.maxPacketSize)
{
    setName("DeviceCompressedUdp",
            "name=UDP_LZ4 variant=%u type=%u domain=%u Address=<QOXMCU_65>%s</QOXMCU_65> port=%u "
            "bindAddress=PAEQOX_IP(%s) recommendedDataPacketSize=%u maxPacketsCount=%u maxPacketSize=%u",
            getVariant(), getType(), getLogDomain(), address.getString().c_str(), port,
            bindAddress.getString().c_str(), packets.recommendedPacketSize, packets.maxPacketsCount,
            packets.maxPacketSize);
}

std::string DeviceCompressedUdp::getName() const
{
    const double ratio = compressedBytes_ ? double(uncompressedBytes_) / double(compressedBytes_) : 1;
    return aaFormat("%s compressionRatio:%f", Device::getName().c_str(), ratio);
}

EWriteResult DeviceCompressedUdp::write(const char* data, u32 length)
{
    compressor_.add({data, length});
    return EWriteResult_Ok;
}

void DeviceCompressedUdp::writeCompressedPacket(std::string_view record)
{
    const std::optional<Lz4Block> block = Lz4Block::of(record);
    if (!block)
        selfPrint(Wrn, "%s(): Received damaged packet, dropped", __func__);
    else if (block->data.size() > compressor_.getCompressBound())
        selfPrint(Wrn, "%s(): Received too big packet, dropped", __func__);
    else
        sendPacket(*block);
}

void DeviceCompressedUdp::sendPacket(const Lz4Block& block)
{
    uncompressedBytes_ += block.uncompressedSize;
    compressedBytes_ += block.data.size();
    std::string datagram(sizeof(u32), '\0');
    aaStoreBig(datagram.data(), u32(AASYSLOG_PRINT_LZ4_DUMP_IND_MSG));
    datagram += block.record();
    const u32 size = u32(datagram.size());
    if (size > maxPacketSize_)
        selfPrint(Wrn, "%s(): Sending packet with size=%u > maxPacketSize=%u", __func__, size,
                  maxPacketSize_);
    DeviceUdp::write(datagram.data(), size);
}

DeviceCompressedSic::DeviceCompressedSic(u32 targetAddress, const SPacketsConfiguration& packets)
    : DeviceSic(Unnamed{}, targetAddress),
      compressor_(packets, sysComHeaderSize + Lz4Block::frame,
                  [this](const Lz4Block& block) { sendCompressedData(block); })
{
    setName("DeviceCompressedSic",
            "name=Sic_LZ4 variant=%u type=%u domain=%u Address=0x%X recomendedDataPacketSize=%u "
            "maxPacketsCount=%u maxPacketSize=%u",
            getVariant(), getType(), getLogDomain(), targetAddress, packets.recommendedPacketSize,
            packets.maxPacketsCount, packets.maxPacketSize);
}

EWriteResult DeviceCompressedSic::write(const char* data, u32 length)
{
    compressor_.add({data, length});
    return EWriteResult_Ok;
}

void DeviceCompressedSic::sendCompressedData(const Lz4Block& block)
{
    const std::string record = block.record();
    send(AASYSLOG_PRINT_LZ4_DUMP_IND_MSG, record.data(), u32(record.size()));
}

} // namespace aaSysLog::devices
