// Receives the lines of other nodes' logging services: SysCom messages on a socket of the kernel's SysCom,
// and packets of lines on a UDP port. Both are open to the network, so nothing that arrives may end the
// reception.
#include "Receivers.h"
#include "AaSysComPoolRoom.h"
#include "AaDescriptor.h"
#include "AaConfigRad.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaRarely.h"
#include "AaSysCom.h"
#include "AaSysComImpostor.h"
#include "AaSysComInternal.h"
#include "AaSysComMsg.h"
#include "AaTagValues.h"
#include "AaWire.h"
#include "Devices/CompressedDevices.h"
#include "SelfPrint.h"
#include "Service/ForeignPrints.h"
#include "SysComNet.h"
#include "Output/ActiveDevices.h"
#include <atomic>
#include <cerrno>
#include <netinet/in.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

using namespace aaSysLog::devices;

namespace {

constexpr char threadName[] = "PrintDumpReceiver";
constexpr u32 largestDatagram = 65408, headerSize = 16;
constexpr int pauseMs = 1000; // before the next try after a failure

// The flag decides whether to stop; the event only wakes a waiting poll. Nobody reads the event,
// so it stays ready once written and ends later waits as well.
int stopEvent = -1;
std::atomic<bool> stopDumpReceiver{false};

// Any result but GoOn leaves the inner loop of receive. After Failed, the outer loop builds a new
// receiver; after Stop, it finds the flag set and ends.
enum Result { GoOn = 0, Stop = 1, Failed = 2 }; // Failed: the sockets must be opened again

// Lives as long as its two sockets are usable. Nothing in it repairs a socket: after a failure,
// receive destroys the object and builds another.
class PrintDumpReceiver {
public:
    explicit PrintDumpReceiver(CSyslogService& service) : service_(service) {}

    // One of the two is enough to go on, so losing one way of reception doesn't end the other.
    bool hasSocket() const { return sysCom_ || udp_; }

    // Waits for one datagram and handles it.
    Result receiveMessage()
    {
        constexpr char name[] = "receiveMessage";
        // While the port is taken, each call tries to bind again, and poll waits no longer than a
        // second so that the next try comes even without traffic. Once bound, the bind is skipped
        // and the wait has no limit.
        const int ready = poll(polled_, std::size(polled_), isUdpBound_ || bindToUdpSocket() ? -1 : pauseMs);
        // An interrupted wait is no failure. ready is then negative, the tests for packets don't
        // apply, and the result is GoOn.
        if (ready < 0 && errno != EINTR) {
            selfPrint(Err, "%s: poll failed! errno = %d", name, errno);
            return Failed;
        }
        if (stopDumpReceiver) {
            selfPrint(Inf, "%s: Closing PrintDumpReceiver", name);
            return Stop;
        }
        // Handles one packet per call. If UDP is ready as well, its packet stays in the socket and
        // the next poll reports it.
        if (ready > 0 && polled_[sysComIndex].revents)
            return handleSysComPacket();
        if (ready > 0 && polled_[udpIndex].revents)
            handleUdpPacket();
        return GoOn;
    }

private:
    enum { sysComIndex, udpIndex };

    static AaDescriptor openSysComSocket()
    {
        AaDescriptor fd(SysComNetSocket(SOCK_DGRAM | SOCK_CLOEXEC));
        if (!fd) {
            selfPrint(Err, "%s: Failed to create syscom socket, errno = %d", "createSocket", errno);
            return {};
        }
        int size = int(AaConfigRadGetValue(radSocketRxBufferSize)), on = 1;
        // This option may exceed the system's limit for receive buffers, but needs a privilege. An
        // option that can't be set is only reported, and the socket is used without it.
        setOption(fd.get(), SOL_SOCKET, SO_RCVBUFFORCE, size);
        setOption(fd.get(), AaPEXO_syscom_af(), AaPEXO_syscom_so_recv_fullhdr(), on);
        const SSysComNetAddress own{u16(AaPEXO_syscom_af()), AaSysComGetOwnNid(), AASYSLOG_CPID, {}};
        if (SysComNetBind(fd.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) == 0) {
            selfPrint(Inf, "%s: Successfully bound to nid = 0x%X, sic = 0x%X", "bindToSysComSocket",
                      own.nodeId, own.cpid);
            return fd;
        }
        selfPrint(Err, "%s: Binding to nid = 0x%X, sic = 0x%X failed, errno = %d!", "bindToSysComSocket",
                  own.nodeId, own.cpid, errno);
        return {};
    }

    static AaDescriptor openUdpSocket()
    {
        AaDescriptor fd(socket(AF_INET6, SOCK_DGRAM | SOCK_CLOEXEC, 0));
        if (!fd)
            selfPrint(Err, "%s: Failed to create udp socket, errno = %d", "createSocket", errno);
        return fd;
    }

