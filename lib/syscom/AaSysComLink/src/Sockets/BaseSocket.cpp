/*
 * Wraps the system calls on the one descriptor that the object owns and turns a result of -1 into
 * the exception for that call. Descriptors come in through adopt(), which closes the one held
 * before.
 */
#include "BaseSocket.h"
#include "AaReport.h"
#include <cstring>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace AaSysComLink {

void BaseSocket::notSupported()
{
    aaFail(1, "Operation not allowed for this kind of socket");
}

i32 BaseSocket::create()
{
    // Needs no return statement, since notSupported() is declared as noreturn.
    notSupported();
}

i32 BaseSocket::typeWithMode(i32 type) const
{
    // Setting the flags with the creation leaves no moment in which another thread's fork and exec
    // could inherit the descriptor.
    return type | SOCK_CLOEXEC | (mode_ == SocketMode::NonBlocking ? SOCK_NONBLOCK : 0);
}

i32 BaseSocket::adopt(i32 handle)
{
    // The check comes first, so a failed creation leaves the old descriptor open, and close()
    // cannot change errno before it is read.
    checked<SocketCreateException>(handle);
    close();
    return handle_ = handle;
}

i32 BaseSocket::create(i32 domain, i32 type)
{
    return adopt(::socket(domain, typeWithMode(type), 0));
}

void BaseSocket::close()
{
    if (handle_ != -1)
        ::close(handle_);
    handle_ = -1;
}

i32 BaseSocket::listen() const
{
    return checked<SocketListenException>(::listen(handle_, backlog_));
}

i64 BaseSocket::send(const void* buffer, u64 length, i32 flags) const
{
    // Without MSG_NOSIGNAL, a closed peer would raise SIGPIPE, which ends the process by default,
    // instead of giving EPIPE.
    return checked<SocketSendException>(::send(handle_, buffer, length, flags | MSG_NOSIGNAL));
}

i64 BaseSocket::receive(void* buffer, u64 length, i32 flags) const
{
    // A result of 0 sets no errno, so ECONNRESET stands in for it below.
    const i64 received = ::recv(handle_, buffer, length, flags);
    // 0 means the end of the connection, but on a socket without connections only an empty datagram.
    if (received < 0 || (received == 0 && getSocketType() != SocketType::SysCom))
        throw SocketReceiveException(received ? errno : ECONNRESET, handle_);
    return received;
}

i32 BaseSocket::connect(const char* path) const
{
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // One byte less than the array keeps the final zero of the cleared address; a longer path is
    // cut.
    std::strncpy(address.sun_path, path, sizeof address.sun_path - 1);
    return checked<SocketConnectException>(
        ::connect(handle_, reinterpret_cast<const sockaddr*>(&address), sizeof address));
}

i32 BaseSocket::shutdown() const
{
    return handle_ == -1 ? -1 : ::shutdown(handle_, SHUT_RDWR);
}

i32 BaseSocket::setsockopt(i32 level, i32 name, const void* value, u32 length) const
{
    return checked<SocketSetSockOptException>(::setsockopt(handle_, level, name, value, length));
}

i32 BaseSocket::getsockopt(i32 level, i32 name, void* value, u32* length) const
{
    return checked<SocketGetSockOptException>(::getsockopt(handle_, level, name, value, length));
}

} // namespace AaSysComLink
