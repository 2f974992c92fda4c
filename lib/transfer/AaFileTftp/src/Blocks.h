// The data phase of a transfer, the same for client and server: one block is on its way at a time.
#pragma once
#include "Connection.h"
#include <functional>
#include <optional>

namespace tftp {

// Reads every block once, the next one while the last is on its way. mayGoOn(isLast), if given, is asked
// before a block is first sent.
Outcome sendFile(const char* function, Connection& connection, const char* path, u32 blockSize,
                 const std::function<bool(bool)>& mayGoOn = {});

// A block is acknowledged when it has been written, the last one when the file has been closed.
struct Receiver {
    const char* function;
    Connection& connection;
    u32 blockSize;
    bool isServer;
    // Writes a block, and closes the file after the last; the error to tell when that fails.
    std::function<std::optional<Error>(std::span<const u8> data, bool isLast)> store;

    // hasFirstBlock: the connection's last wait has brought it.
    Outcome run(bool hasFirstBlock = false) const;
};

} // namespace tftp