    // Fails while another process of the machine has the port.
    bool bindToUdpSocket()
    {
        // Static, so that it outlives a single receiver. Otherwise each new receiver would start
        // afresh in reporting a port that stays taken.
        static AaRarely failures;
        sockaddr_in6 any{};
        any.sin6_family = AF_INET6;
        any.sin6_port = htons(aaSyslogDumpPort);
        isUdpBound_ = bind(udp_.get(), reinterpret_cast<sockaddr*>(&any), sizeof any) == 0;
        if (isUdpBound_)
            selfPrint(Inf, "%s: Successfully bound to port = %d", __func__, aaSyslogDumpPort);
        else if (failures.count(600 * aaSecond))
            selfPrint(Err, "%s: Binding to port = %d failed, errno = %d!", __func__, aaSyslogDumpPort, errno);
        return isUdpBound_;
    }

    static void setOption(int fd, int level, int option, int value)
    {
        if (SysComNetSetSockOpt(fd, level, option, &value, sizeof value) == 0)
            selfPrint(Dbg, "%s: Successfully set option %d option", "setOption", option);
        else
            selfPrint(Err, "%s: Failed to set option %d, errno = %d", "setOption", option, errno);
    }

    Result handleSysComPacket()
    {
        constexpr char name[] = "handleSysComPacket";
        const ssize_t size = recv(sysCom_.get(), buffer_.get(), largestDatagram, MSG_DONTWAIT);
        // Must come before aaMsg reads anything, because a shorter packet has no complete header
        // and the buffer may still hold bytes of an earlier one.
        if (size < ssize_t(headerSize)) {
            selfPrint(Wrn, "%s: received corrupted packet! packetSize=%i less than header size", name,
                      int(size));
            return size < 0 ? Failed : GoOn; // a bad datagram must not end the reception
        }
        // The handlers trust the length in the message. If it said 200 in a packet of 100 bytes,
        // they would read 100 bytes that didn't arrive with it.
        if (const u32 total = aaMsg::length(buffer_.get()); total != u32(size))
            selfPrint(Wrn, "%s: received corrupted packet! packetSize=%i msgSize=%u", name, int(size), total);
        else
            handleMessage();
        return GoOn;
    }

    // Takes its sizes from the message itself, so it may only be called after handleSysComPacket
    // has compared them with what arrived.
    void handleMessage()
    {
        const void* message = buffer_.get();
        const char* payload = buffer_.get() + headerSize;
        const u32 length = aaMsg::payloadSize(message);
        switch (aaMsg::id(message)) {
        case AASYSLOG_PRINT_DUMP_IND_MSG: {
            ServiceLock lock;
            aaSyslogHandlePrintDump(service_, payload, length, aaMsg::sender(message), "handlePrintDumpInd:");
            break;
        }
        case AASYSLOG_PRINT_LZ4_DUMP_IND_MSG:
            handlePrintLz4DumpInd(payload, length);
            break;
        default:
            selfPrint(Inf, "%s: Got message from socket, msgId=0x%X, sender=0x%X, receiver=0x%X",
                      "routeMessage", aaMsg::id(message), aaMsg::sender(message), aaMsg::receiver(message));
            // A message for someone else is passed on as a copy, since buffer_ is needed for the
            // next packet. If it isn't admitted, it is dropped.
            if (void* copy = admitted())
                AaSysComMsgSendWithSocketFiltering(&copy);
        }
    }

    // Null if the message must not be passed on. Both tests look at the received bytes in buffer_,
    // so a refused message takes no room in the pool.
    void* admitted() const
    {
        const u32 size = aaMsg::length(buffer_.get());
        return !aaSysComIsImpostor(buffer_.get(), AASYSLOG_CPID) &&
                       aaSysComPoolHasRoomFor(buffer_.get(), size, AASYSLOG_CPID)
                   ? aaSysComAdmitCopy(buffer_.get(), size, AASYSLOG_CPID)
                   : nullptr;
    }

    // Forwards these packets unchanged.
    void handlePrintLz4DumpInd(const char* payload, u32 length)
    {
        constexpr char name[] = "handlePrintLz4DumpInd";
        ServiceLock lock;
        // The master hands only the payload to its device, as the packet leaves by UDP there.
        // Another node keeps the whole message and sends a copy of it to the target of its own
        // SysCom device.
        if (IsMasterNode()) {
            if (Device* device = Manager::getDeviceByVariant(EVariant_CompressedUdp))
                static_cast<DeviceCompressedUdp*>(device)->writeCompressedPacket({payload, length});
            else
                selfPrint(Err, "%s: on master - udp lz4 device not found", name);
            return;
        }
        // Null both when there is no such device and when it is of another type.
        auto* device = dynamic_cast<DeviceSic*>(Manager::getDeviceByVariant(EVariant_CompressedSic));
        if (!device) {
            selfPrint(Err, "%s: on slave - sic lz4 device not found", name);
        } else if (void* message = admitted()) {
            AaSysComMsgSetReceiver(&message, device->getTargetSicAddress());
            AaSysComMsgSend(&message);
        }
    }

