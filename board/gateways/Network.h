// Where the gateways meet the node's SysCom sockets (SysComNet.cpp).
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

// What a sender in any process of the node is told of a node that has no sockets on the board's network.
enum class Reach : u8 { None, Open, Full };

// The socket at which the node's messages for the gateways arrive, or -errno. It reaches nobody yet.
int openOutbox();
void publishReach(std::span<const Reach, nodeIds> reach);
void publishTable(const char* name, const std::string& text);

// To the receiver's own socket, else to the node's orphans. False: no room there, try again.
bool deliverToNode(int socket, Bytes message);

} // namespace pexo
