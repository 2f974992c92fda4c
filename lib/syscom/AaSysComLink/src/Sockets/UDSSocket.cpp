#include "UDSSocket.h"
#include "AaWire.h"
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace AaSysComLink {

i32 UDSSocket::create()
{
    return BaseSocket::create(AF_UNIX, SOCK_SEQPACKET);
}

i32 UDSSocket::bind(const char* path) const
{
    sockaddr_un address{AF_UNIX};
    aaCopyText(address.sun_path, path);
    unlink(address.sun_path);
    return checked<SocketBindException>(
        ::bind(getHandle(), reinterpret_cast<const sockaddr*>(&address), sizeof address));
}

std::shared_ptr<SocketInterface> UDSSocket::accept() const
{
    return std::make_shared<UDSSocket>(
        checked<SocketAcceptException>(accept4(getHandle(), nullptr, nullptr, SOCK_CLOEXEC)));
}

} // namespace AaSysComLink
