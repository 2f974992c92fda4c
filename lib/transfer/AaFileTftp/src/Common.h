// Prints, codes and addresses of the TFTP service.
#pragma once
#include "AaConfigRad.h"
#include "AaFileTftp.h"
#include "AaFileTransfer.h"
#include <netinet/in.h>
#include <string>

namespace tftp {

constexpr AaResultPrint print{{aaRadKey("AaFileTftp")}};
// A debug print whose arguments are only evaluated if it is on. Several of them run for every block.
#define TFTP_TRACE(...) (AaConfigRadGetValue(tftp::print.featureId) ? tftp::print.dbg(__VA_ARGS__) : void())

// The error codes in ERROR packets. A peer may send others.
enum class Error : u16 {
    Undefined,
    FileNotFound,
    AccessViolation,
    DiskFull,
    IllegalOp,
    UnknownTransferID,
    FileAlreadyExists,
    NoSuchUser,
    RejectOAck
};

// The result of a step or a whole transfer.
enum class Outcome {
    Ok,
    Timeout,
    LocalError,
    LocalCommError,  // the peer has violated the protocol
    RemoteCommError, // the peer has sent an ERROR
    ControlTaskError // the control task has sent a close request
};

const char* nameOf(Error error);
const char* nameOf(Outcome outcome);
const char* nameOf(EAaFileTftpRet result);

// An IPv4 address and a port, both in host order.
struct Address {
    u32 host = INADDR_ANY;
    u16 port = 0;

    static Address of(const sockaddr_in& native)
    {
        return {ntohl(native.sin_addr.s_addr), ntohs(native.sin_port)};
    }
    sockaddr_in native() const { return {AF_INET, htons(port), {htonl(host)}}; }
    bool operator==(const Address&) const = default;
    // Returns the address between the marks that the log uses for addresses. Port 0 is left out.
    std::string text() const;
};
// Parses an address like inet_addr. Returns INADDR_NONE if it is invalid.
u32 parseHost(const char* text);

constexpr char serverPortTag[] = "qox.service.aafile.tftp.server.port";
constexpr u16 defaultPort = 69;
constexpr bool isPort(u32 number)
{
    return number && number <= 0xFFFF;
}

struct Timing {
    int waitMs;
    u32 resends;

    static Timing perTry(u32 seconds, u32 resends);
    // Divides a total time into tries of about ten seconds.
    static Timing split(u32 seconds);
};

} // namespace tftp
