// The service's configuration and log domains, in the log.
#include "AaConfigRad.h"
#include "AaSeverity.h"
#include "Devices/IpAddr.h"
#include "Handlers.h"
#include "SelfPrint.h"
#include "Collection/SyslogFiles.h"
#include "Output/ActiveDevices.h"
#include <cstring>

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
void printFields(const Config& config, const Table& table)
{
    for (auto& row : table)
        selfPrint(Inf, row.format, config.*row.field);
}

void printConfiguration(const Config& config)
{
    selfPrint(Inf, "AaSysLog configuration:");
    selfPrint(Inf, "- bufferAddress = %p", reinterpret_cast<void*>(config.bufferAddress));
    selfPrint(Inf, "- bufferSize = %d", config.bufferSize);
    printFields(config, beforeAddress);
    selfPrint(Inf, "- unitName = %s", config.unitName);
    printFields(config, betweenUnitAndUdp);
    selfPrint(Inf, "- udpAddress = <QOXMCU_65>0x%X</QOXMCU_65>", CSysLogIpAddr_u8TabToU32(config.udpAddress));
    IpAddr::Bytes ipv6;
    memcpy(ipv6.data(), config.udpAddresV6, ipv6.size());
    selfPrint(Inf, "- udpAddresV6 = <QOXMCU_65>%s</QOXMCU_65>", IpAddr(ipv6).getString().c_str());
    printFields(config, behindUdp);
    selfPrint(Inf, "- isMasterNode = %d", IsMasterNode());
    printFields(config, atTheEnd);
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

void printDomains()
{
    selfPrint(Inf, "AaSysLog domain buffers:");
    selfPrint(Inf, " Id |         Name         |  Startup  |  Runtime  | Utilization");
    selfPrint(Inf, "----+----------------------+-----------+-----------+-------------");
    for (u32 id = 0; id < AASYSLOG_DOMAIN_COUNT; ++id)
        if (AaSysLogIsDomainRegisteredInCe(id))
            selfPrint(Inf, " %2u | %20s | %8ub | %8ub | %10u%%", id, AaSysLogGetLogDomainName(id),
                      AaSysLogGetStartupLogSize(id), AaSysLogGetRuntimeLogSize(id),
                      u32(AaSysLogGetLogDomainUtilization(id)));
}

} // namespace

Config aaSyslogNodeConfiguration()
{
    Config config{};
    config.udpAddressType = 1;
    AaSysLogSetDefaultConfiguration(&config);
    AaSysLogGetConfiguration(&config);
    AaSysLogGetRadConfiguration(&config);
    return config;
}

void aaSyslogPrintConfigurationAndDomains()
{
    printConfiguration(aaSyslogNodeConfiguration());
    printRadValues();
    printDomains();
    aaSysLog::devices::Manager::printActiveDevices();
    aaSyslogSystemPrintDevices();
}
