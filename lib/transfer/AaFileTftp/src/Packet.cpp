/*
 * Builds the packets to be sent, and takes texts and options out of received ones. Outgoing
 * packets are strings joined from big-endian words and fields that end with a NUL; only the header
 * of DATA is written in place, in front of its data. Reading goes the other way: a span over the
 * received bytes shrinks field by field, so no state is kept between calls.
 */
#include "Packet.h"

namespace tftp {
namespace {

constexpr char mode[] = "octet", option[] = "blksize", closeText[] = "close";

std::string word(u16 value)
{
    return {char(value >> 8), char(value)};
}

std::string field(const std::string& text)
{
    return text + '\0';
}

// Removes the first text from the bytes and returns it.
std::string takeField(std::span<const u8>& bytes)
{
    const std::string text(bytes.begin(), std::ranges::find(bytes, '\0'));
    // Without a NUL, the text takes all remaining bytes, and min() keeps subspan() within them.
    // Further calls then return empty texts.
    bytes = bytes.subspan(std::min(text.size() + 1, bytes.size()));
    return text;
}

} // namespace

std::string Packet::errorText() const
{
    std::span rest = data();
    return takeField(rest);
}

bool Packet::isCloseRequest() const
{
    return opcode() == Opcode::Error && error() == Error::Undefined && errorText().starts_with(closeText);
}

std::string Packet::fileName() const
{
    std::span rest = bytes.subspan(opcodeSize);
    return takeField(rest);
}

u32 Packet::blockSize() const
{
    static constexpr char function[] = "AaFileTftpPacketGetBlksize";
    std::span rest = bytes.subspan(opcodeSize);
    // A request has its file name and mode before the first option, while an OACK begins with the
    // option.
    const bool isRequest = opcode() != Opcode::OAck;
    if (isRequest) {
        takeField(rest);
        if (const std::string given = takeField(rest); !given.starts_with(mode))
            print.wrn("%s(): got mode \"%s\" in TFTP request! (expected: \"%s\")", function, given.c_str(),
                      mode);
    }
    if (const std::string given = takeField(rest); !given.starts_with(option)) {
        if (!given.empty())
            print.wrn("%s(): got opt1 \"%s\" in TFTP request! (expected: \"%s\")", function, given.c_str(),
                      option);
        return 0;
    }
    // A value without its NUL may have been cut, so such an OACK counts as one without a size.
    if (!isRequest && std::ranges::find(rest, '\0') == rest.end())
        return 0;
    // The limit comes before the cast, as 4294967808 would otherwise turn into a valid 512. Text
    // without digits gives 0, like a missing option.
    return u32(std::min<u64>(std::strtoull(takeField(rest).c_str(), nullptr, 10), UINT32_MAX));
}

std::string makeRequest(Opcode opcode, const char* fileName, u32 blockSize)
{
    const std::string request = word(u16(opcode)) + field(fileName) + field(mode);
    return blockSize == defaultBlockSize ? request
                                         : request + field(option) + field(std::to_string(blockSize));
}

std::string makeOAck(u32 blockSize)
{
    return word(u16(Opcode::OAck)) + field(option) + field(std::to_string(blockSize));
}

std::string makeAck(u16 block)
{
    return word(u16(Opcode::Ack)) + word(block);
}

std::string makeError(Error error)
{
    // The error is the index of its text, so its value must not exceed 8.
    static constexpr const char* errorTxt[] = {
        "Undefined error.",     "File not found.",         "Access violation.",
        "Disk full.",           "Illegal TFTP operation.", "Unknown transfer ID.",
        "File already exists.", "No such user.",           "Invalid TFTP error code"};
    return word(u16(Opcode::Error)) + word(u16(error)) + field(errorTxt[size_t(error)]);
}

std::string makeCloseRequest()
{
    return word(u16(Opcode::Error)) + word(u16(Error::Undefined)) + field(closeText);
}

void fillDataHeader(u8* packet, u16 block)
{
    aaStoreBig(packet, u16(Opcode::Data));
    aaStoreBig(packet + opcodeSize, block);
}

} // namespace tftp
