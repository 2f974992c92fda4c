// The logging service's devices on this machine: startup log files, standard output, the log collector. Every
// active device gets the blocks of lines; a device that fails is tried again and then removed.
// ActiveDevices.h has the devices that serve other machines.
#pragma once
#include "Files/TextFile.h"
#include "Storage/Layout.h"
#include <array>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

constexpr u32 domainAll = AASYSLOG_DOMAIN_COUNT;

class CSyslogOutput {
public:
    static constexpr u32 mostDevices = 12;
    // Called when a device closed itself (closedItself 1) or was removed after a failure (0).
    using Notify = void (*)(void* context, const char* deviceName, u32 domain, u32 closedItself);

    // Returns 0 registered, -1 incomplete, -2 already registered, -3 no room.
    i32 registerDevice(const SAaSysLogDevice* device);
    template <class Device>
    i32 registerDevice(const char* name, Device& device)
    {
        SAaSysLogDevice record{};
        strncpy(record.name, name, sizeof record.name - 1);
        record.open = [](void* self) { return static_cast<Device*>(self)->open(); };
        record.close = [](void* self) { return static_cast<Device*>(self)->close(); };
        record.write = [](void* self, u32 length, const char* data) {
            return static_cast<Device*>(self)->write(length, data);
        };
        record.context = &device;
        return registerDevice(&record);
    }
    i32 unregisterDevice(const char* name); // -1 not registered

    // Opens the device. Returns 0 active, -1 not registered, -2 not opened.
    i32 activateDevice(const char* name, u32 domain = domainAll);
    i32 deactivateDevice(const char* name); // 1 not active, 2 not closed
    void deactivateAllDevices();            // except those of startup logs
    bool isActiveDevice(const char* name) const;
    bool isAnyDeviceActive() const;
    // The active device that takes only this domain, as startup logs do.
    const SAaSysLogDevice* domainDevice(u32 domain) const;

    // Writes length bytes of lines, each ended by a NUL.
    void write(u32 length, const char* data, u32 domain, void* notifyContext = nullptr,
               Notify notify = nullptr);

    void setPacketSize(u32 size);
    u32 packetSize() const { return packetSize_; } // 0 until the configuration is known
    char* packetBuffer() const { return packetBuffer_.get(); }

private:
    SAaSysLogDevice* getRegisteredDeviceByName(const char* name);

    // The active devices, in the order of their activation.
    std::vector<SAaSysLogDevice*> active_;
    std::array<SAaSysLogDevice, mostDevices> registered_{}; // a free slot has an empty name
    mutable std::recursive_mutex mutex_;
    std::unique_ptr<char[]> packetBuffer_;
    u32 packetSize_ = 0;
};

// The devices. open and close return 0 or an error.

// Writes lines into a file until it has its full size, then closes itself.
class CSyslogDeviceFile {
public:
    void construct(const char* fileName, u32 maximumSize);
    const std::string& fileName() const { return fileName_; }

    i32 open();
    i32 close();
    i32 write(u32 length, const char* data);

private:
    std::string fileName_;
    std::optional<aaSysLog::TextFile> file_;
    u32 maximumSize_ = 0;
};

struct CSyslogDeviceLogCol { // the log collector
    i32 open() { return 0; }
    i32 close() { return 0; }
    i32 write(u32 length, const char* data);
};

void aaSyslogWriteToConsole(const char* data, u32 length);
