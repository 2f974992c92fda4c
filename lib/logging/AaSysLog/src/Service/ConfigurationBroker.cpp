#include "ConfigurationBroker.h"
#include "AaPEXO.h"
#include "AaSysMb.h"
#include "Devices/IpAddr.h"
#include "Handlers.h"
#include "Receivers/Receivers.h"
#include "SelfPrint.h"

namespace aaSysLog {

namespace {

using Configuration = devices::SAaSysLogDirectUdpOutputConfiguration;
constexpr u32 directUdpChanged = 1;

struct SAaSysLogConfigurationInd {
    u32 changeIndication;
    Configuration directUdp;
};
static_assert(sizeof(SAaSysLogConfigurationInd) == 36 && offsetof(Configuration, mac) == 24);

std::optional<Configuration> readConfigurationDirectUdp(const char* interface, IpAddr::Type type)
{
    constexpr u32 noTrafficClass = 255;
    Configuration c{.port = aaSyslogDumpPort, .dscp = noTrafficClass};
    const bool isIpv6 = type == IpAddr::IPv6;
    auto hasFailed = [=, name = __func__](const char* call, u32 result) {
        if (!isIpv6)
            selfPrint(Inf, "%sIpv4: AaPEXO_ethernet_%s(%s) ret=%d", name, call, interface, result);
        else if (result != 0)
            selfPrint(Inf, "%s: AaPEXO_ethernet_%s for interface %s returned %d", name, call, interface,
                      result);
        return result != 0;
    };
    if (hasFailed("mac_get", AaPEXO_ethernet_mac_get(interface, c.mac)))
        return std::nullopt;
    u8* addresses = nullptr;
    size_t count = 0;
    if (isIpv6 ? hasFailed("ipv6_get", AaPEXO_ethernet_ipv6_get(interface, &addresses, &count))
               : hasFailed("ipv4_get", AaPEXO_ethernet_ipv4_get(interface, &addresses, &count)))
        return std::nullopt;
    const std::unique_ptr<u8, decltype(&free)> owner(addresses, free);
    if (!addresses || count == 0) {
        selfPrint(Inf, "%s: ip address not found (ipAddrArraySize=%zd)", __func__, count);
        return std::nullopt;
    }
    const IpAddr address =
        isIpv6 ? IpAddr(aaLoad<IpAddr::Bytes>(addresses)) : IpAddr(aaLoadBig<u32>(addresses));
    aaStore(c.address, address.getAddr());
    selfPrint(Inf,
              "%s: ip=<QOXMCU_65>%s</QOXMCU_65>, port=%d, dscp=%d, "
              "macAddr=<QOXMCU_43>%x:%x:%x:%x:%x:%x</QOXMCU_43>",
              __func__, address.getString().c_str(), c.port, c.dscp, c.mac[0], c.mac[1], c.mac[2], c.mac[3],
              c.mac[4], c.mac[5]);
    return c;
}

bool isDirectUdpOutputConfigurationValid(const Configuration& configuration)
{
    constexpr u16 linkLocal = 0x80FE; // as the device library gives it
    return aaLoadBig<u16>(configuration.address) != linkLocal;
}

} // namespace

void ConfigurationBroker::init(bool isMaster)
{
    isMaster_ = isMaster;
    if (ownAddress_ == 0) {
        ownAddress_ = AaSysComSicadGet(AASYSLOG_ROUTER_CPID, AaSysComGetOwnNid());
        selfPrint(Inf, "%s: subscribing for configuration", "subscribeForConfiguration");
        if (const u32 result = AaSysMbSubscribe(AASYSLOG_CONFIGURATION_IND_MSG, ownAddress_,
                                                EAaSysMbSubsMode_All, EAaSysMbZone_Global))
            selfPrint(Err, "%s: OUT FAILED in AaSysMbSubscribe() ret code: %d", "subscribeForConfiguration",
                      result);
    }
    if (isMaster && timer_ == 0 && !initConfiguration())
        setConfigTimer();
}

void ConfigurationBroker::stop()
{
    if (ownAddress_ == 0)
        return;
    if (isPublished_) {
        selfPrint(Inf, "%s: unpublishing", "unpublish");
        if (const u32 result =
                AaSysMbUnpublish(AASYSLOG_CONFIGURATION_IND_MSG, ownAddress_, EAaSysMbZone_Global))
            selfPrint(Err, "%s: OUT FAILED in AaSysMbUnpublish() ret code: %d", "unpublish", result);
    }
    selfPrint(Inf, "%s: unsubscribing", "unsubscribe");
    if (const u32 result =
            AaSysMbUnsubscribe(AASYSLOG_CONFIGURATION_IND_MSG, ownAddress_, EAaSysMbZone_Global))
        selfPrint(Err, "%s: OUT FAILED in AaSysMbUnsubscribe() ret code: %d", "unsubscribe", result);
}

void ConfigurationBroker::handleConfigurationInd(const AaMessage& indication) const
{
    const u32 changes = indication.as<SAaSysLogConfigurationInd>().changeIndication;
    selfPrint(Inf, "%s: received AASYSLOG_CONFIGURATION_IND_MSG, changeIndication=0x%x", __func__, changes);
    if (changes & directUdpChanged)
        selfPrint(Inf, "%s: Direct udp not supported", __func__);
}

void ConfigurationBroker::handleConfigTimer()
{
    if (std::exchange(timer_, 0) == 0) // a message that this timer did not send
        return;
    triesLeft_ -= triesLeft_ != 0;
    if (!isMaster_ || triesLeft_ == 0)
        selfPrint(Err, "%s: failed to init configuration", __func__);
    else if (!initConfiguration())
        setConfigTimer();
}

bool ConfigurationBroker::initConfiguration()
{
    readConfiguration();
    if (changeIndication_ == 0)
        return true;
    if (!isDirectUdpOutputConfigurationValid(configuration_))
        return false;
    selfPrint(Inf, "%s: publishing configuration", __func__);
    publishConfiguration();
    return true;
}

void ConfigurationBroker::readConfiguration()
{
    selfPrint(Inf, "%s: IN: readConfiguration", __func__);
    std::optional<Configuration> found = readConfigurationDirectUdp("eths0.212", IpAddr::IPv6);
    if (!found)
        found = readConfigurationDirectUdp("etha01", IpAddr::IPv4);
    if (found && *found != configuration_) {
        configuration_ = *found;
        changeIndication_ |= directUdpChanged;
    }
    selfPrint(Inf, "%s: OUT: readConfiguration, changeIndication=0x%x, status=%d", __func__,
              changeIndication_, found.has_value());
}

void ConfigurationBroker::publishConfiguration()
{
    selfPrint(Inf, "%s: publishing: changeIndication=0x%x", __func__, changeIndication_);
    const SAaSysLogConfigurationInd indication{changeIndication_, configuration_};
    void* publication = AaSysMbPrepare(sizeof indication, AASYSLOG_CONFIGURATION_IND_MSG, ownAddress_,
                                       EAaSysMbPublMode_KeptPerId, EAaSysMbZone_Global);
    if (!publication)
        return selfPrint(Err, "%s: OUT FAILED in AaSysMbPrepare() payloadReq == GLO_NULL", __func__);
    aaStore(publication, indication);
    if (const u32 result = AaSysMbPublish(&publication)) {
        AaSysMbRecall(&publication);
        return selfPrint(Err, "%s: OUT FAILED in AaSysMbPublish() ret code: %d", __func__, result);
    }
    isPublished_ = true;
    changeIndication_ = 0;
}

void ConfigurationBroker::setConfigTimer()
{
    constexpr u32 delay = 2'000'000;
    if (const u32 result =
            aaSyslogStartTimer(timer_, AASYSLOG_CONFIGURATION_TIMER_IND_MSG, delay, ownAddress_))
        selfPrint(Wrn, "%s(): AaSysTimermCreate failed retVal = %d delay=%u", __func__, result, delay);
    else
        selfPrint(Inf, "%s(): AaSysTimermCreate delay=%u", __func__, delay);
}

} // namespace aaSysLog
