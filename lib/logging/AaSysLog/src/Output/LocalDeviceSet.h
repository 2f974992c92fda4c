// The logging service's devices on this machine: startup log files, standard output, the log collector. Every
// active device gets the blocks of lines; a device that fails is tried again and then removed.
// ActiveDevices.h has the devices that serve other machines.
#pragma once
#include "Storage/Layout.h"
#include <array>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

struct SAaFileStream;

constexpr u32 domainAll = AASYSLOG_DOMAIN_COUNT;

class CSyslogOutput {
public:
    static constexpr u32 mostDevices = 12;
    // Called when a device closed itself (closedItself 1) or was removed after a failure (0).
    using Notify = void (*)(void* context, const char* deviceName, u32 domain, u32 closedItself);

    // Returns 0 registered, -1 incomplete, -2 already registered, -3 no room.
    i32 registerDevice(const SAaSysLogDevice* device);
    i32 unregisterDevice(const char* name); // -1 not registered
    const SAaSysLogDevice* getRegisteredDeviceByName(const char* name) const;

    // Opens the device. Returns 0 active, -1 not registered, -2 not opened. The first form takes all domains.
    i32 activateDevice(const char* name);
    i32 activateDevice(const char* name, u32 allDomains, u32 countsAsRemote, u32 domain);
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
    void removeActive(size_t index);

    // The active devices, in the order of their activation.
    std::vector<SAaSysLogDevice*> active_;
    std::array<SAaSysLogDevice, mostDevices> registered_{}; // a free slot has an empty name
    mutable std::recursive_mutex mutex_;
    std::unique_ptr<char[]> packetBuffer_;
    u32 packetSize_ = 0;
};

// Writes lines into a file until it has its full size, then closes itself.
class CSyslogDeviceFile {
public:
    CSyslogDeviceFile() = default;
    ~CSyslogDeviceFile();
    CSyslogDeviceFile(const CSyslogDeviceFile&) = delete;
    CSyslogDeviceFile& operator=(const CSyslogDeviceFile&) = delete;

    void construct(const char* fileName, u32 maximumSize);
    const std::string& fileName() const { return fileName_; }
    i32 registerIn(CSyslogOutput& output, const char* name);

    i32 open();
    i32 close();
    i32 write(u32 length, const char* data);

private:
    std::string fileName_;
    SAaFileStream* file_ = nullptr;
    u32 maximumSize_ = 0;
    u32 written_ = 0;
};

// Standard output.
class CSyslogDeviceSim {
public:
    i32 registerIn(CSyslogOutput& output, const char* name);
    i32 open();
    i32 close() { return 0; }
    i32 write(u32 length, const char* data);
};

// The log collector.
class CSyslogDeviceLogCol {
public:
    i32 registerIn(CSyslogOutput& output, const char* name);
    i32 open();
    i32 close() { return 0; }
    i32 write(u32 length, const char* data);
};
