// TFTP packets: a big-endian opcode, then a block number or an error code with its data, or texts that end
// with a NUL. The mode is always "octet", the only option "blksize".
#pragma once
#include "Common.h"

namespace tftp {

enum class Opcode : u16 { Rrq = 1, Wrq, Data, Ack, Error, OAck };

constexpr u32 opcodeSize = 2, headerSize = 4;
constexpr u32 defaultBlockSize = 512;
constexpr u32 controlPacketSize = headerSize + defaultBlockSize; // room for anything but DATA
constexpr bool isBlockSize(u64 size)
{
    return size >= 8 && size <= 65464;
}

// Bytes as they were received, with at least the opcode. Nothing is read beyond them.
struct Packet {
    std::span<const u8> bytes;

    Opcode opcode() const { return Opcode(aaLoadBig<u16>(bytes.data())); }
    // These four need the whole header.
    u16 block() const { return aaLoadBig<u16>(bytes.data() + opcodeSize); }
    Error error() const { return Error(block()); }
    std::span<const u8> data() const { return bytes.subspan(headerSize); }
    std::string errorText() const;

    bool isCloseRequest() const;
    std::string fileName() const;
    // What a request or an OACK asks for in its first option, or 0.
    u32 blockSize() const;
};

// The option is left out for the default size.
std::string makeRequest(Opcode opcode, const char* fileName, u32 blockSize);
std::string makeOAck(u32 blockSize);
std::string makeAck(u16 block);
std::string makeError(Error error);
// An ERROR with which the server's control task ends the wait of one of its transfers.
std::string makeCloseRequest();
void fillDataHeader(u8* packet, u16 block);

} // namespace tftp
