#include "AaConfigRad.h"
#include "AaTagValues.h"
#include "Config.h"
#include "Devices/IpAddr.h"
#include "SelfPrint.h"
#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

using Config = SAaSysLogConfigParameters;

constexpr struct {
    const char* tag;
    u32 Config::*field;
} tagFields[] = {
    {SYSLOG_TAG("startuplogsize"), &Config::startupLogSize},
    {SYSLOG_TAG("runtimelogsize"), &Config::runtimeLogSize},
    {SYSLOG_TAG("postmortemlogsize"), &Config::postmortemLogSize},
    {SYSLOG_TAG("buffersize"), &Config::bufferSize},
    {SYSLOG_TAG("scpostmortemlogsize"), &Config::scPostmortemLogSize},
    {SYSLOG_TAG("printlength"), &Config::printLength},
    {SYSLOG_TAG("priority"), &Config::priority},
    {SYSLOG_TAG("inputlevel"), &Config::inputLevel},
    {SYSLOG_TAG("outputlevel"), &Config::outputLevel},
    {SYSLOG_TAG("outputmode"), &Config::outputMode},
    {SYSLOG_TAG("udpport"), &Config::udpPort},
    {SYSLOG_TAG("sicaddress"), &Config::sicAddress},
    {SYSLOG_TAG("sicaddress.local"), &Config::sicAddressLocal},
    {SYSLOG_TAG("sicaddress.remote"), &Config::sicAddressRemote},
    {SYSLOG_TAG("packetsize"), &Config::packetSize},
    {SYSLOG_TAG("flowlow"), &Config::flowLow},
    {SYSLOG_TAG("flowmedium"), &Config::flowMedium},
    {SYSLOG_TAG("flowhigh"), &Config::flowHigh},
    {SYSLOG_TAG("hlNotificationWatermark_01"), &Config::highWatermark},
    {SYSLOG_TAG("hlNotificationWatermark_02"), &Config::extraHighWatermark},
    {SYSLOG_TAG("hlThreshold_01"), &Config::hlThreshold_01},
    {SYSLOG_TAG("hlThreshold_02"), &Config::hlThreshold_02},
    {SYSLOG_TAG("hlThreshold_03"), &Config::hlThreshold_03},
    {SYSLOG_TAG("snapshot.collection.startup.log.size"), &Config::snapshotLogSize},
    {SYSLOG_TAG("snapshot.collection.runtime.log.size"), &Config::snapshotRuntimeSize},
    {SYSLOG_TAG("snapshot.collection.postmortem.log.size"), &Config::snapshotPMSize},
};

// Values outside these bounds would crash or stall the service.
constexpr struct {
    const char* name;
    u32 Config::*field;
    u32 least, most;
} bounds[] = {
    {"printlength", &Config::printLength, printLengthMin, printLengthMax},
    {"packetsize", &Config::packetSize, 301, 65392}, // a SysCom message holds no more
    {"hlNotificationWatermark_01", &Config::highWatermark, 1, 100},
    {"hlNotificationWatermark_02", &Config::extraHighWatermark, 1, 100},
    {"hlThreshold_01", &Config::hlThreshold_01, 0, 100},
    {"hlThreshold_02", &Config::hlThreshold_02, 0, 100},
    {"hlThreshold_03", &Config::hlThreshold_03, 0, 100},
    {"inputlevel", &Config::inputLevel, 1, 6},
    {"outputlevel", &Config::outputLevel, 1, 6},
};

void keepWithinBounds(Config& config)
{
    static std::atomic<u32> told{0};
    Config defaults;
    AaSysLogSetDefaultConfiguration(&defaults);
    for (u32 i = 0; i < std::size(bounds); ++i) {
        auto& bound = bounds[i];
        u32 value = config.*bound.field;
        if (value >= bound.least && value <= bound.most)
            continue;
        config.*bound.field = defaults.*bound.field;
        if (!(told.fetch_or(1u << i) & 1u << i))
            selfPrint(Wrn, "%s: %s=%u is not usable, %u is used", "AaSysLogGetConfiguration", bound.name,
                      value, defaults.*bound.field);
    }
    config.packetSize = std::max(config.packetSize, config.printLength); // a packet must hold any line
}

} // namespace

