// The data phase of a transfer, for client and server. Each block is sent only after the ACK for the one
// before.
#pragma once
#include "Connection.h"
#include <functional>
#include <optional>

namespace tftp {

// Sends a file. It reads the next block while it waits for an ACK. If mayGoOn is given, mayGoOn(isLast) is
// called before each block, and false ends the transfer.
Outcome sendFile(const char* function, Connection& connection, const char* path, u32 blockSize,
                 const std::function<bool(bool)>& mayGoOn = {});

// Receives a file. Each block is acknowledged after it has been written, the last one after the file has been
// closed.
struct Receiver {
    const char* function;
    Connection& connection;
    u32 blockSize;
    bool isServer;
    // Writes a block, and closes the file after the last one. On failure, it returns the error for the peer.
    std::function<std::optional<Error>(std::span<const u8> data, bool isLast)> store;

    // hasFirstBlock means that the connection already has the first block.
    Outcome run(bool hasFirstBlock = false) const;
};

} // namespace tftp
