// The steps with the kernel that both threads take, under the storage's lock. Each warns when it fails.
#pragma once
#include "AaPEXO.h"
#include "Storage.h"

namespace AaSysComKernelGw {

constexpr u32 reconnectLatencyUs = 125'000;

// To delete what is not there is no failure.
constexpr bool isGone(EAaPEXORet result)
{
    return result == EAaPEXORet_Ok || result == EAaPEXORet_NotFound;
}

int socketTypeOf(EAaSysComGwProtocol protocol); // -1 for one that the kernel does not carry
int socketProtocolOf(EAaSysComGwProtocol protocol);

// These two leave the warning to their caller.
EAaPEXORet addParent(const Gateway& gateway);
EAaPEXORet deleteParent(const Gateway& gateway); // with its children
void rejectChild(const std::string& name);       // its removal comes as an event
void deleteChildIfUnused(const Storage& storage, const std::string& name);

bool setHeader(const std::string& gatewayName, const RouteEntry& entry);
bool refreshKernelGw(const RouteEntry& entry); // deletes its parent and adds it again
bool reAddKernelRoute(const RouteEntry& entry, const std::string& childGwName);

// The control thread gets AASYSCOM_KERNELGW_RECONNECT_MSG after the latency.
bool createReconnectTimer(RouteEntry& entry);
// The same, unless the entry has no need of it or one of those that share its connection sees to it.
bool ensureReconnect(const Storage& storage, RouteEntry& entry);

} // namespace AaSysComKernelGw