void AaSysLogSetDefaultConfiguration(SAaSysLogConfigParameters* config)
{
    config->startupLogSize = 0x700000;
    config->runtimeLogSize = 0x600000;
    config->postmortemLogSize = 0x1C0000;
    config->bufferSize = 0x600000;
    config->scPostmortemLogSize = 50;
    config->bufferAddress = 0;
    config->poolId = 0;
    config->printLength = defaultPrintLength;
    memset(config->unitName, 0, sizeof config->unitName);
    memcpy(config->unitName, "LINUX", 5);
    config->priority = 10;
    config->stackSize = 24576;
    config->inputLevel = config->outputLevel = Dbg;
    config->outputMode = outputConsole;
    CSysLogIpAddr_u32ToU8Tab(config->udpAddress, 0);
    config->udpPort = 0;
    config->sicAddress = 0;
    config->sicAddressLocal = 0x10110601;
    config->sicAddressRemote = 0x1011031D;
    config->packetSize = 1472;
    config->flowLow = 100000;
    config->flowMedium = config->flowHigh = 140000;
    config->lowWatermark = 25;
    config->highWatermark = 70;
    config->extraHighWatermark = 90;
    config->hlThreshold_01 = config->hlThreshold_02 = config->hlThreshold_03 = 5;
    config->euNamePrintingEnabled = 0;
    config->udpBindAddress = 0;
    config->snapshotLogSize = config->snapshotRuntimeSize = config->snapshotPMSize = 0;
}

void AaSysLogGetConfiguration(SAaSysLogConfigParameters* config)
{
    for (auto& entry : tagFields)
        config->*entry.field = aaTagU32(entry.tag).value_or(config->*entry.field);
    CSysLogIpAddr_u32ToU8Tab(
        config->udpAddress,
        aaTagU32(SYSLOG_TAG("udpaddress")).value_or(CSysLogIpAddr_u8TabToU32(config->udpAddress)));
    if (aaTagU32(SYSLOG_TAG("euname.printing.enabled")).value_or(0) == 1)
        config->euNamePrintingEnabled = 1;
    if (std::string unit = aaTagText(aaTagCeName).value_or(""); !unit.empty()) {
        memset(config->unitName, 0, sizeof config->unitName);
        unit.copy(config->unitName, sizeof config->unitName - 1);
    }
    void* address = nullptr;
    u32 length = 0;
    if (AaConfigTagGet(SYSLOG_TAG("bufferaddress"), &address, &length) == EAaConfigRet_Ok && address) {
        if (length == sizeof config->bufferAddress)
            memcpy(&config->bufferAddress, address, length);
        AaMemUnRef(&address);
    }
    keepWithinBounds(*config);
}

void AaSysLogGetRadConfiguration(SAaSysLogConfigParameters* config)
{
    config->inputLevel = AaConfigRadGetValue(radInputLevel);
    config->outputLevel = AaConfigRadGetValue(radOutputLevel);
    config->outputMode = AaConfigRadGetValue(radOutputMode);
    CSysLogIpAddr_u32ToU8Tab(config->udpAddress, AaConfigRadGetValue(radUdpAddress));
    config->udpPort = AaConfigRadGetValue(radUdpPort);
    config->sicAddress = AaConfigRadGetValue(radSicAddress);
    config->sicAddressLocal = AaConfigRadGetValue(radSicAddressLocal);
    config->sicAddressRemote = AaConfigRadGetValue(radSicAddressRemote);
    config->udpBindAddress = AaConfigRadGetValue(radUdpBindAddress);
}

Config aaSyslogTagConfiguration()
{
    Config config{.udpAddressType = 1};
    AaSysLogSetDefaultConfiguration(&config);
    AaSysLogGetConfiguration(&config);
    return config;
}

Config aaSyslogNodeConfiguration()
{
    Config config = aaSyslogTagConfiguration();
    AaSysLogGetRadConfiguration(&config);
    return config;
}

void AaSysLogSynchronizeConfigurationParameters()
{
    const Config config = aaSyslogTagConfiguration();
    const struct {
        u32 key, value, unset;
    } parameters[] = {
        {radInputLevel, config.inputLevel, 0xFFFFFFFF},
        {radOutputLevel, config.outputLevel, 0xFFFFFFFF},
        {radOutputMode, config.outputMode, 0xFFFFFFFF},
        {radUdpAddress, CSysLogIpAddr_u8TabToU32(config.udpAddress), 0},
        {radUdpPort, config.udpPort, 0xFFFFFFFF},
        {radSicAddress, config.sicAddress, 0},
        {radSicAddressLocal, config.sicAddressLocal, 0},
        {radSicAddressRemote, config.sicAddressRemote, 0},
    };
    for (auto& parameter : parameters)
        AaConfigRadUpdateDefaultValue(parameter.key, parameter.value);
    for (auto& parameter : parameters)
        if (AaConfigRadGetValue(parameter.key) == parameter.unset)
            AaConfigRadSetValue(parameter.key, parameter.value);
}
