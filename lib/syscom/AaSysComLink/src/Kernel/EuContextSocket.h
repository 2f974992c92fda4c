#pragma once
#include "Sockets/SocketExceptions.h"
#include "Sockets/SysComSocket.h"
#include <atomic>

namespace AaSysComLink {

// A thread's own socket to other nodes, so that its messages need not pass through another EU.
class EuContextSocket {
public:
    static EuContextSocket& ofThisThread();

    // Consumes the message, sent or not. Only for threads of the daemon, this returns false if the node is
    // busy. They never wait, so the message must go through the link's own EU.
    bool send(void** message);

    static void setSendingInEuContext(bool isAllowed) { m_allowSendingInEuContext = isAllowed; }
    static bool getSendingInEuContext() { return m_allowSendingInEuContext; }

private:
    void create();
    void setFullHeader();
    static void giveUp(void** message, const SocketSendException& e);
    static void dropAllCaches();

    static std::atomic<bool> m_allowSendingInEuContext;
    SysComSocket socket_{SocketMode::Blocking};
};

} // namespace AaSysComLink
