// Kernel operations that both threads use, with the storage's lock held.
#pragma once
#include "AaPEXO.h"
#include "Storage.h"

namespace AaSysComKernelGw {

constexpr u32 reconnectLatencyUs = 125'000;

// True if deleting has succeeded, or if there was nothing to delete.
constexpr bool isGone(EAaPEXORet result)
{
    return result == EAaPEXORet_Ok || result == EAaPEXORet_NotFound;
}

int socketTypeOf(EAaSysComGwProtocol protocol); // -1 for a protocol that the kernel does not support
int socketProtocolOf(EAaSysComGwProtocol protocol);

// These four log nothing. If one of the first two fails, the caller logs it.
EAaPEXORet addParent(const Gateway& gateway);
EAaPEXORet deleteParent(const Gateway& gateway); // with its children
void rejectChild(const std::string& name);       // an event reports its removal
void deleteChildIfUnused(const Storage& storage, const std::string& name);

bool setHeader(const std::string& gatewayName, const RouteEntry& entry);
bool refreshKernelGw(const RouteEntry& entry); // deletes its parent and adds it again
bool reAddKernelRoute(const RouteEntry& entry, const std::string& childGwName);

// Sends AASYSCOM_KERNELGW_RECONNECT_MSG to the control thread after the latency.
bool createReconnectTimer(RouteEntry& entry);
// Creates this timer only if the entry has to connect and no other entry on its connection is already doing
// so.
bool ensureReconnect(const Storage& storage, RouteEntry& entry);

} // namespace AaSysComKernelGw
