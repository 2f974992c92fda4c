// A client's transfer, from its request to its result.
#pragma once
#include "Packet.h"

namespace tftp {

struct ClientTransfer {
    Address server;
    const char *remoteName, *localPath;
    u32 blockSize;
    Timing timing;
    // The error that has ended the transfer.
    Error error = Error::Undefined;
    std::string errorText;
};

EAaFileTftpRet aaFileTftpGet(ClientTransfer& transfer);
EAaFileTftpRet aaFileTftpPut(ClientTransfer& transfer);

} // namespace tftp
