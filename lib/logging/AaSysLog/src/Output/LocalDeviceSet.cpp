#include "LocalDeviceSet.h"
#include "SelfPrint.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr size_t nameLength = sizeof SAaSysLogDevice::name - 1;

bool hasName(const SAaSysLogDevice& device, const char* name)
{
    return name && device.name[0] && strncmp(device.name, name, nameLength) == 0;
}

} // namespace

i32 CSyslogOutput::registerDevice(const SAaSysLogDevice* device)
{
    constexpr char name[] = "CSyslogOutput_RegisterDevice";
    if (!device || !device->name[0] || !device->open || !device->close || !device->write) {
        selfPrint(Wrn, "%s(): Trying to add incompatible device!", name);
        return -1;
    }
    std::lock_guard lock(mutex_);
    if (getRegisteredDeviceByName(device->name)) {
        selfPrint(Dbg, "%s(): Device %s is already registered!", name, device->name);
        return -2;
    }
    auto free =
        std::find_if(registered_.begin(), registered_.end(), [](auto& slot) { return !slot.name[0]; });
    if (free == registered_.end()) {
        selfPrint(Wrn, "%s(): Maximum registered devices reached!", name);
        return -3;
    }
    *free = *device;
    free->name[nameLength] = '\0';
    return 0;
}

i32 CSyslogOutput::unregisterDevice(const char* name)
{
    std::lock_guard lock(mutex_);
    SAaSysLogDevice* device = getRegisteredDeviceByName(name);
    if (!device)
        return -1;
    deactivateDevice(name);
    std::erase(active_, device); // also a device that did not close
    *device = {};
    return 0;
}

SAaSysLogDevice* CSyslogOutput::getRegisteredDeviceByName(const char* name)
{
    auto device =
        std::find_if(registered_.begin(), registered_.end(), [=](auto& d) { return hasName(d, name); });
    return device == registered_.end() ? nullptr : &*device;
}

i32 CSyslogOutput::activateDevice(const char* name, u32 domain)
{
    const bool isForAll = domain == domainAll;
    const char* function =
        isForAll ? "CSyslogOutput_ActivateDevice" : "CSyslogOutput_ActivateDeviceSelective";
    std::lock_guard lock(mutex_);
    SAaSysLogDevice* device = getRegisteredDeviceByName(name);
    if (!device) {
        selfPrint(Dbg, "%s Device %s not found", function, name ? name : "(null)");
        return -1;
    }
    bool isActive = isActiveDevice(name);
    if (!isActive && device->open(device->context) != 0) {
        selfPrint(Dbg, "%s Device %s open failed", function, name);
        return -2;
    }
    device->allDomains = device->countsAsRemote = isForAll;
    device->domain = domain;
    if (!isActive)
        active_.push_back(device);
    return 0;
}

i32 CSyslogOutput::deactivateDevice(const char* name)
{
    std::lock_guard lock(mutex_);
    auto device = std::ranges::find_if(active_, [=](auto* d) { return hasName(*d, name); });
    if (device == active_.end())
        return 1;
    if ((*device)->close((*device)->context) != 0)
        return 2;
    active_.erase(device);
    return 0;
}

void CSyslogOutput::deactivateAllDevices()
{
    constexpr char name[] = "CSyslogOutput_DeactivateAllDevices";
    std::lock_guard lock(mutex_);
    std::erase_if(active_, [&](SAaSysLogDevice* device) {
        if (strstr(device->name, "startup_")) {
            selfPrint(Inf, "%s(): Startup device %s not removed", name, device->name);
            return false;
        }
        if (i32 result = device->close(device->context))
            selfPrint(Dbg, "%s(): Device '%s' close failed, result=%d", name, device->name, result);
        return true;
    });
}

bool CSyslogOutput::isActiveDevice(const char* name) const
{
    std::lock_guard lock(mutex_);
    return std::any_of(active_.begin(), active_.end(), [=](auto* device) { return hasName(*device, name); });
}

bool CSyslogOutput::isAnyDeviceActive() const
{
    std::lock_guard lock(mutex_);
    return !active_.empty();
}

const SAaSysLogDevice* CSyslogOutput::domainDevice(u32 domain) const
{
    std::lock_guard lock(mutex_);
    auto device = std::find_if(active_.begin(), active_.end(),
                               [=](auto* d) { return d->allDomains == 0 && d->domain == domain; });
    return device == active_.end() ? nullptr : *device;
}

void CSyslogOutput::write(u32 length, const char* data, u32 domain, void* notifyContext, Notify notify)
{
    constexpr char name[] = "CSyslogOutput_Write";
    constexpr int retries = 3;
    if (length == 0)
        return;
    std::lock_guard lock(mutex_);
    for (size_t i = 0; i < active_.size();) {
        SAaSysLogDevice& device = *active_[i];
        if (device.allDomains == 0 && device.domain != domain) {
            ++i;
            continue;
        }
        i32 written = device.write(device.context, length, data);
        if (written >= 0 && u32(written) != length)
            selfPrint(Wrn, "%s(): Device '%s' write failed, expected=%d written=%d", name, device.name,
                      length, written);
        for (int retry = 0; retry < retries && written >= 0 && u32(written) != length; ++retry) {
            selfPrint(Inf, "%s(): Device '%s' write retry%d", name, device.name, retry);
            written = device.write(device.context, length, data);
        }
        if (written >= 0 && u32(written) == length) {
            ++i;
            continue;
        }
        // notify() may activate a device again that closed itself, so take it out of the list first.
        const SAaSysLogDevice gone = device;
        active_.erase(active_.begin() + std::ptrdiff_t(i));
        if (written == -1)
            selfPrint(Inf, "%s(): Device '%s' closed itself", name, gone.name);
        else if (written == -2)
            selfPrint(Err, "%s(): RAM device failed, unregistered!", name);
        else
            selfPrint(Err, "%s(): Remove device '%s', even recovery failed", name, gone.name);
        if (notify && written != -2)
            notify(notifyContext, gone.name, gone.domain, written == -1);
    }
}

void CSyslogOutput::setPacketSize(u32 size)
{
    std::lock_guard lock(mutex_);
    packetBuffer_ = std::make_unique<char[]>(size);
    packetSize_ = size;
}
