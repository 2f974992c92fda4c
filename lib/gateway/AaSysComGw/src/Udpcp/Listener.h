// A listening socket and its receive EU "udpcp_RX_<port>". The task creates and ends it. The socket belongs
// to the client and is not closed here.
#pragma once
#include "Common/Mailbox.h"
#include "Reassembly.h"
#include <poll.h>
#include <variant>

namespace AaSysComGw::Udpcp {

class Task;

// Waits until a descriptor is readable or the time has come. False: see errno.
bool awaitInput(std::span<pollfd> descriptors, std::optional<u64> until);

class Listener {
public:
    Listener(Task& task, int socket, int family, std::shared_ptr<Client> client, u32 discardTimeoutMs);

    bool start(u32 policy, u32 priority);
    void stop(); // returns when the EU has ended

    TAaProEuId euId() const { return euId_; }
    int family() const { return family_; }
    Client& client() const { return *client_; }

private:
    static u32 udpcp_rcv_process(void* self);
    int serve(); // returns 0 after stop(), or the socket's errno
    void handlePacket(const sockaddr_storage& sender, std::span<u8> packet, u64 now);

    Task& task_;
    const int socket_, family_;
    const std::shared_ptr<Client> client_;
    Reassembly reassembly_;
    Common::Mailbox<std::monostate> stop_;
    TAaProEuId euId_ = 0;
};

} // namespace AaSysComGw::Udpcp
