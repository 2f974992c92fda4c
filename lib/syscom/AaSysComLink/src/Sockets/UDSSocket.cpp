/*
 * Creates, binds and accepts UNIX-domain sockets on top of BaseSocket.
 */
#include "UDSSocket.h"
#include "AaOwnName.h"
#include "AaWire.h"
#include <sys/socket.h>
#include <sys/un.h>

namespace AaSysComLink {

i32 UDSSocket::create()
{
    // The qualifier is needed, as create() of this class hides the overload with arguments.
    return BaseSocket::create(AF_UNIX, SOCK_SEQPACKET);
}

i32 UDSSocket::bind(const char* path) const
{
    sockaddr_un address{AF_UNIX};
    aaCopyText(address.sun_path, path);
    // Turns the result into 0 or -1, the form that checked() expects.
    return checked<SocketBindException>(aaBindOwnName(getHandle(), address) ? 0 : -1);
}

std::shared_ptr<SocketInterface> UDSSocket::accept() const
{
    // The new object owns the accepted descriptor, which blocks whatever the mode of the listening
    // socket.
    return std::make_shared<UDSSocket>(
        checked<SocketAcceptException>(accept4(getHandle(), nullptr, nullptr, SOCK_CLOEXEC)));
}

} // namespace AaSysComLink
