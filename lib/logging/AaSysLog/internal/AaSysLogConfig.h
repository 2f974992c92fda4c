// The configuration of the logging service. Every reader builds a fresh record: defaults, then tags, then,
// where the node's R&D parameters count, their values. A value that would break the service gives way to the
// default, with one warning.
#pragma once
#include "AaRadParameters.h"
#include "AaSysLogLayout.h"
#include "AaTagNames.h"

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

void AaSysLogSetDefaultConfiguration(SAaSysLogConfigParameters* config);
void AaSysLogGetConfiguration(SAaSysLogConfigParameters* config);
void AaSysLogGetRadConfiguration(SAaSysLogConfigParameters* config);
// Makes the tags' values the defaults of the R&D parameters and the values of those still unset.
void AaSysLogSynchronizeConfigurationParameters();

// R&D parameters of the logging service.
enum ESyslogRad : u32 {
    SYSLOG_RAD_INPUT_LEVEL = aaRadKey("AaSysLogInputLevel"),
    SYSLOG_RAD_OUTPUT_LEVEL = aaRadKey("AaSysLogOutputLevel"),
    SYSLOG_RAD_OUTPUT_MODE = aaRadKey("AaSysLogOutputMode"),
    SYSLOG_RAD_UDP_ADDRESS = aaRadKey("AaSysLogUdpAddress"),
    SYSLOG_RAD_UDP_PORT = aaRadKey("AaSysLogUdpPort"),
    SYSLOG_RAD_SIC_ADDRESS = aaRadKey("AaSysLogSicAddress"),
    SYSLOG_RAD_STARTUP_LOG_SIZE = aaRadKey("AaSysLogStartupLogSize"),
    SYSLOG_RAD_SNAPSHOT_FREEZE_DISABLE = aaRadKey("AaSysLogSnapshotFreezeDisable"),
    SYSLOG_RAD_LINUX_SYSLOG = aaRadKey("LinuxSyslog"),
    SYSLOG_RAD_LINUX_LISTENER = aaRadKey("AaSysLogLinuxListener"),
    SYSLOG_RAD_FEATURE_BUFFER = aaRadKey("AaSysLogFeatureLogRingBuffer"),
    SYSLOG_RAD_FEATURE_BUFFER_OUTPUT_LEVEL = aaRadKey("AaSysLogFeatureLogRingBufferOutputLevel"),
    SYSLOG_RAD_RAM_DEVICE_FILE_SIZE = aaRadKey("AaSysLogRAMDeviceFileSize"),
    SYSLOG_RAD_QUOTA_CHECK_DISABLE = aaRadKey("AaSysLogQuotaCheckDisable"),
    SYSLOG_RAD_REMOTE_SERVER_MODE = aaRadKey("AaSysLogRemoteServerMode"),
    SYSLOG_RAD_SIC_ADDRESS_LOCAL = aaRadKey("AaSysLogSicAddressLocal"),
    SYSLOG_RAD_SIC_ADDRESS_REMOTE = aaRadKey("AaSysLogSicAddressRemote"),
    SYSLOG_RAD_COMPRESSION_DISABLE = aaRadKey("ERadQox_AaSysLogCompressionDisable"),
    SYSLOG_RAD_CONSUMER_RATE = aaRadKey("AaSysLogConsumerRate"),
    SYSLOG_RAD_SUBSTRING_SEARCH_ENABLED = aaRadKey("AaSysLogSubstringSearchEnabled"),
    SYSLOG_RAD_SUBSTRING_SEARCH_DELAY = aaRadKey("AaSysLogSubstringSearchDelay"),
    SYSLOG_RAD_SUBSTRING_SEARCH_MAXIMUM = aaRadKey("AaSysLogSubstringSearchMaximumPatterns"),
    SYSLOG_RAD_SUBSTRING_SEARCH_ACTIVE = aaRadKey("AaSysLogSubstringSearchActive"),
    SYSLOG_RAD_UDP_BIND_ADDRESS = aaRadKey("SysLogUdpBindAddress"),
    SYSLOG_RAD_SOCKET_RX_BUFFER_SIZE = aaRadKey("AaSysLogSysComSocketRxBufferSize"),
    SYSLOG_RAD_POSTMORTEM_LOG_COUNT = aaRadKey("AaSysLogPostmortemLogCount")
};

// Tags. The logging service's own begin with "qox.service.aasyslog.".
#define SYSLOG_TAG(name) "qox.service.aasyslog." name
constexpr char SYSLOG_TAG_READY[] = SYSLOG_TAG("ready");
constexpr char SYSLOG_TAG_RAD_SYNCHED[] = "qox.service.aaconfig.rad.domain.1.synched";

// The steps of the logging service's start that watch these tags.
void AaSysLogWaitForOtherServices(); // returns once SysCom and the message broker are online
void SetMasterNode();
void AaSysLogRegisterEventStartupConfigReady();
void AaSysLogUnregisterEventStartupConfigReady();
void AaSysLogRegisterConfigEventCallbacks();
