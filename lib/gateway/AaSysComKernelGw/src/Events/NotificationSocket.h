// The SysCom socket at which the kernel tells what became of its gateways.
#pragma once
#include "AaDescriptor.h"
#include "AaSysComTypes.h"
#include <span>

namespace AaSysComKernelGw {

// What the control thread sends there at its end.
struct ExitNotification {
    u16 type; // big-endian, as that of every notification
    u16 zero;
    TAaSysComNid nid;
};
static_assert(sizeof(ExitNotification) == 6);

class NotificationSocket {
public:
    bool create();
    std::span<const u8> receive(std::span<u8> buffer) const; // waits; empty when it failed
    void close();

    static bool sendExit(TAaSysComNid ownNid);

private:
    AaDescriptor socket_;
};

} // namespace AaSysComKernelGw
