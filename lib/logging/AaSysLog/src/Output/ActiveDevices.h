// The devices that send the node's prints to other places. Call everything here with the service lock held.
#pragma once
#include "Node/Config.h"
#include "Devices/Device.h"
#include "AaSysLogMsg.h"
#include "Node/SharedState.h"
#include <memory>

namespace aaSysLog::devices {

// The active devices. Packets are held back until everything that the output needs is ready.
class Manager {
public:
    static constexpr u32 mostDevices = 19;

    static u32 add(std::unique_ptr<Device> device); // returns its id, or 0 if it was refused
    static void remove(u32 id);
    static void removeByObject(const Device* device);
    static Device* getDevice(u32 id);
    static Device* getDeviceByVariant(EVariant variant);
    static bool isActive(); // true if there is a device, or may be one soon

    // awaitOutput starts to wait for everything that the output needs. informOutputReady notes what is ready
    // and returns what is still missing, as EAaSysLogDeviceId bits.
    static void awaitOutput();
    static u32 informOutputReady(u32 ready);
    static void forceOutputActivation();
    static const char* getDeviceName(u32 deviceId); // of an EAaSysLogDeviceId

    // Sends lines, each ended by a NUL, to the devices. With length 0, it only sends the packets that were
    // held back.
    static void outputDeviceWrite(const char* data, u32 length, u32 domain, const Device* except = nullptr);
    // True if this node has sent this packet before, and it has come back through other nodes. New packets
    // are never equal to earlier ones, because their lines contain the time in microseconds. False for lines
    // without such a time.
    static bool wasSent(const char* data, u32 length);
    static bool isHoldingPackets(); // true if they could be sent now
    static void flushDevicesBuffers();

    static SPacketsConfiguration getPacketsConfiguration();
    static void printActiveDevices();

private:
    static void deviceWrite(const char* data, u32 length, u32 domain, const Device* except = nullptr);
};

} // namespace aaSysLog::devices
