#include "SocketHandler.h"
#include "AaClock.h"
#include "CBipBuffer.h"
#include <poll.h>
#include <sys/socket.h>

namespace testPort {
namespace {
constexpr char step[] = "TPSocketHandler";
constexpr u32 dumpErrors = 1, dumpAll = 2; // values of the dump level
constexpr int refusalsPerWarning = 1000;   // each blocked millisecond counts as a refusal

int socketBufferSize(bool ofServer, u32 radKey)
{
    const u32 wanted = ofServer ? AaConfigRadGetValue(radKey) : 0;
    return wanted ? int(std::clamp(wanted, 8192u, 2097152u)) : 65536;
}
} // namespace

Connection::SocketHandler::SocketHandler(Connection& connection)
    : connection_(connection), setup_(connection.setup_), print_(connection.print_),
      label_(connection.label_.c_str()), socket_(connection.socket_.get()),
      dumpLevel_(AaConfigRadGetValue(print.featureId)),
      blockSize_(statisticsAreOn() ? statisticsBlockSize() : 0),
      inputSize_(std::min(connection.figures().bufferSize, 512000u)), input_(new u8[inputSize_])
{
    print_.inf("%s(): AaTestPort %sstatistics %s", step, setup_.ofServer ? "" : "Client ",
               blockSize_ ? "enabled" : "disabled by default");
    if (blockSize_) {
        const AaMutexLock lock(connection.mutex_);
        connection.figures_.sent = connection.figures_.received = noTransferYet;
    }
    if (!setup_.ofServer)
        return;
    sendSize_ =
        std::clamp(AaConfigRadGetValue(aaRadKey("AaTestPortServerSendPacketSize")), sendSize_, 131072u);
    print_.inf("%s(): %s: max packet size is set to: %d", step, label_, i32(sendSize_));
    loadPeriod_ = std::min(AaConfigRadGetValue(aaRadKey("AaTestPortServerPrintBipBufferLoadLevel")), 100000u);
    if (loadPeriod_)
        print_.inf("%s(): %s: PrintbipBufferLoadLevel is set to: %d", step, label_, i32(loadPeriod_));
}

void Connection::SocketHandler::run()
{
    setOptions();
    greet();
    for (u64 pass = 1; !connection_.ending_; ++pass) {
        const Output output = send();
        if (output == Output::Failed)
            break;
        const AaTcpSilence::Peer peer = look();
        if (peer == AaTcpSilence::Lost) {
            print_.wrn("%s(): %s: The peer does not answer any more", step, label_);
            break;
        }
        const bool blocked = output == Output::Blocked;
        pollfd polled[] = {{socket_, short(POLLIN | (blocked ? POLLOUT : 0)), 0},
                           {connection_.dataEvent_.get(), POLLIN, 0},
                           {connection_.endEvent(), POLLIN, 0}};
        const int milliseconds = output == Output::More                     ? 0
                                 : loadPeriod_                              ? 1
                                 : blocked || peer == AaTcpSilence::Awaited ? refusalsPerWarning
                                                                            : forever;
        const u64 since = blocked ? aaNow() : 0;
        if (poll(polled, std::size(polled), milliseconds) < 0 && errno != EINTR) {
            tellError("", "poll error");
            break;
        }
        if (blocked)
            countRefusals(since);
        if (polled[1].revents)
            connection_.dataEvent_.clear();
        if (polled[0].revents & ~POLLOUT && !receive())
            break;
        if (loadPeriod_ && pass % loadPeriod_ == 0)
            printLoad();
    }
    tellRefusals();
    print_.inf("%s(): %s: Terminating socket handler", step, label_);
    connection_.end();
}

void Connection::SocketHandler::setOptions() const
{
    struct Buffer {
        int option;
        u32 radKey;
        const char *direction, *ofServer, *ofClient;
    };
    constexpr Buffer buffers[] = {{SO_RCVBUF, aaRadKey("AaTestPortServerTcpSocketReadBufferSize"), "receive",
                                   "recive socket", "recive socket"},
                                  {SO_SNDBUF, aaRadKey("AaTestPortServerTcpSocketWriteBufferSize"), "send",
                                   "socket send", "send socket"}};
    for (const Buffer& buffer : buffers) {
        const int size = socketBufferSize(setup_.ofServer, buffer.radKey);
        const bool isSet = setOption(socket_, SOL_SOCKET, buffer.option, size);
        if (!setup_.ofServer) {
            if (!isSet)
                print_.inf("%s(): Can not set %s buffer to %d, errno = %d \"%s\"", step, buffer.ofClient,
                           size, errno, strerror(errno));
            continue;
        }
        if (!isSet)
            print_.inf("%s(): can not set %s buffer to %d, errno=%s", step, buffer.ofServer, size,
                       strerror(errno));
        int actual = 0;
        socklen_t length = sizeof actual;
        if (getsockopt(socket_, SOL_SOCKET, buffer.option, &actual, &length))
            print_.err("%s(): can not read socket %s buffer size, errno=%s", step, buffer.direction,
                       strerror(errno));
        else
            print_.inf("%s(): socket %s buffer size should be %d and is %d", step, buffer.direction, size,
                       actual);
    }
}

void Connection::SocketHandler::tellError(const char* side, const char* what) const
{
    const int error = errno;
    const char* quote = setup_.ofServer ? "'" : "\"";
    const char* equals = setup_.ofServer && *side ? "=" : " = ";
    print_.err("%s(): %s%s: %s, errno%s%d %s%s%s", step, side, label_, what, equals, error, quote,
               strerror(error), quote);
}

void Connection::SocketHandler::greet() const
{
    if (!setup_.ofServer || AaConfigRadGetValue(aaRadKey("AaTestPortServerConnInd")) != 1)
        return;
    u8 header[aaSysComHeaderSize];
    aaMsg::fill(header, AATESTPORT_SERVER_CONN_IND_MSG, 0, aaSysComAddress(setup_.cpid, AaSysComGetOwnNid()),
                0);
    const ssize_t sent = ::send(socket_, header, sizeof header, MSG_NOSIGNAL | MSG_DONTWAIT);
    print_.inf("%s(): 0x%X:AATESTPORT_SERVER_CONN_IND_MSG message sent(size = %zd), should be %d ", step,
               setup_.cpid, sent, int(sizeof header));
}

// Returns false at the end of the connection.
bool Connection::SocketHandler::receive()
{
    const char *side = setup_.ofServer ? "AaTPS " : "AaTPC ", *name = setup_.name.c_str();
    const u64 since = blockSize_ ? aaNow() : 0;
    const ssize_t size = recv(socket_, input_.get(), inputSize_, MSG_DONTWAIT);
    if (size < 0 && (errno == EAGAIN || errno == EINTR))
        return true;
    if (size < 0)
        tellError(side, "recv");
    if (size == 0)
        print_.inf("%s(): %s%s: Remote terminal closed connection%s", step, side, label_,
                   setup_.ofServer ? "" : "!!");
    if (size <= 0)
        return false;
    if (!setup_.receive) {
        print_.inf("%s(): AaTPC %s: Unexpected data (%zd bytes) received at client, data will be discarded!!",
                   step, label_, size);
        print_.inf("%s(): AaTPC %s: Incoming buffer deleted!!", step, label_);
        return true;
    }
    sample(receives_, connection_.figures_.received, "recv", size_t(size), since);
    print_.dbg("%s(): AaTPS %s: received %zd bytes", step, label_, size);
    const std::span<const u8> input(input_.get(), size_t(size));
    const auto shown = dumpLevel_ ? shownReceived_.next(input) : input;
    if (dumpLevel_ >= dumpAll)
        AaSysLogPrintHD(EAaSysLogSeverityLevel_Dbg, shown.data(), u32(size), "AaTPS, '%s' TCP received data",
                        name);
    if (setup_.receive(input))
        return true;
    if (dumpLevel_ == dumpErrors)
        AaSysLogPrintHD(EAaSysLogSeverityLevel_Dbg, shown.data(), std::min(u32(size), 512u),
                        "AaTPS, '%s' TCP received %zd bytes", name, size);
    shownReceived_ = {};
    setup_.reset();
    return true;
}

Connection::SocketHandler::Output Connection::SocketHandler::send()
{
    u32 waiting = 0;
    const u8* block;
    {
        const AaMutexLock lock(connection_.mutex_);
        block = CBipBuffer_Get(connection_.buffer_.get(), &waiting);
        if ((connection_.awaitsData_ = !block || !waiting))
            return Output::Empty;
    }
    const u32 size = std::min(waiting, sendSize_);
    const u64 since = blockSize_ ? aaNow() : 0;
    const ssize_t sent =
        ::send(socket_, block, size, MSG_NOSIGNAL | MSG_DONTWAIT | (size < waiting ? MSG_MORE : 0));
    if (sent < 0 && (errno == EAGAIN || errno == EINTR))
        return Output::Blocked;
    if (sent < 0) {
        tellError("", "send error");
        return Output::Failed;
    }
    if (dumpLevel_ >= dumpAll) {
        const std::span<const u8> bytes(block, size_t(sent));
        AaSysLogPrintHD(EAaSysLogSeverityLevel_Dbg,
                        setup_.ofServer ? shownSent_.next(bytes).data() : block, // clients send no headers
                        std::min(u32(sent), 300u), "AaTestPort, '%s' TCP send data", setup_.name.c_str());
    }
    sample(sends_, connection_.figures_.sent, "send", size_t(sent), since);
    print_.dbg("%s(): %s: Message sent(size = %zd), should be %d ", step, label_, sent, i32(size));
    tellRefusals();
    const AaMutexLock lock(connection_.mutex_);
    CBipBuffer_Decommit(connection_.buffer_.get(), u32(sent));
    connection_.awaitsData_ = CBipBuffer_HowMuchData(connection_.buffer_.get()) == 0;
    return connection_.awaitsData_ ? Output::Empty : Output::More;
}

// Checks the peer once a second while data is on its way to it.
AaTcpSilence::Peer Connection::SocketHandler::look()
{
    const u64 now = aaNow();
    if (now < lookAt_)
        return AaTcpSilence::Awaited;
    const AaTcpSilence::Peer peer = silence_.look(socket_);
    lookAt_ = peer == AaTcpSilence::Awaited ? now + aaSecond : 0;
    return peer;
}

void Connection::SocketHandler::countRefusals(u64 since)
{
    if ((blockedFor_ += aaNow() - since) < refusalsPerWarning * aaMillisecond)
        return;
    blockedFor_ = 0;
    print_.wrn(
        "%s(): %s: %d send errors, errno = %d '%s'  TCP write buffer is full. Probably %s is not reading",
        step, label_, refusalsPerWarning, EAGAIN, strerror(EAGAIN), setup_.ofServer ? "client" : "server");
}

void Connection::SocketHandler::tellRefusals()
{
    if (const u64 refusals = std::exchange(blockedFor_, 0) / aaMillisecond)
        print_.inf("%s(): %s: %d send errors, errno = %d '%s'", step, label_, int(refusals), EAGAIN,
                   strerror(EAGAIN));
}

void Connection::SocketHandler::sample(StatisticsBlock& block, Extremes& lifetime, const char* direction,
                                       size_t bytes, u64 since)
{
    if (!blockSize_ || !block.add(u32(bytes), aaNow() - since, blockSize_))
        return;
    const Extremes extremes = block.finish(direction, setup_.name.c_str());
    const AaMutexLock lock(connection_.mutex_);
    lifetime.include(extremes);
}

void Connection::SocketHandler::printLoad() const
{
    u64 percent;
    {
        const AaMutexLock lock(connection_.mutex_);
        percent =
            u64(CBipBuffer_HowMuchData(connection_.buffer_.get())) * 100 / connection_.figures_.bufferSize;
    }
    print_.inf("%s(): Amount of occupied space in BipBuffer: %d%%", step, int(percent));
}
} // namespace testPort
