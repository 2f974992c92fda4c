#include "Task.h"
#include "AaSysComMsg.h"
#include "UdpcpPrint.h"

namespace AaSysComGw::Udpcp {

namespace {

std::atomic<u32> schedulingPolicy{EAaProEuSchedulingPolicy_RealTime}; // from the latest parameters

UDPCP_StartParameters settle(const UDPCP_StartParameters* given)
{
    UDPCP_StartParameters parameters = given ? *given : defaultParameters;
    if (given) {
        schedulingPolicy = given->taskScheduler;
        setPacketsPriority(given->packetsPriority);
    }
    parameters.taskScheduler = schedulingPolicy;
    if (const u32 mtu = std::clamp(parameters.mtu, leastMtu, largestMtu); mtu != parameters.mtu)
        print.wrn("MTU %u is not supported, using %u", std::exchange(parameters.mtu, mtu), mtu);
    print.dbg("Configured MTU to %d bytes", parameters.mtu);
    return parameters;
}

// The EU's queue contains no orders. It only gets the messages with which UDPCP_sendMessage hands over the
// ownership of buffers, and messages of other processes.
void emptyQueue()
{
    u32 size;
    while (const Buffer message{IPC_receiveWithTimeout(0, &size)})
        if (const TAaSysComMsgId id = aaMsg::id(message.get()); id != UDPCP_MSG)
            print.err("Received unknown message ID=0x%x, discarding message", id);
}

} // namespace

std::shared_ptr<Task> Task::create(u32 priority, u32 rxPriority, const UDPCP_StartParameters* parameters)
{
    constexpr u32 stackSize = 4096;
    const std::shared_ptr<Task> task(new Task(rxPriority, settle(parameters)));
    auto holder = std::make_unique<std::shared_ptr<Task>>(task);
    if (!task->orders_ || AaSysComEuCreateAndStartWithPolicy(&task->euId_, "udpcp", udpcp, stackSize,
                                                             task->parameters_.taskScheduler, priority, 0,
                                                             holder.get(), 0, 0) != 0) {
        print.err("UDPCP_interface: Failed to created UDPCP task");
        return nullptr;
    }
    holder.release();
    print.inf("UDPCP_interface: Created UDPCP task Pid %x", task->euId_);
    print.dbg("UDPCP_interface: createMsg->pid = %x", task->creator_);
    return task;
}

std::future<bool> Task::addSocket(int socket, int family, std::shared_ptr<Client> client)
{
    AddSocket order{socket, family, std::move(client)};
    auto done = order.done.get_future();
    orders_.post(std::move(order));
    return done;
}

bool Task::removeSocket(int socket, AaDescriptor handedOver)
{
    constexpr std::chrono::milliseconds patience{500};
    RemoveSocket order{socket, std::move(handedOver)};
    const auto done = order.done.get_future();
    orders_.post(std::move(order));
    if (done.wait_for(patience) == std::future_status::ready)
        return true;
    print.wrn("Response for removing socket %d not received in time.", socket);
    return false;
}

std::future<void> Task::terminate()
{
    Terminate order{AaProEuCurrent()};
    auto done = order.done.get_future();
    orders_.post(std::move(order));
    return done;
}

bool Task::passAck(const Ack& ack)
{
    constexpr u32 mostWaiting = 16384; // any host can send them, also while the task waits in a send
    if (waitingAcks_ >= mostWaiting)
        return false;
    ++waitingAcks_;
    orders_.post(ack);
    return true;
}

// If the EU is cancelled, the holder is not deleted, because the listeners may still run.
u32 Task::udpcp(void* argument)
{
    auto* holder = static_cast<std::shared_ptr<Task>*>(argument);
    print.inf("UDPCP protocol version is %d", protocolVersion);
    (*holder)->run();
    delete holder;
    txPrint.inf("Task (TX) process [PID %d] terminated", AaProEuCurrent());
    return 0;
}

void Task::run()
{
    for (pollfd bell{orders_.descriptor()}; !isOver_;) {
        awaitInput({&bell, 1}, transmitter_.nextDeadline());
        for (Order& order : orders_.takeAll())
            std::visit([this](auto& each) { obey(each); }, order);
        transmitter_.resendOverdue(); // last, after the acknowledgements that have arrived
        emptyQueue();
    }
}

void Task::obey(Request& request)
{
    print.dbg("UDPCP_MSG received");
    IPC_restore(request.buffer.get());
    const auto found = listeners_.find(request.socket);
    if (found != listeners_.end())
        return transmitter_.send(std::move(request), found->second.family(), found->second.client());
    print.err("Can not send received UDPCP_MSG, no clients registered");
    discard(std::move(request));
}

void Task::obey(const Ack& ack)
{
    --waitingAcks_;
    if (listeners_.empty())
        return print.wrn("ACK received allthough no clients are yet served!!!");
    transmitter_.handleAck(ack);
}

bool Task::listen(const AddSocket& order)
{
    print.dbg("UDPCP_ADD_LISTEN_SOCKET_MSG received");
    if (!rxPriority_) {
        print.err(
            "Add listen socket received allthough we have not yet received the create message! 0x%x 0x%x",
            creator_, rxPriority_);
        return false;
    }
    const auto [place, isNew] = listeners_.try_emplace(order.socket, *this, order.socket, order.family,
                                                       order.client, parameters_.discardTimeout);
    if (!isNew) {
        print.wrn("Received ADD_LISTEN in already serving RX process, discarding");
        return false;
    }
    print.dbg("max packet size for ipv%d set to %d bytes", order.family == AF_INET ? 4 : 6,
              parameters_.mtu - overheadOf(order.family));
    if (!place->second.start(parameters_.taskScheduler, rxPriority_)) {
        listeners_.erase(place);
        print.err("RX process creation failed!");
        return false;
    }
    print.inf("Created new RX process [PID %d]", place->second.euId());
    return true;
}

void Task::remove(Listeners::iterator listener)
{
    listener->second.stop();
    print.dbg("received UDPCP_REMOVE_LISTEN_SOCKET_RESP_MSG, RX processID %d is terminated",
              listener->second.euId());
    transmitter_.forgetSocket(listener->first);
    listeners_.erase(listener);
}

void Task::obey(RemoveSocket& order)
{
    if (const auto found = listeners_.find(order.socket); found != listeners_.end())
        remove(found);
    else if (listeners_.empty())
        print.err("We do not have a client nor listening sockets, cannot remove socket");
    else
        print.err("RX pid not found with the socketID");
    order.handedOver.reset();
    order.done.set_value();
}

void Task::obey(const SocketFailed& report)
{
    const auto found = listeners_.find(report.socket);
    if (found == listeners_.end() || found->second.euId() != report.listener)
        return print.err("error, corresponding RX item entry not found");
    remove(found);
    print.wrn("RX item (PID %d) removed due to error", report.listener);
}

void Task::obey(Terminate& order)
{
    print.dbg("Termination request received from [PID=%d], our creator is [PID=%d]", order.requester,
              creator_);
    while (!listeners_.empty())
        remove(listeners_.begin());
    isOver_ = true;
    order.done.set_value();
}

} // namespace AaSysComGw::Udpcp
