/*
 * Creates the concrete sockets, receivers, senders and threads behind the factory interfaces, so
 * that the links can be built without naming these classes. The usual path is to create a socket,
 * give it to a sender or receiver, and give that to a thread.
 */
#include "Factories.h"
#include "Kernel/ConnectionlessSocketSender.h"
#include "Sockets/SysComSocket.h"

namespace AaSysComLink {

SocketInterface* SocketFactory::getSysComSocket(SocketMode mode)
{
    // Opens nothing yet; create() or createRaw() must follow before the socket can be used.
    return new SysComSocket(mode);
}

std::shared_ptr<SocketReceiverInterface>
SocketReceiverFactory::getSocketReceiver(const std::shared_ptr<SocketInterface>& socket, u32 featureId)
{
    return std::make_shared<SocketReceiver>(socket, featureId);
}

SocketSenderInterface*
SocketSenderFactory::getConnectionlessSocketSender(std::shared_ptr<SocketInterface> socket)
{
    // The sender holds a share of the socket, which therefore lives at least as long as the
    // sender.
    return new ConnectionlessSocketSender(std::move(socket));
}

SocketThreadInterface* SocketThreadFactory::getSocketSenderThread(SocketSenderInterface* sender,
                                                                  std::function<void(i32)> onError, u16 cpid)
{
    // Moving onError avoids a second copy of the callback, which was already passed by value.
    return new SocketSenderThread(sender, std::move(onError), cpid);
}
SocketThreadInterface* SocketThreadFactory::getSocketSenderThread(SocketSenderInterface* sender,
                                                                  std::function<void(i32)> onError,
                                                                  const std::set<u16>& cpids)
{
    return new SocketSenderThread(sender, std::move(onError), cpids);
}
SocketReceiverThreadInterface* SocketThreadFactory::getSocketReceiverThread(const SocketReceivers& receivers,
                                                                            std::function<void(i32)> onError)
{
    // One thread gets the whole collection of receivers, while a sender thread gets a single
    // sender.
    return new SocketReceiverThread(receivers, std::move(onError));
}

} // namespace AaSysComLink
