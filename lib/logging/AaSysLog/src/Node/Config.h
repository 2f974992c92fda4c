// The configuration of the logging service. Every reader builds a new record: first the defaults, then the
// tags, then the node's R&D parameters where they apply. A value that would break the service is replaced by
// the default, with one warning.
#pragma once
#include "AaRadParameters.h"
#include "Storage/Layout.h"
#include "AaTagNames.h"

enum OutputMode : u32 {
    outputOff = 0,
    outputDefault = 1, // as outputLocal
    outputUdp = 2,
    outputSic = 3,
    outputConsole = 4,
    outputLocal = 5, // the master node uses UDP, the others send to the master
    outputRemote = 6,
    outputCompressedLocal = 7,
    outputCompressedRemote = 8
};

// Where to send lines directly. It does not come from tags, so a new configuration takes it from the old one.
struct DirectUdpDestination {
    u32 udpAddressType = 1; // 1: there is none, 2: IPv6
    u8 udpAddresV6[16]{};
    u32 udpPortV6 = 0;
    u32 udpDscp = 0;
};

struct SAaSysLogConfigParameters : DirectUdpDestination {
    u32 startupLogSize = 0x700000;
    u32 runtimeLogSize = 0x600000;
    u32 postmortemLogSize = 0x1C0000;
    u32 bufferSize = 0x600000;
    u32 scPostmortemLogSize = 50;
    u64 bufferAddress = 0;
    u32 poolId = 0;
    u32 printLength = defaultPrintLength;
    char unitName[16] = "LINUX";
    u32 priority = 10;
    u32 stackSize = 24576;
    u32 inputLevel = EAaSysLogSeverityLevel_Dbg;
    u32 outputLevel = EAaSysLogSeverityLevel_Dbg;
    u32 outputMode = outputConsole;
    u8 udpAddress[4]{}; // most significant byte first
    u32 udpPort = 0;
    u32 sicAddress = 0;
    u32 sicAddressLocal = 0x10110601;
    u32 sicAddressRemote = 0x1011031D;
    u32 packetSize = 1472;
    u32 flowLow = 100000;
    u32 flowMedium = 140000;
    u32 flowHigh = 140000;
    u32 lowWatermark = 25;
    u32 highWatermark = 70;
    u32 extraHighWatermark = 90;
    u32 hlThreshold_01 = 5;
    u32 hlThreshold_02 = 5;
    u32 hlThreshold_03 = 5;
    u32 euNamePrintingEnabled = 0;
    u32 udpBindAddress = 0;
    u32 snapshotLogSize = 0;
    u32 snapshotRuntimeSize = 0;
    u32 snapshotPMSize = 0;
};

SAaSysLogConfigParameters aaSyslogTagConfiguration();  // defaults, then tags
SAaSysLogConfigParameters aaSyslogNodeConfiguration(); // the same, then R&D values
// Makes the tags' values the defaults of the R&D parameters, and sets the parameters that are still unset.
void AaSysLogSynchronizeConfigurationParameters();

// R&D parameters of the logging service.
enum ESyslogRad : u32 {
    radInputLevel = aaRadKey("AaSysLogInputLevel"),
    radOutputLevel = aaRadKey("AaSysLogOutputLevel"),
    radOutputMode = aaRadKey("AaSysLogOutputMode"),
    radUdpAddress = aaRadKey("AaSysLogUdpAddress"),
    radUdpPort = aaRadKey("AaSysLogUdpPort"),
    radSicAddress = aaRadKey("AaSysLogSicAddress"),
    radStartupLogSize = aaRadKey("AaSysLogStartupLogSize"),
    radSnapshotFreezeDisable = aaRadKey("AaSysLogSnapshotFreezeDisable"),
    radLinuxSyslog = aaRadKey("LinuxSyslog"),
    radLinuxListener = aaRadKey("AaSysLogLinuxListener"),
    radFeatureBuffer = aaRadKey("AaSysLogFeatureLogRingBuffer"),
    radFeatureBufferOutputLevel = aaRadKey("AaSysLogFeatureLogRingBufferOutputLevel"),
    radRamDeviceFileSize = aaRadKey("AaSysLogRAMDeviceFileSize"),
    radQuotaCheckDisable = aaRadKey("AaSysLogQuotaCheckDisable"),
    radRemoteServerMode = aaRadKey("AaSysLogRemoteServerMode"),
    radSicAddressLocal = aaRadKey("AaSysLogSicAddressLocal"),
    radSicAddressRemote = aaRadKey("AaSysLogSicAddressRemote"),
    radCompressionDisable = aaRadKey("ERadQox_AaSysLogCompressionDisable"),
    radConsumerRate = aaRadKey("AaSysLogConsumerRate"),
    radSubstringSearchEnabled = aaRadKey("AaSysLogSubstringSearchEnabled"),
    radSubstringSearchDelay = aaRadKey("AaSysLogSubstringSearchDelay"),
    radSubstringSearchMaximum = aaRadKey("AaSysLogSubstringSearchMaximumPatterns"),
    radSubstringSearchActive = aaRadKey("AaSysLogSubstringSearchActive"),
    radUdpBindAddress = aaRadKey("SysLogUdpBindAddress"),
    radSocketRxBufferSize = aaRadKey("AaSysLogSysComSocketRxBufferSize"),
    radPostmortemLogCount = aaRadKey("AaSysLogPostmortemLogCount")
};

// The logging service's own tags begin with "qox.service.aasyslog.".
#define SYSLOG_TAG(name) "qox.service.aasyslog." name

constexpr char tagRadSynched[] = "qox.service.aaconfig.rad.domain.1.synched";

void aaSyslogAwaitTag(const char* tag); // returns once it has a number other than 0

// The steps of the logging service's start that watch these tags.
void AaSysLogWaitForOtherServices(); // returns once SysCom and the message broker are online
void SetMasterNode();
void AaSysLogRegisterEventStartupConfigReady();
void AaSysLogUnregisterEventStartupConfigReady();
void AaSysLogRegisterConfigEventCallbacks();
