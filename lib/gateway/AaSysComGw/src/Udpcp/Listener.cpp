#include "Listener.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "AaSysCom.h"
#include "Task.h"
#include "Udp/Datagrams.h"
#include "UdpcpPrint.h"

namespace AaSysComGw::Udpcp {

bool awaitInput(std::span<pollfd> descriptors, std::optional<u64> until)
{
    for (pollfd& each : descriptors)
        each = {each.fd, POLLIN};
    const timespec rest = aaTimespec(until ? *until - std::min(*until, aaNow()) : 0);
    return ppoll(descriptors.data(), descriptors.size(), until ? &rest : nullptr, nullptr) >= 0 ||
           errno == EINTR;
}

Listener::Listener(Task& task, int socket, int family, std::shared_ptr<Client> client, u32 discardTimeoutMs)
    : task_(task), socket_(socket), family_(family), client_(std::move(client)),
      reassembly_(socket, *client_, discardTimeoutMs)
{
}

bool Listener::start(u32 policy, u32 priority)
{
    constexpr u32 stackSize = 2048;
    sockaddr_storage local{};
    if (socklen_t length = sizeof local; getsockname(socket_, Common::asSockaddr(local), &length) != 0)
        print.err("Could not get port information for socket, getsockname() failed");
    const std::string name = aaFormat("udpcp_RX_%hu", Endpoint(local).port);
    return stop_ && AaSysComEuCreateAndStartExternalJoin(&euId_, name.c_str(), udpcp_rcv_process, stackSize,
                                                         policy, priority, 0, this, 0) == 0;
}

void Listener::stop()
{
    stop_.post({});
    AaProEuWaitForEu(euId_, 0);
}

u32 Listener::udpcp_rcv_process(void* argument)
{
    Listener& self = *static_cast<Listener*>(argument);
    rxPrint.dbg("UDPCP_ADD_LISTEN_SOCKET_MSG received: udpcpTaskPid = 0x%x, clientApplPid = 0x%x",
                self.task_.euId(), self.client_->euId);
    const int error = self.serve();
    if (!error) {
        rxPrint.inf("RX process [PID %d] terminated", AaProEuCurrent());
        return 0;
    }
    rxPrint.err("Error, socket descriptor %d is possibly no longer valid, errno=%d !!!", self.socket_, error);
    self.task_.reportFailedSocket(self.socket_);
    rxPrint.err("Listened socketID is INVALID due to errno %i", error);
    rxPrint.err("RX process [PID %d] terminated abnormally", AaProEuCurrent());
    return 1;
}

int Listener::serve()
{
    DatagramReader reader;
    pollfd watched[] = {{socket_}, {stop_.descriptor()}};
    const auto& [input, stop] = watched;
    while (awaitInput(watched, reassembly_.discardOverdue(aaNow()))) {
        if (stop.revents)
            return 0;
        if (!input.revents)
            continue;
        const auto datagrams = reader.read(socket_);
        if (!datagrams)
            break;
        const u64 now = aaNow();
        for (DatagramReader::Datagram& datagram : *datagrams)
            handlePacket(datagram.sender, datagram.data(), now);
    }
    return errno;
}

void Listener::handlePacket(const sockaddr_storage& sender, std::span<u8> packet, u64 now)
{
    if (!isIntact(packet))
        return;
    const Header header = Header::load(packet.data());
    if (header.type() == PacketType::Data) {
        reassembly_.handleDataPacket(header, sender, packet.subspan(sizeof header), now);
    } else if (header.type() != PacketType::Ack) {
        rxPrint(refusal(Wrn), "UDPCP_RX: Unknown messagetype received");
    } else if (isValidAck(header, packet.size())) {
        rxPrint.dbg("Received ACK packet messageID[%d] fragment number[%d]", header.messageId,
                    header.fragmentNumber);
        if (!task_.passAck({socket_, sender, header.messageId, header.fragmentNumber}))
            rxPrint.err("Msg buffer allocation failed, received ACK to MsgId %d fn %d will be discarded",
                        header.messageId, header.fragmentNumber);
    }
}

} // namespace AaSysComGw::Udpcp
