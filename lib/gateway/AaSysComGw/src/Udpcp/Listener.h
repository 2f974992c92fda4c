// A listening socket and its receive EU "udpcp_RX_<port>". The task makes and ends it. The socket is the
// client's, and is not closed here.
#pragma once
#include "Common/Mailbox.h"
#include "Reassembly.h"
#include <poll.h>
#include <variant>

namespace AaSysComGw::Udpcp {

class Task;

// Until a descriptor is readable or the moment has come. False: errno tells why not.
bool awaitInput(std::span<pollfd> descriptors, std::optional<u64> until);

class Listener {
public:
    Listener(Task& task, int socket, int family, std::shared_ptr<Client> client, u32 discardTimeoutMs);

    bool start(u32 policy, u32 priority);
    void stop(); // on return the EU has ended

    TAaProEuId euId() const { return euId_; }
    int family() const { return family_; }
    Client& client() const { return *client_; }

private:
    static u32 udpcp_rcv_process(void* self);
    int serve(); // 0 when told to stop, else the socket's errno
    void handlePacket(const sockaddr_storage& sender, std::span<u8> packet, u64 now);

    Task& task_;
    const int socket_, family_;
    const std::shared_ptr<Client> client_;
    Reassembly reassembly_;
    Common::Mailbox<std::monostate> stop_;
    TAaProEuId euId_ = 0;
};

} // namespace AaSysComGw::Udpcp
