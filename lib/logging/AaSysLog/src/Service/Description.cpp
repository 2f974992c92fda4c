#include "Description.h"
#include "AaFormat.h"
#include "System/SystemLog.h"
#include "AaConfigRad.h"
#include "AaSeverity.h"
#include "Devices/IpAddr.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Output/ActiveDevices.h"

namespace {

using Config = SAaSysLogConfigParameters;

constexpr struct {
    const char* format;
    u32 Config::*field;
} beforeAddress[] =
    {
        {"- poolId = %d", &Config::poolId},
        {"- printLength = %d", &Config::printLength},
},
  betweenUnitAndUdp[] =
      {
          {"- startupLogSize = %d", &Config::startupLogSize},
          {"- postmortemLogSize = %d", &Config::postmortemLogSize},
          {"- priority = %d", &Config::priority},
          {"- stackSize = %d", &Config::stackSize},
          {"- inputLevel = %d", &Config::inputLevel},
          {"- outputLevel = %d", &Config::outputLevel},
          {"- outputMode = %d", &Config::outputMode},
},
  behindUdp[] =
      {
          {"- udpPort = %d", &Config::udpPort},
          {"- sicAddress = 0x%X", &Config::sicAddress},
          {"- sicAddressLocal = 0x%X", &Config::sicAddressLocal},
          {"- sicAddressRemote = 0x%X", &Config::sicAddressRemote},
          {"- packetSize = %d", &Config::packetSize},
          {"- flowLow = %d", &Config::flowLow},
          {"- flowMedium = %d", &Config::flowMedium},
          {"- flowHigh = %d", &Config::flowHigh},
          {"- lowWatermark = %d", &Config::lowWatermark},
          {"- highWatermark = %d", &Config::highWatermark},
          {"- extraHighWatermark = %d", &Config::extraHighWatermark},
          {"- hlThreshold_01 = %d", &Config::hlThreshold_01},
          {"- hlThreshold_02 = %d", &Config::hlThreshold_02},
          {"- hlThreshold_03 = %d", &Config::hlThreshold_03},
},
  atTheEnd[] = {
      {"- udpBindAddress = <QOXMCU_65>0x%X</QOXMCU_65>", &Config::udpBindAddress},
      {"- snapshotLogSize = %d", &Config::snapshotLogSize},
      {"- snapshotRuntimeSize = %d", &Config::snapshotRuntimeSize},
      {"- snapshotPMSize = %d", &Config::snapshotPMSize},
};

template <class Table>
void addFields(std::vector<std::string>& lines, const Config& config, const Table& table)
{
    for (auto& row : table)
        lines.push_back(aaFormat(row.format, config.*row.field));
}

void printLines(const std::vector<std::string>& lines)
{
    for (const std::string& line : lines)
        selfPrint(Inf, "%s", line.c_str());
}

void printRadValues()
{
    constexpr struct {
        const char* name;
        u32 key;
    } parameters[] = {{"ERadQox_PrintAaSysLog", ownFeature},
                      {"ERadQox_AaSysLogPrintLinuxDbgLogs", radLinuxSyslog},
                      {"ERadQox_AaSysLogLinuxListener", radLinuxListener},
                      {"ERadQox_AaSysLogFeatureLogRingBuffer", radFeatureBuffer},
                      {"ERadQox_AaSysLogFeatureLogRingBufferOutputLevel", radFeatureBufferOutputLevel},
                      {"ERadQox_AaSysLogRAMDeviceFileSize", radRamDeviceFileSize},
                      {"ERadQox_AaSysLogPrintSylkDbgLogs", aaRadKey("SYLKSyslog")},
                      {"ERadQox_AaSysLogQuotaCheckDisable", radQuotaCheckDisable},
                      {"ERadQox_AaSysLogRemoteServerMode", radRemoteServerMode},
                      {"ERadQox_AaSysLogCompressionDisable", radCompressionDisable},
                      {"ERadQox_AaSysLogConsumerRate", radConsumerRate}};
    selfPrint(Inf, "AaSysLog rad values:");
    for (auto& parameter : parameters)
        selfPrint(Inf, parameter.key == radConsumerRate ? "%s(0x%05X) = %u" : "%s(0x%05X) = %d",
                  parameter.name, parameter.key, AaConfigRadGetValue(parameter.key));
}

} // namespace

std::vector<std::string> aaSyslogDescribeConfiguration(const Config& config, char ipv6Bullet)
{
    std::vector<std::string> lines{
        "AaSysLog configuration:",
        aaFormat("- bufferAddress = %p", reinterpret_cast<void*>(config.bufferAddress)),
        aaFormat("- bufferSize = %d", config.bufferSize)};
    addFields(lines, config, beforeAddress);
    lines.push_back(aaFormat("- unitName = %s", config.unitName));
    addFields(lines, config, betweenUnitAndUdp);
    lines.push_back(
        aaFormat("- udpAddress = <QOXMCU_65>0x%X</QOXMCU_65>", CSysLogIpAddr_u8TabToU32(config.udpAddress)));
    const IpAddr ipv6(aaLoad<IpAddr::Bytes>(config.udpAddresV6));
    lines.push_back(
        aaFormat("%c udpAddresV6 = <QOXMCU_65>%s</QOXMCU_65>", ipv6Bullet, ipv6.getString().c_str()));
    addFields(lines, config, behindUdp);
    return lines;
}

std::vector<std::string> aaSyslogDescribeDomains(const char* heading)
{
    std::vector<std::string> lines{"AaSysLog domain buffers:", heading,
                                   "----+----------------------+-----------+-----------+-------------"};
    for (u32 id = 0; id < AASYSLOG_DOMAIN_COUNT; ++id)
        if (AaSysLogGetLogDomainBuffer(id))
            lines.push_back(aaFormat(" %2u | %20s | %8ub | %8ub | %10u%%", id, AaSysLogGetLogDomainName(id),
                                     AaSysLogGetStartupLogSize(id), AaSysLogGetRuntimeLogSize(id),
                                     u32(AaSysLogGetLogDomainUtilization(id))));
    return lines;
}

void CSyslogService_PrintConfigurationAndDomains()
{
    const Config config = aaSyslogNodeConfiguration();
    std::vector<std::string> lines = aaSyslogDescribeConfiguration(config, '-');
    lines.push_back(aaFormat("- isMasterNode = %d", IsMasterNode()));
    addFields(lines, config, atTheEnd);
    printLines(lines);
    printRadValues();
    printLines(aaSyslogDescribeDomains(" Id |         Name         |  Startup  |  Runtime  | Utilization"));
    aaSysLog::devices::Manager::printActiveDevices();
    aaSysLog::systemPrinting::printActiveDevices();
}
