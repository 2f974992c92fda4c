// The functions of the node's SysCom sockets that the gateways use (SysComNet.cpp).
#pragma once
#include "AaBase.h"
#include <span>
#include <string>
#include <utility>

namespace pexo {

using Bytes = std::span<const u8>;

constexpr size_t headerSize = 16;
constexpr size_t nodeIds = 0x10000;
constexpr char gatewayTable[] = "syscom_gw", routeTable[] = "syscom_route";

inline u16 bigEndian(const u8* bytes)
{
    return u16(bytes[0] << 8 | bytes[1]);
}

// Whether a node can be reached through a gateway, and whether that gateway's queue is full. Senders in all
// processes read one value for each node id.
enum class Reach : u8 { None, Open, Full };

// Returns the socket that receives the node's messages for the gateways, or -errno. Marks all nodes as
// unreachable.
int openOutbox();
void publishReach(std::span<const Reach, nodeIds> reach);
void publishTable(const char* name, const std::string& text);

// Sends to the receiver's socket if it is on this node, otherwise to SYSCOMNET_ORPHANS. Returns false if the
// socket's queue is full, so that the caller can try again later.
bool deliverToNode(int socket, Bytes message);

} // namespace pexo
