#include "AaConfigRad.h"
#include "Devices/IpAddr.h"
#include "Devices/CompressedDevices.h"
#include "Devices/DeviceRemoteUdp.h"
#include "SelfPrint.h"
#include "OutputMode.h"
#include <cstring>

namespace aaSysLog::devices {

namespace {

using Config = SAaSysLogConfigParameters;
constexpr u32 ipv6Type = 2; // udpAddressType

IpAddr ipv4Destination(const Config& config)
{
    return IpAddr(CSysLogIpAddr_u8TabToU32(config.udpAddress));
}
IpAddr ipv6Destination(const Config& config)
{
    IpAddr::Bytes bytes;
    memcpy(bytes.data(), config.udpAddresV6, bytes.size());
    return IpAddr(bytes);
}

bool isRemoteServerOn()
{
    return AaConfigRadGetValue(radRemoteServerMode) != 0;
}

// Sets the value in this process, then in the whole system. Returns where this failed, or NULL.
const char* setRemoteServerMode(u32 value)
{
    if (AaConfigRadSetValue(radRemoteServerMode, value) != EAaConfigRet_Ok)
        return "locally";
    if (AaConfigRadSetMasterValue(radRemoteServerMode, value) != EAaConfigRet_Ok)
        return "globally";
    return nullptr;
}

} // namespace

OutputDeviceManager& outputDeviceManager()
{
    static OutputDeviceManager* one = new OutputDeviceManager;
    return *one;
}

Device* OutputDeviceManager::outputDevice() const
{
    Device* device = Manager::getDevice(deviceId_);
    return device && device->getVariant() == deviceVariant_ ? device : nullptr; // it may have failed
}

Config OutputDeviceManager::candidate() const
{
    Config config = aaSyslogNodeConfiguration();
    static_cast<DirectUdpDestination&>(config) = config_;
    return config;
}

void OutputDeviceManager::updateOutputMode(const SAaSysLogCtrlParams* settings)
{
    constexpr char name[] = "updateOutputMode";
    selfPrint(Inf, "%s START deviceId=%u deviceVariant=%u", name, deviceId_, deviceVariant_);
    Config to = candidate();
    if (settings) {
        to.outputMode = settings->outputMode;
        if (settings->udpPort != 0) { // otherwise, the configured target stays
            memcpy(to.udpAddress, settings->udpAddress, sizeof to.udpAddress);
            to.udpPort = settings->udpPort;
        }
        to.sicAddress = settings->sicAddress;
    }
    if (change(to))
        selfPrint(Inf, "%s END eviceId=%u deviceVariant=%u", name, deviceId_, deviceVariant_);
    else
        selfPrint(Inf, "%s END output mode change not required", name);
}

void OutputDeviceManager::updateOutputMode(const SAaSysLogDirectUdpOutputConfiguration& direct)
{
    constexpr char name[] = "updateOutputMode";
    selfPrint(Inf, "%s START(SAaSysLogDirectUdpOutputConfiguration) deviceId=%u deviceVariant=%u", name,
              deviceId_, deviceVariant_);
    Config to = candidate();
    to.udpAddressType = ipv6Type;
    selfPrint(Dbg, "%s(): setting ipv6", name);
    memcpy(to.udpAddresV6, direct.address, sizeof to.udpAddresV6);
    to.udpPortV6 = direct.port;
    to.udpDscp = direct.dscp;
    change(to);
    selfPrint(Inf, "%s END deviceId=%u deviceVariant=%u udpAddressType=%u", name, deviceId_, deviceVariant_,
              config_.udpAddressType);
}

bool OutputDeviceManager::change(const Config& to)
{
    if (!isOutputModeChangeRequired(to))
        return false;
    removeOldOutput(to);
    config_ = to;
    activateOutput();
    Manager::printActiveDevices();
    return true;
}

bool OutputDeviceManager::isOutputModeChangeRequired(const Config& to) const
{
    constexpr char name[] = "isOutputModeChangeRequired";
    if (deviceId_ == 0 || to.outputMode != config_.outputMode)
        return true;
    const bool toIpv6 = to.udpAddressType == ipv6Type;
    switch (deviceVariant_) {
    case EVariant_Sic:
    case EVariant_CompressedSic: {
        if (toIpv6 && (config_.outputMode == outputLocal || config_.outputMode == outputCompressedLocal))
            return true;
        if (auto* device = dynamic_cast<DeviceSic*>(outputDevice()))
            return device->getTargetSicAddress() != to.sicAddress;
        selfPrint(Err, "%s(): Not found EVariant_Sic device", name);
        return true;
    }
    case EVariant_Udp:
    case EVariant_CompressedUdp: {
        auto* device = dynamic_cast<DeviceUdp*>(outputDevice());
        if (!device) {
            selfPrint(Err, "%s(): Not found EVariant_Udp device", name);
            return true;
        }
        if (toIpv6)
            return device->getAddress() != ipv6Destination(to) || device->getPort() != to.udpPortV6;
        return to.udpAddressType == 1 &&
               (device->getAddress() != ipv4Destination(to) || device->getPort() != to.udpPort);
    }
    case EVariant_RemoteServer:
        selfPrint(Inf, "%s(): Remote SysLog server is active", name);
        return false;
    default:
        selfPrint(Wrn, "%s Invalid deviceVariant=%u", name, deviceVariant_);
        return true;
    }
}

void OutputDeviceManager::removeOldOutput(const Config& to)
{
    constexpr char name[] = "removeOldOutput";
    selfPrint(Inf, "%s Changing output mode from %d to %d deviceId=%u deviceVariant=%u", name,
              config_.outputMode, to.outputMode, deviceId_, deviceVariant_);
    if (deviceId_ == 0)
        return;
    if (deviceId_ == remoteDeviceId_)
        selfPrint(Inf, "%s Remote syslog server active - device not removed", name);
    else if (outputDevice())
        Manager::remove(deviceId_);
    deviceId_ = 0;
    deviceVariant_ = EVariant_Removed;
}

void OutputDeviceManager::use(std::unique_ptr<Device> device, EVariant variant)
{
    deviceId_ = Manager::add(std::move(device));
    deviceVariant_ = variant;
}

// On a slave, the remote syslog server's device may already have the destination that the output needs.
bool OutputDeviceManager::reuseRemoteDevice(EVariant variant)
{
    Device* remote = Manager::getDevice(remoteDeviceId_);
    if (!remote || remote->getVariant() != variant)
        return false;
    deviceId_ = remoteDeviceId_;
    deviceVariant_ = variant;
    return true;
}

std::unique_ptr<Device> OutputDeviceManager::directUdp() const
{
    IpAddr destination = ipv6Destination(config_);
    if (!destination.isValid())
        return nullptr;
    return std::make_unique<DeviceUdp>(destination, config_.udpPortV6, IpAddr(config_.udpBindAddress),
                                       config_.udpDscp);
}

void OutputDeviceManager::activateOutput()
{
    constexpr char name[] = "activateOutput";
    const Config& c = config_;
    const bool isMaster = IsMasterNode(), isIpv6 = c.udpAddressType == ipv6Type;
    const IpAddr bindAddress(c.udpBindAddress);
    auto udp = [&] {
        use(std::make_unique<DeviceUdp>(ipv4Destination(c), c.udpPort, bindAddress, c.udpDscp), EVariant_Udp);
    };
    auto sic = [&](u32 target) { use(std::make_unique<DeviceSic>(target), EVariant_Sic); };

    switch (c.outputMode) {
    case outputOff:
        deviceVariant_ = EVariant_NoOutput;
        break;
    case outputDefault:
    case outputLocal:
        if (isMaster) {
            udp();
        } else if (isIpv6) {
            if (reuseRemoteDevice(EVariant_Udp))
                break;
            if (auto device = directUdp())
                use(std::move(device), EVariant_Udp);
            else
                selfPrint(Wrn, "%s: ip not valid", name);
        } else {
            selfPrint(Dbg, "%s: ipv6 is not set", name);
            if (!reuseRemoteDevice(EVariant_Sic))
                sic(c.sicAddressLocal);
        }
        break;
    case outputUdp:
        udp();
        break;
    case outputSic:
        if (c.sicAddress != c.sicAddressLocal || !reuseRemoteDevice(EVariant_Sic))
            sic(c.sicAddress);
        break;
    case outputConsole:
        use(std::make_unique<DeviceSim>(), EVariant_Sim);
        break;
    case outputRemote:
        sic(c.sicAddressRemote);
        break;
    case outputCompressedLocal:
        if (isMaster)
            use(std::make_unique<DeviceCompressedUdp>(ipv4Destination(c), c.udpPort, bindAddress,
                                                      Manager::getPacketsConfiguration()),
                EVariant_CompressedUdp);
        else if (isIpv6 && ipv6Destination(c).isValid())
            use(std::make_unique<DeviceCompressedUdp>(ipv6Destination(c), c.udpPortV6, bindAddress,
                                                      Manager::getPacketsConfiguration()),
                EVariant_CompressedUdp);
        else
            use(std::make_unique<DeviceCompressedSic>(c.sicAddressLocal, Manager::getPacketsConfiguration()),
                EVariant_CompressedSic);
        break;
    case outputCompressedRemote:
        use(std::make_unique<DeviceCompressedSic>(c.sicAddressRemote, Manager::getPacketsConfiguration()),
            EVariant_CompressedSic);
        break;
    default:
        selfPrint(Wrn, "%s Invalid outputMode=%u", name, c.outputMode);
    }
}

// --- remote syslog server ---

namespace {

enum EAddressType : u32 { DestinationAddress = 0, SourceAddress = 1 };

bool validateIpAddress(char (&address)[48], u32 dscp, EAddressType type)
{
    constexpr char name[] = "validateIpAddress";
    const char* typeName = type == DestinationAddress ? "DestinationAddress" : "SourceAddress";
    address[sizeof address - 1] = '\0';
    if (address[0]) {
        if (IpAddr(address).isValid())
            return true;
        selfPrint(Err, "%s: Invalid parameter: %s = <QOXMCU_65>%s</QOXMCU_65>", name, typeName, address);
        return false;
    }
    selfPrint(Wrn, "%s: Null parameter: %s", name, typeName);
    if (type == DestinationAddress) {
        selfPrint(Err, "%s: destination address can't be empty!", name);
        return false;
    }
    strcpy(address, "0");
    if (dscp != 0)
        selfPrint(Err, "%s: dscp value can't be used without sourceAddress!", name);
    return dscp == 0;
}

bool areRemoteSysLogServerParamsCorrect(AaSysLogRemoteSyslogStartReq& request)
{
    const char* invalid =
        request.logFormat != EAaSysLogLogFormat_Plain && request.logFormat != EAaSysLogLogFormat_Rfc5424
            ? "logFormat"
        : request.destinationPort == 0 || request.destinationPort >= 65535 ? "destinationPort"
        : request.korvaId == 0 || request.korvaId == 0xFFFFFFFF            ? "korvaId"
                                                                           : nullptr;
    if (invalid) {
        selfPrint(Err, "%s: Invalid parameter: %s", "areRemoteSysLogServerParamsCorrect", invalid);
        return false;
    }
    bool sourceOk = validateIpAddress(request.sourceAddress, request.dscp, SourceAddress);
    return validateIpAddress(request.destinationAddress, request.dscp, DestinationAddress) && sourceOk;
}

} // namespace

u32 OutputDeviceManager::activateRemoteSyslogServer(AaSysLogRemoteSyslogStartReq& request)
{
    constexpr char name[] = "activateRemoteSyslogServer";
    if (isRemoteServerOn()) {
        selfPrint(Wrn, "%s Remote syslog server is already enabled.", name);
        return 2;
    }
    if (!areRemoteSysLogServerParamsCorrect(request)) {
        selfPrint(Err, "%s Requested paramaters are invalid.", name);
        return 1;
    }
    if (config_.outputMode == outputCompressedLocal || config_.outputMode == outputCompressedRemote) {
        selfPrint(Wrn, "%s Can't enable remote syslog server, because compressed output is enabled.", name);
        return 5;
    }
    selfPrint(Inf, "%s On master - activating udp remote device", name);
    remoteDeviceId_ = Manager::add(std::make_unique<DeviceRemoteUdp>(request));
    if (remoteDeviceId_ == 0)
        return 5;
    const char* failed = setRemoteServerMode(request.logFormat);
    if (!failed)
        return 0;
    selfPrint(Err, "%s: Setting logFormat %s to %d failed", name, failed, request.logFormat);
    // The request fails, so nothing may go on running that the client believes to be off.
    Manager::remove(remoteDeviceId_);
    remoteDeviceId_ = 0;
    AaConfigRadSetValue(radRemoteServerMode, 0);
    return 5;
}

u32 OutputDeviceManager::deactivateRemoteSysLogServer()
{
    constexpr char name[] = "deactivateRemoteSysLogServer";
    if (!IsMasterNode()) {
        selfPrint(Err,
                  "%s Failed to disable remote syslog server - stop request send to node which isn't master",
                  name);
        return 4;
    }
    if (!isRemoteServerOn()) {
        selfPrint(Wrn, "%s Remote syslog server is already disabled.", name);
        return 1;
    }
    selfPrint(Inf, "%s On master - deactivating udp remote device", name);
    Manager::remove(remoteDeviceId_);
    remoteDeviceId_ = 0;
    const char* failed = setRemoteServerMode(0);
    if (failed)
        selfPrint(Err, "%s Failed to disable remote syslog server rad %s", name, failed);
    return failed ? 4 : 0;
}

void OutputDeviceManager::activateRemoteSysLogServerSlave()
{
    constexpr char name[] = "activateRemoteSysLogServerSlave";
    if (config_.outputMode == outputLocal || config_.outputMode == outputRemote) {
        selfPrint(Inf, "%s Using already active output for remote syslog purposes", name);
        remoteDeviceId_ = deviceId_;
    } else if (config_.outputMode != outputOff) {
        selfPrint(Wrn,
                  "%s Not recommended output mode used(flag 0x10041) please check your configuration against "
                  "AaSysLog API document! Output mode not changed, relaying on custom user settings.",
                  name);
    } else if (remoteDeviceId_ == 0) { // the master may notify twice
        std::unique_ptr<Device> device;
        if (config_.udpAddressType == ipv6Type)
            device = directUdp();
        selfPrint(Inf, "%s activating %s device", name, device ? "direct udp" : "sic");
        if (!device)
            device = std::make_unique<DeviceSic>(config_.sicAddressLocal);
        remoteDeviceId_ = Manager::add(std::move(device));
    }
}

void OutputDeviceManager::deactivateRemoteSysLogServerSlave()
{
    constexpr char name[] = "deactivateRemoteSysLogServerSlave";
    if (remoteDeviceId_ == 0)
        return;
    if (remoteDeviceId_ == deviceId_) {
        selfPrint(Inf, "%s output on slave is active, no need to remove device", name);
    } else {
        selfPrint(Inf, "%s output on slave is inactive, disabling outputmode", name);
        Manager::remove(remoteDeviceId_);
    }
    remoteDeviceId_ = 0;
}

} // namespace aaSysLog::devices
