#include "AaFormat.h"
#include "AaPEXO.h"
#include "AaSysComInternal.h"
#include "AaSysComPoolRoom.h"
#include "AaSysComServer.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "CBipBuffer.h"
#include "SocketHandler.h"
#include "SysComNet.h"
#include <poll.h>

namespace testPort {
namespace {
constexpr char step[] = "TPConnection";
constexpr u32 bufferHeader = 32;

constinit thread_local void* bufferOfWriter = nullptr;
} // namespace

Connection::Connection(Setup setup, AaDescriptor socket)
    : setup_(std::move(setup)), print_(setup_.ofServer ? serverPrint : clientPrint),
      label_(aaFormat("%s, 0x%X", setup_.name.c_str(), setup_.cpid)), socket_(std::move(socket))
{
    figures_.bufferSize = bufferSize();
    const u32 total = figures_.bufferSize + bufferHeader;
    buffer_.reset(new u8[total]);
    CBipBuffer_Construct(buffer_.get(), total);
    print_.inf("%s(): %s: Bip buffer = %d Bytes constructed ", step, label_.c_str(), i32(total));
}

u32 Connection::bufferSize() const
{
    constexpr u32 least = 128000, mostByTag = 512000, mostByApi = 2048000, leastByRad = 0x20000,
                  mostByRad = 0x500000;
    const char* label = label_.c_str();
    print_.dbg("%s(): %s: Calculating bufferSize!", step, label);
    if (const u32 wanted =
            setup_.ofServer ? AaConfigRadGetValue(aaRadKey("AaTestPortServerBipBufferSize")) : 0) {
        const u32 size = std::clamp(wanted, leastByRad, mostByRad);
        print_.inf("%s(): %s:AaTestPort Server bip buffer size set by RAD flag = %u !", step, label, size);
        return size;
    }
    const u32 byApi = setup_.apiBufferSize, most = byApi ? mostByApi : mostByTag;
    constexpr const char* tag = aaTagTestPortBufferSize;
    const auto byTag = aaTagU32(tag);
    const u32 wanted = byApi ? byApi : byTag.value_or(least);
    if (byApi)
        print_.dbg("%s(): %s: bufferSize (%d) set by API", step, label, i32(wanted));
    else if (byTag)
        print_.dbg("%s(): %s: bufferSize (%d) set by tag (%s)", step, label, i32(wanted), tag);
    else
        print_.dbg("%s(): %s: bufferSize (%d) set to default", step, label, i32(wanted));
    if (wanted > most)
        print_.inf(
            "%s(): %s: tmpBufferSize has value (%d) greater than max value (%d). Buffer size set to max%s",
            step, label, i32(wanted), i32(most), byApi ? " available for Api" : ".");
    if (wanted < least)
        print_.inf(
            "%s(): %s: tmpBufferSize has value (%d) lower than min value (%d). Buffer size set to min.", step,
            label, i32(wanted), i32(least));
    return std::clamp(wanted, least, most);
}

bool Connection::start()
{
    const auto name = [this](const char* role) {
        return aaFormat("%s_%s_0x%X", setup_.ofServer ? "AaTPS" : "AaTP", role, setup_.cpid);
    };
    const auto failed = [this](const char* handler, const char* gap = "") {
        print_.err("%s(): %s:%s%s%s Handler creation failed!", step, label_.c_str(), gap,
                   setup_.ofServer ? "AaTestPortServer " : "", handler);
        return false;
    };
    if (setup_.reset)
        setup_.reset();
    if (!endEvent_ || !dataEvent_)
        return failed("Socket", " ");
    outgoingHandler_ = startEu(name("TX"), setup_.txPriority, {.withQueue = true, .joined = true},
                               [this] { handleOutgoing(); });
    if (!outgoingHandler_ || !(privateCpid_ = AaSysComUserRegister(0, outgoingHandler_)))
        return failed("Outgoing");
    if (AaSysComUserRegister(setup_.cpid, outgoingHandler_) != setup_.cpid)
        print_.err("%s(): %s :CpId registration failed", step, setup_.name.c_str());
    if ((kernelSocket_ = openKernelSocket())) // optional: some nodes have no kernel sockets
        if (!(reader_ =
                  startEu(name("STX"), setup_.txPriority, {.joined = true}, [this] { readKernelSocket(); })))
            return failed("SrioOutgoing");
    socketHandler_ =
        startEu(name("RX"), setup_.rxPriority, {.joined = true}, [this] { SocketHandler(*this).run(); });
    return socketHandler_ || failed("Socket", " ");
}

void Connection::end()
{
    ending_ = true;
    endEvent_.set();
}

void Connection::close()
{
    constexpr u32 noLimit = 0, terminateMark = 0x0D1EDEAD;
    end();
    if (reader_)
        print_.inf("%s(): killing srio thread =%lu.", step, ulong(AaProEuGetSystemId(reader_)));
    for (const TAaProEuId eu : {socketHandler_, reader_})
        if (eu)
            AaProEuWaitForEu(eu, noLimit);
    if (reader_)
        print_.inf("%s(): %s: srio thread is killed properly.", step, label_.c_str());
    if (outgoingHandler_) {
        closing_ = true;
        if (!privateCpid_) // the start failed
            AaSysComUserRegister(setup_.cpid, outgoingHandler_);
        const TAaSysComSicad own =
            aaSysComAddress(privateCpid_ ? privateCpid_ : setup_.cpid, AASYSCOM_NODE_LOCAL);
        if (!AaMessage::with(TCPCONNECT_TERMINATE_IND_MSG, terminateMark, own).send(own))
            print_.err("%s(): %s : Sending TCPCONNECT_TERMINATE_IND_MSG failed!", step, label_.c_str());
        AaProEuWaitForEu(outgoingHandler_, noLimit);
    }
    print_.inf("%s(): %s: Terminating!", step, label_.c_str());
    if (setup_.reset)
        setup_.reset();
    kernelSocket_.reset();
    if (shutdown(socket_.get(), SHUT_RDWR)) { // needed because a child process may have inherited the socket
        if (setup_.ofServer)
            print_.wrn("%s(): %s: Socket is already shutdown!", step, label_.c_str());
        else
            print_.err("%s(): %s: shutdown, errno = %d \"%s\"", step, label_.c_str(), errno, strerror(errno));
    }
    socket_.reset();
}

void Connection::handleOutgoing()
{
    AaServer server([&](AaMessage& message) {
        print_.dbg("%s(): %s:received message from 0x%04x", step, label_.c_str(), message.sender());
        if (message.id() != TCPCONNECT_TERMINATE_IND_MSG)
            return write(message);
        if (closing_) {
            print_.dbg("%s(): %s: AaTestPort:Outgoing handler received terminate request", step,
                       label_.c_str());
            return server.stop();
        }
        print_.err("%s(): %s: received terminate request but sender 0x%04x is not expected 0x%04x, "
                   "terminating anyway", // it does not terminate: only close() ends this EU
                   step, label_.c_str(), message.sender(), aaSysComAddress(setup_.cpid, AASYSCOM_NODE_LOCAL));
    });
    print_.inf("%s(): thread created successfully", "TPOutgoingHandler");
    server.run();
    if (AaSysComUserQueryEuid(setup_.cpid) == AaProEuCurrent() &&
        !AaSysComUserRegister(setup_.cpid, setup_.phantom))
        print_.wrn("%s(): %s: %s registration failed!", step, label_.c_str(),
                   setup_.ofServer ? "Phantom" : "AaTestPort client phantom");
}

AaDescriptor Connection::openKernelSocket() const
{
    AaDescriptor socket(SysComNetSocket(SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket) {
        print_.err("%s(): Failed to create socket, errno = %d", step, errno);
        print_.err("%s(): syscom socket creation failed", step);
        return {};
    }
    const auto set = [&](int level, int option, int value) {
        if (SysComNetSetSockOpt(socket.get(), level, option, &value, sizeof value))
            print_(level == SOL_SOCKET ? EAaSysLogSeverityLevel_Inf : EAaSysLogSeverityLevel_Err,
                   "%s(): Failed to set option %d, errno = %d", step, option, errno);
    };
    set(SOL_SOCKET, SO_RCVBUFFORCE, int(AaConfigRadGetValue(aaRadKey("AaTestPortSysComSocketRxBufferSize"))));
    set(AaPEXO_syscom_af(), AaPEXO_syscom_so_recv_fullhdr(), 1);
    const SSysComNetAddress own{u16(AaPEXO_syscom_af()), AaSysComGetOwnNid(), setup_.cpid, {}};
    if (SysComNetBind(socket.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own)) {
        print_.err("%s(): Binding to nid = 0x%X, sic = 0x%X failed, errno = %d!", step, own.nodeId, own.cpid,
                   errno);
        print_.err("%s(): bindToSocket failed", step);
        return {};
    }
    print_.inf("%s(): Successfully bound to nid = 0x%X, sic = 0x%X", step, own.nodeId, own.cpid);
    return socket;
}

void Connection::readKernelSocket()
{
    std::vector<u8> bytes(aaSysComHeaderSize + aaSysComMaxPayload);
    print_.inf("%s(): thread created successfully", "TPSrioSocketOutgoingHandler");
    while (!ending_) {
        const ssize_t size = recv(kernelSocket_.get(), bytes.data(), bytes.size(), 0);
        if (size < 0) {
            if (errno != EAGAIN && errno != EINTR)
                print_.wrn("%s(): recv failed! errno = %d \"%s\"", step, errno, strerror(errno));
            awaitAny({kernelSocket_.get(), endEvent()}, forever);
        } else if (size < ssize_t(aaSysComHeaderSize)) {
            print_.wrn("%s(): received corrupted packet! packetSize=%zd less than header size", step, size);
        } else if (aaSysComPoolHasRoomFor(bytes.data(), size_t(size), setup_.cpid)) {
            if (AaMessage message{aaSysComAdmitCopy(bytes.data(), size_t(size), setup_.cpid)})
                write(message);
        }
    }
}

void Connection::write(AaMessage& message)
{
    constexpr u32 whole = ~0u, lossesPerPrint = 100;
    const u32 length = aaSysComHeaderSize + message.size();
    bool wake = false;
    u32 lost = 0;
    {
        const AaMutexLock lock(mutex_);
        bufferOfWriter = buffer_.get();
        const bool written = setup_.transmit(message);
        bufferOfWriter = nullptr;
        CBipBuffer_Commit(buffer_.get(), written ? whole : 0);
        if (written)
            wake = std::exchange(awaitsData_, false);
        else
            lost = ++figures_.lostMessages;
    }
    if (wake)
        dataEvent_.set();
    if (!lost)
        return print_.dbg("%s(): %s: Writing to BipBuffer (size=%d)...", step, label_.c_str(), i32(length));
    print_.dbg("%s(): %s: Stream parser generate failed, total lost messages = %d", step, label_.c_str(),
               i32(lost));
    if (lost % lossesPerPrint == 0)
        print_.inf("%s(): %s: Stream parser generate failed, %d messages has been lost", step, label_.c_str(),
                   i32(lost));
}

u8* Connection::reserve(u32 size)
{
    return bufferOfWriter ? CBipBuffer_Reserve(bufferOfWriter, size) : nullptr;
}

bool Connection::peerHasLeft() const
{
    pollfd polled{socket_.get(), POLLRDHUP, 0};
    return ending_ || poll(&polled, 1, 0) > 0;
}

Connection::Figures Connection::figures() const
{
    const AaMutexLock lock(mutex_);
    return figures_;
}
} // namespace testPort
