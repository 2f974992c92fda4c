// TFTP packets begin with a big-endian opcode. Then follow either a block number or an error code with its
// data, or texts that end with a NUL. The mode is always "octet", and the only option is "blksize".
#pragma once
#include "Common.h"

namespace tftp {

enum class Opcode : u16 { Rrq = 1, Wrq, Data, Ack, Error, OAck };

constexpr u32 opcodeSize = 2, headerSize = 4;
constexpr u32 defaultBlockSize = 512;
constexpr u32 controlPacketSize = headerSize + defaultBlockSize; // enough for all packets but DATA
constexpr bool isBlockSize(u64 size)
{
    return size >= 8 && size <= 65464;
}

// A received packet, with at least the opcode. No function reads beyond its bytes.
struct Packet {
    std::span<const u8> bytes;

    Opcode opcode() const { return Opcode(aaLoadBig<u16>(bytes.data())); }
    // The packet must have a complete header for these four.
    u16 block() const { return aaLoadBig<u16>(bytes.data() + opcodeSize); }
    Error error() const { return Error(block()); }
    std::span<const u8> data() const { return bytes.subspan(headerSize); }
    std::string errorText() const;

    bool isCloseRequest() const;
    std::string fileName() const;
    // The block size that a request or an OACK asks for in its first option, or 0.
    u32 blockSize() const;
};

// For the default block size, the request has no option.
std::string makeRequest(Opcode opcode, const char* fileName, u32 blockSize);
std::string makeOAck(u32 blockSize);
std::string makeAck(u16 block);
std::string makeError(Error error);
// An ERROR packet for a task of the own server. It ends the task's wait.
std::string makeCloseRequest();
void fillDataHeader(u8* packet, u16 block);

} // namespace tftp
