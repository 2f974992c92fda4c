/*
 * Builds the logging service's configuration from defaults, tags and R&D parameters. The tag
 * reader walks a table that joins tag names to fields, handles the values that need conversion
 * itself, and then puts unusable ones back to their defaults. The node reader starts from that
 * result and lays the R&D values over it. Synchronising goes the other way and carries tag values
 * into the R&D parameters.
 */
#include "AaConfigRad.h"
#include "AaTagValues.h"
#include "AaWire.h"
#include "Config.h"
#include "Devices/IpAddr.h"
#include "SelfPrint.h"
#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

using Config = SAaSysLogConfigParameters;

// A plain number needs just a row here to be read from its tag; limits, if it has any, go into
// bounds below.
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
    // Both limits are themselves usable values.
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
    const Config defaults;
    for (u32 i = 0; i < std::size(bounds); ++i) {
        auto& bound = bounds[i];
        u32 value = config.*bound.field;
        if (value >= bound.least && value <= bound.most)
            continue;
        config.*bound.field = defaults.*bound.field;
        // Each row of bounds has one bit in told, so there can be at most 32 rows. fetch_or
        // returns the bits from before: for row 2 the first call finds bit 4 clear and warns, and
        // later calls in this process find it set and stay silent.
        if (!(told.fetch_or(1u << i) & 1u << i))
            selfPrint(Wrn, "%s: %s=%u is not usable, %u is used", "AaSysLogGetConfiguration", bound.name,
                      value, defaults.*bound.field);
    }
    config.packetSize = std::max(config.packetSize, config.printLength); // a packet must hold any line
}

} // namespace

Config aaSyslogTagConfiguration()
{
    Config config;
    // A missing tag leaves the default in place.
    for (auto& entry : tagFields)
        config.*entry.field = aaTagU32(entry.tag).value_or(config.*entry.field);
    // Unlike the table's fields, a missing address becomes 0, whatever the default is.
    CSysLogIpAddr_u32ToU8Tab(config.udpAddress, aaTagU32(SYSLOG_TAG("udpaddress")).value_or(0));
    if (aaTagU32(SYSLOG_TAG("euname.printing.enabled")).value_or(0) == 1)
        config.euNamePrintingEnabled = 1;
    // An empty name counts as missing, so the default name stays.
    if (const std::string unit = aaTagText(aaTagCeName).value_or(""); !unit.empty())
        aaCopyText(config.unitName, unit.c_str());
    void* address = nullptr;
    u32 length = 0;
    if (AaConfigTagGet(SYSLOG_TAG("bufferaddress"), &address, &length) == EAaConfigRet_Ok && address) {
        // The tag must hold exactly the eight bytes of the field; with another length the address
        // stays 0. The reference from AaConfigTagGet is given back either way.
        if (length == sizeof config.bufferAddress)
            memcpy(&config.bufferAddress, address, length);
        AaMemUnRef(&address);
    }
    keepWithinBounds(config);
    return config;
}

Config aaSyslogNodeConfiguration()
{
    Config config = aaSyslogTagConfiguration();
    // From here on the R&D values replace what the tags gave. Sizes, watermarks, packet size and
    // print length have no such parameter here and stay as the tags left them.
    config.inputLevel = AaConfigRadGetValue(radInputLevel);
    config.outputLevel = AaConfigRadGetValue(radOutputLevel);
    config.outputMode = AaConfigRadGetValue(radOutputMode);
    CSysLogIpAddr_u32ToU8Tab(config.udpAddress, AaConfigRadGetValue(radUdpAddress));
    config.udpPort = AaConfigRadGetValue(radUdpPort);
    config.sicAddress = AaConfigRadGetValue(radSicAddress);
    config.sicAddressLocal = AaConfigRadGetValue(radSicAddressLocal);
    config.sicAddressRemote = AaConfigRadGetValue(radSicAddressRemote);
    // This value has no row in the tag table and is not synchronised below, so the R&D parameter
    // is its source.
    config.udpBindAddress = AaConfigRadGetValue(radUdpBindAddress);
    return config;
}

void AaSysLogSynchronizeConfigurationParameters()
{
    const Config config = aaSyslogTagConfiguration();
    const struct {
        // The mark for "unset" differs by parameter. Output mode 0 means off and is a real choice,
        // so 0xFFFFFFFF stands for unset there, while an address of 0 is no address.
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
