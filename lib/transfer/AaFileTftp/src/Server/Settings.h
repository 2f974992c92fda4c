// The settings in the server's tags.
#pragma once
#include "Packet.h"
#include <optional>

namespace tftp {

// Returns the address on which the server listens, or nothing if the address tag is invalid. Also makes both
// tags public.
std::optional<Address> publishServerAddress();
// Without a whitelist, every client may read files, except those of the encrypted volume, and none may write.
// 127.0.0.1 may always do both.
bool isOnWhitelist(Opcode request, u32 host, const std::string& file);
u32 aaFileTftpServerGetBlockSize(Packet request, Address client);

} // namespace tftp
