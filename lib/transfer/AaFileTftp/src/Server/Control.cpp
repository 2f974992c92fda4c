// The server's control task. It receives all requests, refuses invalid ones and starts a task for each of the
// others. It transfers no data and never waits for a client.
#include "AaDescriptor.h"
#include "AaRarely.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Settings.h"
#include "Tasks.h"

namespace tftp {
namespace {

constexpr char loop[] = "aaFileTftpServerWaitMsg";

struct Datagram {
    // Points into the buffer of Control, so it holds only until the next receive().
    Packet packet;
    Address sender;
    Address local; // its port is 0
};

bool isInternal(u32 host)
{
    static constexpr u32 subnet = 192 << 8 | 168;
    return host == INADDR_LOOPBACK || host >> 16 == subnet;
}

// Returns the destination address of the datagram, or nothing if it must not be served.
std::optional<u32> destinationOf(msghdr& message, u32 boundHost)
{
    static constexpr u8 broadcastOctet = 255;
    const cmsghdr* record = CMSG_FIRSTHDR(&message);
    if (!record)
        return boundHost;
    if (record->cmsg_level != IPPROTO_IP || record->cmsg_type != IP_PKTINFO) {
        print.dbg("%s(): Discarding TFTP packet (cmsg_level = %d, cmsg_type = %d)", loop, record->cmsg_level,
                  record->cmsg_type);
        return std::nullopt;
    }
    const u32 host = ntohl(aaLoad<in_pktinfo>(CMSG_DATA(record)).ipi_addr.s_addr);
    if (u8(host) == broadcastOctet) {
        print.wrn("%s(): Discarding TFTP packet sent to broadcast address, not supported", loop);
        return std::nullopt;
    }
    TFTP_TRACE("%s(): use destination IP-Adr. %s from packet for dynamic socket", loop,
               Address{host}.text().c_str());
    return host;
}

// Handles one datagram after the other in a single thread: receive() filters it, handle() chooses
// by the opcode, and the transfer itself goes to a task of its own. As only one datagram is in
// work at a time, one buffer is enough.
class Control {
public:
    explicit Control(Address address) : address_(address) {}

    // Returns only if no socket can be created.
    void run()
    {
        // Another program may still have the port, perhaps a daemon that is ending, and the board may get the
        // address later.
        while (!open())
            if (errno == EADDRINUSE || errno == EADDRNOTAVAIL)
                AaSysTimeSleep(2, EAaSysTimeScale_Seconds);
            else
                return;
        for (;;)
            if (const std::optional datagram = receive())
                handle(*datagram);
    }

private:
    bool open();
    std::optional<Datagram> receive();
    void handle(const Datagram& datagram);
    void handleRequest(const Datagram& datagram);
    bool meetsOngoingTransfer(const Transfer& requested);
    void handleError(const Datagram& datagram);
    bool send(const std::string& packet, Address receiver) const;
    void refuse(Address client, Error error) const { send(makeError(error), client); }

