// Prints, codes and addresses of the TFTP service.
#pragma once
#include "AaConfigRad.h"
#include "AaFileTftp.h"
#include "AaFileTransfer.h"
#include <netinet/in.h>
#include <string>

namespace tftp {

constexpr AaResultPrint print{{aaRadKey("AaFileTftp")}};
// A debug print whose arguments cost nothing while it is off: there are several for every block.
#define TFTP_TRACE(...) (AaConfigRadGetValue(tftp::print.featureId) ? tftp::print.dbg(__VA_ARGS__) : void())

// As they travel in ERROR packets; a peer may send others.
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

// How a step or a transfer has ended.
enum class Outcome {
    Ok,
    Timeout,
    LocalError,
    LocalCommError,  // the peer has broken the protocol
    RemoteCommError, // the peer has sent an ERROR
    ControlTaskError // the close request has come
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
    // Between the marks that tell the log an address. Port 0 is left out.
    std::string text() const;
};
// By the rules of inet_addr; INADDR_NONE for what is no address.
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
    // A total time as tries of about ten seconds.
    static Timing split(u32 seconds);
};

} // namespace tftp
