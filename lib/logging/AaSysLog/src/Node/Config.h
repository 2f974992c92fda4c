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

struct SAaSysLogConfigParameters {
    u32 startupLogSize;
    u32 runtimeLogSize;
    u32 postmortemLogSize;
    u32 bufferSize;
    u32 scPostmortemLogSize;
    u64 bufferAddress;
    u32 poolId;
    u32 printLength;
    char unitName[16];
    u32 priority;
    u32 stackSize;
    u32 inputLevel;
    u32 outputLevel;
    u32 outputMode;
    u32 udpAddressType; // 1 IPv4, 2 IPv6
    u8 udpAddress[4];   // most significant byte first
    u8 udpAddresV6[16];
    u32 udpPort;
    u32 udpPortV6;
    u32 udpDscp;
    u32 sicAddress;
    u32 sicAddressLocal;
    u32 sicAddressRemote;
    u32 packetSize;
    u32 flowLow;
    u32 flowMedium;
    u32 flowHigh;
    u32 lowWatermark;
    u32 highWatermark;
    u32 extraHighWatermark;
    u32 hlThreshold_01;
    u32 hlThreshold_02;
    u32 hlThreshold_03;
    u32 euNamePrintingEnabled;
    u32 udpBindAddress;
    u32 snapshotLogSize;
    u32 snapshotRuntimeSize;
    u32 snapshotPMSize;
};

SAaSysLogConfigParameters aaSyslogTagConfiguration();  // defaults, then tags
SAaSysLogConfigParameters aaSyslogNodeConfiguration(); // the same, then R&D values
void AaSysLogSetDefaultConfiguration(SAaSysLogConfigParameters* config);
void AaSysLogGetConfiguration(SAaSysLogConfigParameters* config);
void AaSysLogGetRadConfiguration(SAaSysLogConfigParameters* config);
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

// The steps of the logging service's start that watch these tags.
void AaSysLogWaitForOtherServices(); // returns once SysCom and the message broker are online
void SetMasterNode();
void AaSysLogRegisterEventStartupConfigReady();
void AaSysLogUnregisterEventStartupConfigReady();
void AaSysLogRegisterConfigEventCallbacks();
