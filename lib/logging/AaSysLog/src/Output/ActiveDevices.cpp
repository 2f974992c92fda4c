#include "PacketBuffer.h"
#include "SelfPrint.h"
#include "ActiveDevices.h"
#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdio>
#include <map>
#include <optional>
#include <string_view>

namespace aaSysLog::devices {

void Device::setName(const char* className, const char* format, ...)
{
    char name[512];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(name, sizeof name, format, arguments);
    va_end(arguments);
    name_ = name;
    selfPrint(Inf, "%s: Created %s", className, name);
}

Device::~Device()
{
    selfPrint(Inf, "%s: Removed %s", "~Device", name_.c_str());
}

namespace {

constexpr u32 heldBytes = 0xF00000;

struct State {
    std::map<u32, std::unique_ptr<Device>> devices;
    u32 awaited = 0;
    std::optional<PacketBuffer> held;
    std::array<size_t, 4096> sent{}; // hashes of the latest packets; no more are under way
    size_t sentCount = 0;
};

State& state() // never destroyed: the process prints until its very end
{
    static State* one = new State;
    return *one;
}

} // namespace

u32 Manager::add(std::unique_ptr<Device> device)
{
    constexpr char name[] = "add";
    if (!device)
        return 0;
    if (!device->isConstructed()) {
        selfPrint(Wrn, "%s: Failed to add new device %s. Device is not active", name,
                  device->getName().c_str());
        return 0;
    }
    auto& devices = state().devices;
    u32 id = 1;
    while (devices.contains(id))
        ++id;
    if (id > mostDevices) {
        selfPrint(Wrn, "%s: Failed to add new device %s. Maximum device count reached=%u", name,
                  device->getName().c_str(), id);
        return 0;
    }
    selfPrint(Inf, "%s: Add new device id=%u device %s", name, id, device->getName().c_str());
    devices.emplace(id, std::move(device));
    return id;
}

void Manager::remove(u32 id)
{
    auto found = state().devices.find(id);
    if (found == state().devices.end()) {
        selfPrint(Wrn, "%s: Failed to remove device deviceId=%u", "remove", id);
        return;
    }
    found->second->flushBuffer();
    selfPrint(Inf, "%s: removed device %s", "remove", found->second->getName().c_str());
    state().devices.erase(found);
}

void Manager::removeByObject(const Device* device)
{
    for (auto& [id, known] : state().devices)
        if (known.get() == device)
            return remove(id);
    selfPrint(Wrn, "%s: Failed to remove device", "removeByObject");
}

Device* Manager::getDevice(u32 id)
{
    auto found = state().devices.find(id);
    return found == state().devices.end() ? nullptr : found->second.get();
}

Device* Manager::getDeviceByVariant(EVariant variant)
{
    for (auto& [id, device] : state().devices)
        if (device->getVariant() == variant)
            return device.get();
    return nullptr;
}

bool Manager::isActive()
{
    return !state().devices.empty() || state().awaited != 0;
}

void Manager::awaitOutput()
{
    state().awaited = SYSLOG_DEVICE_ID_UDP | SYSLOG_DEVICE_ID_SIC | SYSLOG_RAD_SYNCHED | SYSLOG_MASTERNID_SET;
}

const char* Manager::getDeviceName(u32 deviceId)
{
    switch (deviceId) {
    case SYSLOG_DEVICE_ID_FILE:
        return "SYSLOG_DEVICE_ID_FILE";
    case SYSLOG_DEVICE_ID_UDP:
        return "SYSLOG_DEVICE_ID_UDP";
    case SYSLOG_DEVICE_ID_SIC:
        return "SYSLOG_DEVICE_ID_SIC";
    case SYSLOG_RAD_SYNCHED:
        return "SYSLOG_RAD_SYNCHED";
    case SYSLOG_MASTERNID_SET:
        return "SYSLOG_MASTERNID_SET";
    case SYSLOG_DEVICES_OK:
        return "SYSLOG_DEVICES_OK";
    default:
        selfPrint(Err, "%s(): invalid deviceId=%u", __func__, deviceId);
        return "SYSLOG_DEVICE_INVALID";
    }
}

u32 Manager::informOutputReady(u32 ready)
{
    u32& awaited = state().awaited;
    if (awaited != 0 && (awaited &= ~ready) == 0)
        selfPrint(Inf, "%s: All needed devices are ready, prints can be forwarded out", "informOutputReady");
    return awaited;
}

void Manager::forceOutputActivation()
{
    constexpr char name[] = "forceOutputActivation";
    u32& awaited = state().awaited;
    if (awaited == 0)
        return;
    selfPrint(Wrn, "%s: outputReady=%u", name, awaited);
    for (u32 id = 1; id <= awaited; id <<= 1)
        if (awaited & id)
            selfPrint(Wrn, "%s: %s is not active", name, getDeviceName(id));
    awaited = 0;
}

bool Manager::isHoldingPackets()
{
    return state().awaited == 0 && state().held;
}

void Manager::outputDeviceWrite(const char* data, u32 length, u32 domain, const Device* except)
{
    auto& held = state().held;
    bool ready = state().awaited == 0;
    if (length != 0 && (held || !ready)) {
        if (!held)
            held.emplace(heldBytes);
        held->add(data, length, domain);
        length = 0;
    }
    if (!ready)
        return;
    if (held) {
        for (int i = 0; i < 2 && !held->isEmpty(); ++i) {
            PacketBuffer::Packet packet = held->take();
            deviceWrite(packet.data.data(), u32(packet.data.size()), packet.domain);
        }
        if (held->isEmpty())
            held.reset();
    }
    if (length != 0)
        deviceWrite(data, length, domain, except);
}

bool Manager::wasSent(const char* data, u32 length)
{
    const std::string_view packet(data, length);
    const auto& sent = state().sent;
    return std::ranges::find(sent, std::hash<std::string_view>()(packet)) != sent.end() &&
           packet.find("Z> ") != packet.npos;
}

void Manager::deviceWrite(const char* data, u32 length, u32 domain, const Device* except)
{
    constexpr char name[] = "deviceWrite";
    auto& devices = state().devices;
    if (!devices.empty())
        state().sent[state().sentCount++ % state().sent.size()] =
            std::hash<std::string_view>()({data, length});
    for (auto at = devices.begin(); at != devices.end();) {
        Device& device = *at->second;
        EWriteResult result = &device == except || (device.getType() == 0 && device.getLogDomain() != domain)
                                  ? EWriteResult_Ok
                                  : device.write(data, length);
        if (result == EWriteResult_Ok) {
            ++at;
            continue;
        }
        if (result == EWriteResult_Full)
            selfPrint(Inf, "%s: device %s is full. Removing device from active list", name,
                      device.getName().c_str());
        else
            selfPrint(Inf, "%s: write failed size=%u. Removing device from active list %s", name, length,
                      device.getName().c_str());
        at = devices.erase(at);
    }
}

void Manager::flushDevicesBuffers()
{
    for (auto& [id, device] : state().devices)
        device->flushBuffer();
}

SPacketsConfiguration Manager::getPacketsConfiguration()
{
    const u32 size = aaSyslogTagConfiguration().packetSize;
    return {size, size - 300, 5};
}

void Manager::printActiveDevices()
{
    constexpr char name[] = "printActiveDevices";
    for (auto& [id, device] : state().devices)
        selfPrint(Inf, "%s: Active device list, id=%u device %s", name, id, device->getName().c_str());
    if (state().devices.empty())
        selfPrint(Inf, "%s: Active device list is empty", name);
}

} // namespace aaSysLog::devices
