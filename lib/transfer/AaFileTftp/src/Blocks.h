// The data phase of a transfer, the same for client and server: one block is on its way at a time.
#pragma once
#include "Connection.h"
#include <functional>

namespace tftp {

// Reads every block once, the next one while the last is on its way. mayGoOn(isLast), if given, is asked
// before a block is first sent.
Outcome sendFile(const char* function, Connection& connection, const char* path, u32 blockSize,
                 const std::function<bool(bool)>& mayGoOn = {});

// A block is acknowledged when it has been written, the last one when the file has been closed.
struct Receiver {
    const char* function;
    Connection& connection;
    AaTransferFile& file;
    u32 blockSize;
    bool isServer;
    std::function<void()> beforeLastAck;

    // hasFirstBlock: the connection's last wait has brought it.
    Outcome run(bool hasFirstBlock = false) const;
};

} // namespace tftp
