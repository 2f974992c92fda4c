// What the server's tags allow.
#pragma once
#include "Packet.h"
#include <optional>

namespace tftp {

// Where the server listens; nothing when the address tag is unusable. Makes both tags public.
std::optional<Address> publishServerAddress();
// Without a whitelist, every address may read, but not the encrypted volume, and none may write. 127.0.0.1 may
// always do both.
bool isOnWhitelist(Opcode request, u32 host, const std::string& file);
u32 aaFileTftpServerGetBlockSize(Packet request, Address client);

} // namespace tftp
