#include "TcpUtils.h"
#include "AaConfigRad.h"
#include "AaTagValues.h"
#include "Common/SocketOptions.h"
#include "Print.h"

namespace AaSysComGw::Tcp {

using Common::asSockaddr, Common::SocketOptions, Common::TcpSocketOptions;

namespace {

constexpr const char* threadsTag = "qox.service.aasyscom.gw.tcp.threads_amount";
constexpr const char* lifeTimeTag = "qox.service.aasyscom.gw.tcp.msg_lifetime";
constexpr const char* postponeTag = "qox.service.aasyscom.gw.tcp.postpone_connection";
constexpr const char* sendBufferTag = "qox.service.aasyscom.gw.tcp.sndbufsize";
constexpr const char* receiveBufferTag = "qox.service.aasyscom.gw.tcp.rcvbufsize";

bool applyBufferTag(int sd, const char* tag, decltype(SocketOptions::setSendBuffSize) set)
{
    const u32 size = aaTagU32(tag).value_or(0);
    return !size || !set(sd, int(size), false);
}

u32 firstSet(u32 parameter, u32 ofRoute, u32 usual)
{
    const u32 forced = AaConfigRadGetValue(parameter);
    return forced ? forced : ofRoute ? ofRoute : usual;
}

} // namespace

u32 Settings::threadsAmount()
{
    constexpr u32 usual = 1, most = 64;
    u32 amount = usual;
    const EAaConfigRet result = AaConfigTagGetU32(threadsTag, &amount);
    if (result == EAaConfigRet_Ok)
        return std::clamp(amount, usual, most);
    if (result != EAaConfigRet_NotFound && result != EAaConfigRet_NoValue)
        tcpPrint.inf(
            "%s(): Failed to get the value of %s configuration tag, configTagRet=%d. Using the default "
            "amount (%d) of executor threads.",
            "startExecutorThreads", threadsTag, int(result), int(usual));
    return usual;
}

u32 Settings::reconnectDelayMs()
{
    constexpr u32 usualLifeTime = 500, triesInALifeTime = 4;
    return std::max(aaTagU32(lifeTimeTag).value_or(usualLifeTime) / triesInALifeTime, 1u);
}

bool Settings::postponesConnection()
{
    return aaTagU32(postponeTag).value_or(0) != 0;
}

// While much waits in the socket, it reports room only in large steps. Messages would get too old meanwhile.
bool Utils::updateOptions(int sd)
{
    constexpr u32 mostUnsent = 16384;
    return !SocketOptions::setNonBlocking(sd) && !SocketOptions::setAddrReuse(sd, true) &&
           !TcpSocketOptions::setNoDelay(sd, true) && !TcpSocketOptions::setMostUnsent(sd, mostUnsent) &&
           applyBufferTag(sd, sendBufferTag, SocketOptions::setSendBuffSize) &&
           applyBufferTag(sd, receiveBufferTag, SocketOptions::setRecvBuffSize);
}

bool Utils::updateSupervision(int sd, const AaSysComGwRegTcpSupervisionParameters& parameters)
{
    constexpr u32 disable = aaRadKey("ERadQox_AaSysComGwKeepAliveDisable");
    constexpr u32 usualCount = 1, usualIdle = 60, usualInterval = 2;
    if (AaConfigRadGetValue(disable) == 1) {
        tcpPrint.in(__func__).wrn(
            "Setting supervision disabled by 0x%x rad flag. If not intended, please check configuration.",
            disable);
        return true;
    }
    const u32 count = firstSet(aaRadKey("ERadQox_AaSysComGwKeepCnt"), parameters.keepAliveCnt, usualCount);
    const u32 idle = firstSet(aaRadKey("ERadQox_AaSysComGwKeepIdle"), parameters.keepIdle, usualIdle);
    const u32 interval =
        firstSet(aaRadKey("ERadQox_AaSysComGwKeepIntvl"), parameters.keepIntvl, usualInterval);
    return !SocketOptions::setKeepAlive(sd, true) && !TcpSocketOptions::setKeepCnt(sd, count) &&
           !TcpSocketOptions::setKeepIdle(sd, idle) && !TcpSocketOptions::setKeepIntvl(sd, interval);
}

AaDescriptor Utils::createAndBindSocket(sockaddr_storage& local)
{
    if (!Common::Endpoint(local).isIp()) {
        tcpPrint.in("isValidFamily", &local).wrn("Invalid address family, family=%d.", local.ss_family);
        return {};
    }
    AaDescriptor sd(socket(local.ss_family, SOCK_STREAM | SOCK_CLOEXEC, IPPROTO_TCP));
    socklen_t length = sizeof local;
    if (!sd)
        tcpPrint.in(__func__).wrn("Socket creation failed, errno=%d (%s).", errno, strerror(errno));
    else if (!updateOptions(sd.get()))
        return {};
    else if (bind(sd.get(), asSockaddr(local), Common::lengthOf(local)) != 0)
        tcpPrint.in(__func__, &local)
            .wrn("Failed to bind sd=%d, errno=%d (%s).", sd.get(), errno, strerror(errno));
    else if (getsockname(sd.get(), asSockaddr(local), &length) != 0)
        tcpPrint.in(__func__, &local)
            .wrn("Failed to get the current address on socket sd=%d, errno=%d (%s)", sd.get(), errno,
                 strerror(errno));
    else
        return sd;
    return {};
}

bool Utils::listenOnServerRoute(int sd)
{
    constexpr int backlog = 5;
    if (listen(sd, backlog) != 0) {
        tcpPrint.in(__func__).wrn("Failed to listen sd=%d, errno=%d (%s).", sd, errno, strerror(errno));
        return false;
    }
    tcpPrint.in(__func__).dbg("Listening for up to %d connections on socket %d.", backlog, sd);
    return true;
}

} // namespace AaSysComGw::Tcp
