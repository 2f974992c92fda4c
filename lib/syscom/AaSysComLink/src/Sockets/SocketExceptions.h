// A failed system call of a socket throws an exception with the errno and the descriptor.
#pragma once
#include "AaBase.h"
#include <exception>

namespace AaSysComLink {

// The common base lets a handler catch the failure of any socket call, while the derived types
// single out one call.
class BaseSocketException : public std::exception {
public:
    BaseSocketException(i32 error, i32 handle) : error(error), handle(handle) {}
    const char* what() const noexcept override { return "BaseSocketException"; }

    // A copy taken at the throw, because later calls, such as those for logging, may change errno.
    const i32 error;
    // The descriptor held at the time of the failure, so -1 when a new socket could not be
    // created. It owns nothing and may be closed before the exception is handled.
    const i32 handle;
};

// The values index the texts in SocketException::what(), so both lists must keep the same order.
enum class SocketCall {
    Create,
    Bind,
    Listen,
    Accept,
    Send,
    Sendto,
    Receive,
    Connect,
    SetSockOpt,
    GetSockOpt,
    GetSockName
};

// Each value gives a type of its own, so a handler for a failed send does not catch a failed
// connect.
template <SocketCall call>
class SocketException : public BaseSocketException {
public:
    using BaseSocketException::BaseSocketException;
    const char* what() const noexcept override
    {
        // Send is 4, for example, and selects "Call to send failed". A new call needs its text at
        // the same position.
        constexpr const char* texts[] = {
            "Call to socket failed",     "Call to bind failed",       "Call to listen failed",
            "Call to accept failed",     "Call to send failed",       "Call to sendto failed",
            "Call to recv failed",       "Call to connect failed",    "Call to setsockopt failed",
            "Call to getsockopt failed", "Call to getsockname failed"};
        // The array is local, but the literals it points to last as long as the process.
        return texts[int(call)];
    }
};

using SocketCreateException = SocketException<SocketCall::Create>;
using SocketBindException = SocketException<SocketCall::Bind>;
using SocketListenException = SocketException<SocketCall::Listen>;
using SocketAcceptException = SocketException<SocketCall::Accept>;
using SocketSendException = SocketException<SocketCall::Send>;
using SocketSendtoException = SocketException<SocketCall::Sendto>;
using SocketReceiveException = SocketException<SocketCall::Receive>;
using SocketConnectException = SocketException<SocketCall::Connect>;
using SocketSetSockOptException = SocketException<SocketCall::SetSockOpt>;
using SocketGetSockOptException = SocketException<SocketCall::GetSockOpt>;
using SocketGetSockNameException = SocketException<SocketCall::GetSockName>;

} // namespace AaSysComLink
