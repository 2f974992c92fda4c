// Where the node's prints leave it. Everything here is called with the service lock held.
#pragma once
#include "Node/Config.h"
#include "Devices/Device.h"
#include "AaSysLogMsg.h"
#include "Node/SharedState.h"
#include <memory>

namespace aaSysLog::devices {

// The active devices. Until all that the output waits for is ready, packets are held back.
class Manager {
public:
    static constexpr u32 mostDevices = 19;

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
    static void outputDeviceWrite(const char* data, u32 length, u32 domain, const Device* except = nullptr);
    // A packet that comes in after it went out has been round a ring of nodes, for its lines bear their time
    // to the microsecond. False for lines that do not.
    static bool wasSent(const char* data, u32 length);
    static bool isHoldingPackets(); // that could go out now
    static void flushDevicesBuffers();

    static SPacketsConfiguration getPacketsConfiguration();
    static void printActiveDevices();

private:
    static void deviceWrite(const char* data, u32 length, u32 domain, const Device* except = nullptr);
};

} // namespace aaSysLog::devices
