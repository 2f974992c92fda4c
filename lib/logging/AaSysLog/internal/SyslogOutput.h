// Where the node's prints leave it: the active devices, and the choice of the one that the output mode asks
// for. Everything here is called with the service lock held.
#pragma once
#include "AaSysLogConfig.h"
#include "AaSysLogDevice.h"
#include "AaSysLogMsg.h"
#include "AaSysLogShared.h"
#include <memory>

namespace aaSysLog::devices {

// The active devices. Until all that the output waits for is ready, packets are held back.
class Manager {
public:
    static constexpr u32 DEVICES = 19;

    static u32 add(std::unique_ptr<Device> device); // its id, 0 when it was refused
    static void remove(u32 id);
    static void removeByObject(const Device* device);
    static Device* getDevice(u32 id);
    static Device* getDeviceByVariant(EVariant variant);
    static bool isActive(); // packets are worth keeping

    // EAaSysLogDeviceId bits; gives those still awaited. A new service awaits them all.
    static void awaitOutput();
    static u32 informOutputReady(u32 ready);
    static void forceOutputActivation();

    // Blocks of lines, each line ended by a NUL. Length 0 lets packets that were held back go on their way.
    static void outputDeviceWrite(const char* data, u32 length, u32 domain);
    static bool isHoldingPackets(); // that could go out now
    static void flushDevicesBuffers();

    static SPacketsConfiguration getPacketsConfiguration();
    static void printActiveDevices();

private:
    static void deviceWrite(const char* data, u32 length, u32 domain);
};

struct SAaSysLogDirectUdpOutputConfiguration {
    u8 address[16];
    u32 port;
    u32 dscp;
    u8 mac[6];
};

// Turns the configured output mode into one device, and serves a remote syslog server on request.
class OutputDeviceManager {
public:
    // From the configuration; control settings replace its output mode and targets.
    void updateOutputMode(const SAaSysLogCtrlParams* settings = nullptr);
    void updateOutputMode(const SAaSysLogDirectUdpOutputConfiguration& direct);

    // On the master node; they give the status of the answer.
    u32 activateRemoteSyslogServer(AaSysLogRemoteSyslogStartReq& request);
    u32 deactivateRemoteSysLogServer();
    // On other nodes, when the master's R&D value changes.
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

    SAaSysLogConfigParameters config_{.udpAddressType = 1};
    u32 deviceId_ = 0;       // 0: none
    u32 remoteDeviceId_ = 0; // serves the remote syslog server
    u32 deviceVariant_ = 0;
};
OutputDeviceManager& outputDeviceManager();

} // namespace aaSysLog::devices