    Address address_;
    AaDescriptor socket_;
    AaRarely failures_; // failed binds
    // These are 516 bytes. recvmsg() cuts a longer datagram to this size, so the length it returns
    // never exceeds the buffer.
    u8 buffer_[controlPacketSize];
    Table table_;
};

// Each attempt starts with a new socket, since run() may call this many times. IP_PKTINFO is
// switched on before bind(), so that even the first datagram brings its destination address. The
// result is true only if all three calls succeed; otherwise run() looks at errno to choose between
// another attempt and the end of the server.
bool Control::open()
{
    const int on = 1;
    const sockaddr_in native = address_.native();
    socket_.reset(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!socket_)
        print.err("%s(): socket creation failed! (errno = %d: %m)", loop, errno);
    else if (setsockopt(socket_.get(), IPPROTO_IP, IP_PKTINFO, &on, sizeof on))
        print.err("%s(): failed to set DST address socket option! (errno = %d: %m)", loop, errno);
    else if (bind(socket_.get(), reinterpret_cast<const sockaddr*>(&native), sizeof native) == 0)
        return true;
    else if (failures_.count(600 * aaSecond))
        print.err("%s(): bind failed! (errno = %d: %m)", loop, errno);
    return false;
}

// Tries only once, so that an unreachable client does not delay the others.
bool Control::send(const std::string& packet, Address receiver) const
{
    const sockaddr_in native = receiver.native();
    if (sendto(socket_.get(), packet.data(), packet.size(), MSG_DONTWAIT,
               reinterpret_cast<const sockaddr*>(&native), sizeof native) >= 0)
        return true;
    print.dbg("%s(): sendto() failed! (errno = %d: %m)", loop, errno);
    return false;
}

// Waits for a datagram and returns it if its destination, its sender and its length pass the
// checks, in this order. If nothing is returned, the caller just calls again.
std::optional<Datagram> Control::receive()
{
    static constexpr u32 pauseMs = 500;
    sockaddr_in native;
    iovec room{buffer_, sizeof buffer_};
    // CMSG_FIRSTHDR() finds a cmsghdr right at the start of this array, which therefore needs the
    // alignment of that type. The space is enough for one IP_PKTINFO record.
    alignas(cmsghdr) u8 records[CMSG_SPACE(sizeof(in_pktinfo))];
    msghdr message{.msg_name = &native,
                   .msg_namelen = sizeof native,
                   .msg_iov = &room,
                   .msg_iovlen = 1,
                   .msg_control = records,
                   .msg_controllen = sizeof records};
    const ssize_t length = recvmsg(socket_.get(), &message, 0);
    if (length < 0) {
        // A signal is no failure, so the wait resumes at once. After other errors, the pause keeps
        // a lasting one from making run() spin.
        if (errno != EINTR)
            AaSysTimeSleep(pauseMs, EAaSysTimeScale_Milliseconds);
        return std::nullopt;
    }
    print.dbg("%s(): Received TFTP packet with length %d", loop, int(length));
    const Address sender = Address::of(native);
    const std::optional destination = destinationOf(message, address_.host);
    if (!destination)
        return std::nullopt;
    // A foreign sender gets no answer at all. The length matters because a datagram may even be
    // empty, while opcode() reads two bytes without a check.
    if (!isInternal(sender.host))
        print.wrn("%s(): Discarding TFTP packet from %s (not in bts internal subnet)", loop,
                  sender.text().c_str());
    else if (length < opcodeSize)
        print.wrn(
            "%s(): Discarding TFTP packet from %s (with %d bytes too small; must be at least 2 bytes long)",
            loop, sender.text().c_str(), int(length));
    else
        return Datagram{{std::span(buffer_, size_t(length))}, sender, {*destination}};
    return std::nullopt;
}

// The packet has at least its opcode here. DATA, ACK, OACK and unknown opcodes make no sense on
// this port, so they are answered with an ERROR. A received ERROR gets no ERROR in return, which
// keeps two peers from answering each other forever.
void Control::handle(const Datagram& datagram)
{
    const Opcode opcode = datagram.packet.opcode();
    if (opcode == Opcode::Rrq || opcode == Opcode::Wrq)
        return handleRequest(datagram);
    if (opcode == Opcode::Error)
        return handleError(datagram);
    TFTP_TRACE("%s(): Received invalid request (opcode %d) from %s", loop, int(opcode),
               datagram.sender.text().c_str());
    refuse(datagram.sender, Error::IllegalOp);
}

// Returns whether the client already has a transfer. A repeated request is ignored, and a different one gets
// an ERROR.
bool Control::meetsOngoingTransfer(const Transfer& requested)
{
    static constexpr char function[] = "AaFileTftpLookupTransfer";
    const std::shared_ptr ongoing = table_.find(requested.client);
    if (!ongoing)
        return false;
    const bool isSameFile = ongoing->fileName == requested.fileName;
    if (isSameFile)
        print.inf("%s(): ongoing TFTP %s for %s", function, ongoing->kind(), requested.client.text().c_str());
    else
        print.inf("%s(): ongoing TFTP %s for %s for different file (%s in progress, %s is requested)",
                  function, ongoing->kind(), requested.client.text().c_str(), ongoing->fileName.c_str(),
                  requested.fileName.c_str());
    // The same request for the same file is met with silence, as its task already serves it. If
    // the client asks for another file, or wants to write the file that it is reading, it gets the
    // ERROR.
    if (!isSameFile || ongoing->request != requested.request)
        refuse(requested.client, Error::Undefined);
    return true;
}

// A repeated request is caught first, so it isn't judged again. The table comes after the checks,
// so that a request they refuse takes no entry. Until startTask(), only the local pointer keeps
// the transfer alive, since the table holds weak references. If no task starts, the entry expires
// by itself.
void Control::handleRequest(const Datagram& datagram)
{
    static constexpr size_t longestName = 239;
    const auto& [packet, client, local] = datagram;
    const bool reads = packet.opcode() == Opcode::Rrq;
    const char* function = reads ? "aaFileTftpServerHandleReadRequest" : "aaFileTftpServerHandleWriteRequest";
    // The name is copied out of buffer_, as the task uses it while further datagrams arrive.
    // blockSize keeps its default until the request has passed the checks.
    const auto transfer = std::make_shared<Transfer>(packet.opcode(), client, packet.fileName(), local);
    const std::string& name = transfer->fileName;
    TFTP_TRACE("%s(): Received %s for %s from %s", function, reads ? "RRQ" : "WRQ", name.c_str(),
               client.text().c_str());
    if (meetsOngoingTransfer(*transfer))
        return;
    if (!isOnWhitelist(packet.opcode(), client.host, name)) {
        TFTP_TRACE("%s(): Address %s not on whitelist.", function, Address{client.host}.text().c_str());
        return refuse(client, Error::AccessViolation);
    }
    if (aaTransferLeavesVolume(name)) {
        print.wrn("%s(): file name %s from %s leaves its volume!", function, name.c_str(),
                  client.text().c_str());
        return refuse(client, Error::AccessViolation);
    }
    if (name.size() > longestName)
        return print.err("%s(): Incoming file name is too long!",
                         reads ? "AaFileTftpCreateSendTask" : "AaFileTftpCreateReceiveFileTask");
    transfer->blockSize = aaFileTftpServerGetBlockSize(packet, client);
    if (!table_.add(transfer))
        return refuse(client, Error::Undefined);
    TFTP_TRACE("%s(): start %s task (address %s for dynamic socket, priority %d)", function,
               reads ? "send" : "receive", local.text().c_str(), int(taskPriority));
    startTask(transfer);
}

// A client sends its ERROR here if it gives up before it knows the port of its task.
void Control::handleError(const Datagram& datagram)
{
    static constexpr char function[] = "AaFileTftpLookupCancelTransfer";
    const std::shared_ptr transfer = table_.find(datagram.sender);
    // Only a download can be cancelled here. For an upload or an unknown client, the ERROR is just
    // logged.
    const bool cancels = transfer && transfer->request == Opcode::Rrq;
    const std::string sender = datagram.sender.text();
    if (transfer)
        TFTP_TRACE("%s(): found ongoing TFTP transfer for %s (file %s) in lookup table",
                   "AaFileTftpLookupGetTransferType", sender.c_str(), transfer->fileName.c_str());
    else
        TFTP_TRACE("%s(): no ongoing TFTP transfer for %s found in lookup table",
                   "AaFileTftpLookupGetTransferType", sender.c_str());
    TFTP_TRACE("%s(): Received ERROR packet from %s (%s)", "aaFileTftpServerHandleErrorPacket",
               sender.c_str(),
               cancels ? "Cancel flag will be set for ongoing transfer task" : "will be ignored");
    if (!cancels)
        return;
    TFTP_TRACE("%s(): set cancel flag for ongoing TFTP transfer task for %s (file %s) in lookup table",
               function, sender.c_str(), transfer->fileName.c_str());
    transfer->isCancelled = true; // a task that has no port yet checks this when it has one
    // The order is essential: here the flag is set before the port is read, while the task sets
    // its port before it reads the flag. So at least one side sees the other's value, and no
    // cancellation is lost in between.
    const Address task{transfer->local.host, transfer->taskPort};
    if (!task.port)
        return print.dbg("%s(): no close request sent (sending task port is 0)", function);
    // A port other than 0 proves that taskEu is set, since the task stores it first. With the
    // higher priority, the task can react sooner to the close request.
    AaProEuSetPri(transfer->taskEu, controlPriority);
    print.dbg("%s(): prio of server task %u was changed to %u", function, transfer->taskEu.load(),
              controlPriority);
    if (send(makeCloseRequest(), task))
        TFTP_TRACE("%s(): sent close request to %s (close)", function, task.text().c_str());
    else
        print.wrn("%s(): sending close request to %s failed!", function, task.text().c_str());
}

u32 aaTFTPTask(void*)
{
    // The address is settled before the wait for the IP stack, and an invalid address tag ends the
    // task without a server.
    const std::optional address = publishServerAddress();
    if (!address)
        return 0;
    print.inf("%s(): waiting for IP stack", "aaFileTftpWaitForIpStackOnline");
    aaTransferAwaitTag<u32, aaTagNetStackIpOnline>(print, "aaFileTftpIpStackOnlineListener");
    print.inf("%s(): IP stack is running", "aaFileTftpWaitForIpStackOnline");
    Control(*address).run();
    return print.fail(0, "%s(): TFTP server was shut down!", "aaFileTftpServerLoop");
}

} // namespace
} // namespace tftp

i32 AaFileTftpInit(void)
{
    using namespace tftp;
    static constexpr u32 stackSize = 4092;
    static constexpr i32 niceness = 10;
    print.inf("%s(): start control task (priority %d)", __func__, int(controlPriority));
    EAaProEuSchedulingPolicy policy = EAaProEuSchedulingPolicy_RealTime;
    AaProEeGetDefaultSchedulingPolicy(&policy);
    TAaProEuId eu;
    // The result 0 means only that the task has been created. Whether the server gets its socket
    // turns out later, in that task.
    return AaProEuCreateAndStartWithPolicy(&eu, "AaTFTPTask", aaTFTPTask, stackSize, policy, controlPriority,
                                           niceness, nullptr, 0, false)
               ? -1
               : 0;
}