    void handleUdpPacket()
    {
        sockaddr_in6 sender{};
        socklen_t length = sizeof sender;
        // The socket itself blocks, so MSG_DONTWAIT is what keeps a packet that vanished after
        // poll from holding up the thread. An empty or failed read is dropped, and the caller
        // polls again.
        const ssize_t size = recvfrom(udp_.get(), buffer_.get(), largestDatagram, MSG_DONTWAIT,
                                      reinterpret_cast<sockaddr*>(&sender), &length);
        if (size <= 0)
            return;
        ServiceLock lock;
        auto* output = dynamic_cast<DeviceUdp*>(Manager::getDeviceByVariant(EVariant_Udp));
        aaSyslogWriteForeignLines(service_, buffer_.get(), u32(size),
                                  output && output->leadsToReceiverOf(sender) ? output : nullptr);
    }

    CSyslogService& service_;
    // Not initialised, as recv fills it before it is read. It is reused for every packet, so a
    // packet must be dealt with before the next one is received.
    std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(largestDatagram);
    AaDescriptor sysCom_ = openSysComSocket(), udp_ = openUdpSocket();
    bool isUdpBound_ = false;
    // Has to stay below the sockets, because members are initialised in the order of their
    // declaration and this one copies the descriptors. The first two entries follow sysComIndex
    // and udpIndex; the third only serves to wake poll.
    pollfd polled_[3]{{sysCom_.get(), POLLIN, 0}, {udp_.get(), POLLIN, 0}, {stopEvent, POLLIN, 0}};
};

void pauseBeforeRetry() // returns at once when stopped
{
    pollfd stop{stopEvent, POLLIN, 0};
    poll(&stop, 1, pauseMs);
}

// The body of the thread. Each round of the outer loop is a fresh start with new sockets; if
// neither can be created, the thread ends for good.
u32 receive(void* argument)
{
    selfPrint(Inf, "%s: IN receiver thread!", threadName);
    while (!stopDumpReceiver) {
        PrintDumpReceiver receiver(*static_cast<CSyslogService*>(argument));
        if (!receiver.hasSocket())
            break;
        while (receiver.receiveMessage() == GoOn) {
        }
        // The old receiver still exists during the pause. Its sockets are closed at the end of the
        // round, before the next round opens new ones.
        pauseBeforeRetry();
    }
    selfPrint(Inf, "%s: OUT!", threadName);
    return 0;
}

// Without the tag the value stays 0, the normal niceness. A negative niceness comes as a large
// unsigned number: 4294967291 is returned as -5.
i32 configuredNiceness()
{
    constexpr char name[] = "CSyslogServiceThread", tag[] = SYSLOG_TAG("thread.nice.level");
    u32 value = 0;
    if (AaConfigTagGetU32(tag, &value) == EAaConfigRet_Ok)
        selfPrint(Inf, "%s: Setting PrintDumpReceiver niceness to %d", name, value);
    else
        selfPrint(Inf, "%s: Failed to read config tag %s - setting PrintDumpReceiver niceness to %d", name,
                  tag, value);
    return i32(value);
}

} // namespace

void aaSyslogDumpReceiverStart(CSyslogService* service)
{
    constexpr char name[] = "CSyslogServiceThread";
    // Must exist before the thread does, because each receiver copies the descriptor into its poll
    // list when it is built.
    stopEvent = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    const i32 niceness = configuredNiceness();
    selfPrint(Inf, "%s: Starting PrintDumpReceiver on nid: 0x%X", name, AaSysComGetOwnNid());
    TAaProEuId eu;
    if (u32 result =
            AaProEuCreateAndStartWithPolicy(&eu, threadName, receive, 2048000,
                                            EAaProEuSchedulingPolicy_Background, 9, niceness, service, 0, 0))
        selfPrint(Err, "%s: AaProEuCreateAndStart returned=%d Syslog is not operational!", name, result);
}

// Sets the flag first, so that the poll woken by the event finds it. It doesn't wait for the
// thread, which may still be handling a packet when this returns.
void aaSyslogDumpReceiverStop()
{
    stopDumpReceiver = true;
    if (stopEvent >= 0)
        eventfd_write(stopEvent, 1);
}
