// Chooses the device for the output mode. Call everything here with the service lock held.
#pragma once
#include "ActiveDevices.h"

namespace aaSysLog::devices {

struct SAaSysLogDirectUdpOutputConfiguration {
    u8 address[16];
    u32 port;
    u32 dscp;
    u8 mac[6];
    u8 padding[2];

    bool operator==(const SAaSysLogDirectUdpOutputConfiguration&) const = default;
};

// Opens the one device that the configured output mode needs, and serves a remote syslog server on request.
class OutputDeviceManager {
public:
    // Uses the configuration; control settings replace its output mode and targets.
    void updateOutputMode(const SAaSysLogCtrlParams* settings = nullptr);
    void updateOutputMode(const SAaSysLogDirectUdpOutputConfiguration& direct);

    // For the master node. They return the status for the response.
    u32 activateRemoteSyslogServer(AaSysLogRemoteSyslogStartReq& request);
    u32 deactivateRemoteSysLogServer();
    // For other nodes, when the master's R&D value changes.
    void activateRemoteSysLogServerSlave();
    void deactivateRemoteSysLogServerSlave();

    u32 getDeviceVariant() const { return deviceVariant_; } // EVariant, 0 at first
    Device* outputDevice() const;                           // NULL: none

private:
    SAaSysLogConfigParameters candidate() const;
    bool change(const SAaSysLogConfigParameters& to);
    bool isOutputModeChangeRequired(const SAaSysLogConfigParameters& to) const;
    void removeOldOutput(const SAaSysLogConfigParameters& to);
    void activateOutput();
    void use(std::unique_ptr<Device> device, EVariant variant);
    bool reuseRemoteDevice(EVariant variant);
    std::unique_ptr<Device> directUdp() const; // NULL without a valid IPv6 destination

    SAaSysLogConfigParameters config_{.outputMode = outputOff};
    u32 deviceId_ = 0;       // 0: none
    u32 remoteDeviceId_ = 0; // serves the remote syslog server
    u32 deviceVariant_ = 0;
};
OutputDeviceManager& outputDeviceManager();

} // namespace aaSysLog::devices
