// The SysCom socket that receives the kernel's events about its gateways.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComTypes.h"
#include <span>

namespace AaSysComKernelGw {

// Sent to this socket by the control thread when it ends.
struct ExitNotification {
    u16 type; // big-endian, like the type of every notification
    u16 zero;
    TAaSysComNid nid;
};
static_assert(sizeof(ExitNotification) == 6);

class NotificationSocket {
public:
    bool create();
    std::span<const u8> receive(std::span<u8> buffer) const; // waits; empty on failure
    void close();

    static bool sendExit(TAaSysComNid ownNid);

private:
    AaDescriptor socket_;
};

} // namespace AaSysComKernelGw
