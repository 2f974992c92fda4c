/*
 * Keeps the SYSTEM logs of the process and directs prints, timeouts and archive requests to them
 * by feature id. activateSystemLog reads the settings and creates the general log;
 * activateFeatureSystemLog then adds logs that share its path and time window. DeviceSystem does
 * no locking, so each entry point takes the manager's mutex before it touches a device.
 * shutdownSystemDevices has to be called at the end, because it is what writes the last prints.
 */
#include "SystemLog.h"
#include "AaConfigRad.h"
#include "AaGuards.h"
#include "AaTagValues.h"
#include "AaWire.h"
#include "DeviceSystem.h"
#include "SelfPrint.h"
#include "SystemFiles.h"
#include <list>

namespace aaSysLog::systemPrinting {

namespace {

// These R&D parameters have no name.
constexpr u32 radLogSize = 0x3F0003, radLogCount = 0x3F0004, radTimeWindow = 0x3F0005,
              radTimeWindowSize = 0x3F0006;

struct SystemDeviceManager {
    std::mutex mutex;
    DeviceSystem::Settings settings{};
    // A DeviceSystem can be neither copied nor moved; the list builds it in place and never
    // relocates it.
    std::list<DeviceSystem> devices; // the general log first

    DeviceSystem* find(u32 featureId)
    {
        const auto device = std::ranges::find(devices, featureId, &DeviceSystem::getFeatureId);
        return device == devices.end() ? nullptr : &*device;
    }
    bool createDevice(const DeviceSystem::Settings& own, u32 featureId, const std::string& featureName)
    {
        // The constructor cannot return a failure, so the device is built in the list first and
        // taken out again if it has no file name.
        if (devices.emplace_back(own, featureId, featureName).isConstructed())
            return true;
        devices.pop_back();
        return false;
    }
};

SystemDeviceManager& systemDeviceManager()
{
    // Never deleted, so threads that still print while the process exits find a valid manager. The
    // devices' destructors therefore do not run by themselves at exit.
    static auto& one = *new SystemDeviceManager;
    return one;
}

u32 readTagRadValue(const char* tag, u32 key)
{
    // An R&D value other than 0 wins over the tag. If both are missing the result is 0, which
    // keeps the general log off.
    const u32 value = AaConfigRadGetValue(key);
    return value ? value : aaTagU32(tag).value_or(0);
}

} // namespace

bool activateSystemLog()
{
    // The window is kept in microseconds in 32 bits. 4294 seconds give 4,294,000,000, which still
    // fits; 4295 would overflow. A setting of 5000 is therefore lowered to 4294.
    constexpr u32 second = 1'000'000, longestWindow = UINT32_MAX / second;
    const u32 seconds = readTagRadValue(SYSLOG_TAG("system.log.time.window"), radTimeWindow);
    if (seconds > longestWindow)
        selfPrint(Wrn, "%s: systemLogTimeWindow=%u is not usable, %u is used", __func__, seconds,
                  longestWindow);
    const DeviceSystem::Settings s{
        aaTagText(tagSystemLogPath).value_or(""), readTagRadValue(SYSLOG_TAG("system.log.size"), radLogSize),
        readTagRadValue(SYSLOG_TAG("system.log.count"), radLogCount),
        std::min(seconds, longestWindow) * second,
        readTagRadValue(SYSLOG_TAG("system.log.time.window.size"), radTimeWindowSize)};
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    // Stored before the values are tested, so a feature log can use the path even if the general
    // log is not created.
    manager.settings = s;
    // createDevice comes last, so no folder is made and no old file removed while a setting is
    // missing.
    const bool isOn = !s.path.empty() && s.logSize && s.logCount && s.timeWindow && s.timeWindowSize &&
                      manager.createDevice(s, 0, "");
    selfPrint(Inf,
              "%s: SYSTEM log %s enabled, systemLogPath=%s systemLogSize=%u systemLogCount=%u "
              "systemLogTimeWindow=%u systemLogTimeWindowSize=%u",
              __func__, isOn ? "" : "NOT ", s.path.c_str(), s.logSize, s.logCount, seconds, s.timeWindowSize);
    return isOn;
}

FeatureLogStatus activateFeatureSystemLog(u32 featureId, u32 logSize, u32 logCount, const char* wantedName)
{
    constexpr size_t longestName = 63;
    // Reads at most 63 bytes of the name, which must not be null. Longer names that agree in these
    // bytes count as the same name below.
    const std::string featureName(wantedName, strnlen(wantedName, longestName));
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    if (manager.find(featureId)) {
        selfPrint(Dbg, "%s: Found system device with given featureId(%d)", "isDevicePresent", featureId);
        selfPrint(Err, "%s: System log with featureId(%d) already exists!", __func__, featureId);
        return featureLogExists;
    }
    DeviceSystem::Settings settings = manager.settings;
    settings.logSize = logSize;
    settings.logCount = logCount;
    // Two logs with the same name would write and remove the same files.
    const bool isNameTaken =
        std::ranges::count(manager.devices, featureName, &DeviceSystem::getFeatureName) != 0;
    // The id 0 is refused because it stands for the general log. An empty path means that
    // activateSystemLog has not yet run or found no folder.
    if (featureId && logSize && logCount && !featureName.empty() && !isNameTaken && !settings.path.empty() &&
        manager.createDevice(settings, featureId, featureName))
        return featureLogCreated;
    selfPrint(Err, "%s: System log '%s' with featureId(%d) can't be created", __func__, featureName.c_str(),
              featureId);
    return featureLogFailed;
}

// Tries the id as it is, then with its bytes swapped (0x00000102 becomes 0x02010000), then falls
// back to the first log. Without any log the line is dropped.
void write(u32 featureId, std::string_view line)
{
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    DeviceSystem* device = manager.find(featureId);
    if (!device) // the id may come from a node of the other byte order
        device = manager.find(aaSwap(featureId));
    if (device)
        device->write(line);
    else if (!manager.devices.empty())
        manager.devices.front().write(line);
}

// A timeout may arrive after its device was removed; it is then ignored.
void performDeviceTimeout(u32 featureId)
{
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    if (DeviceSystem* device = manager.find(featureId))
        device->timeWindowTimeout();
}

// The service goes on while the logs are compressed: closed files do not change, and the open ones are
// copied.
void runtimeHandle(zipFile container)
try {
    std::vector<SystemLogParts> logs;
    {
        SystemDeviceManager& manager = systemDeviceManager();
        const AaMutexLock lock(manager.mutex);
        for (DeviceSystem& device : manager.devices) {
            // Must come before the two reads below: it brings the gathered prints into the file
            // and may close a file, which then belongs in the list. The time window goes on, and
            // so does discarding if it has begun.
            device.flushBuffer();
            const auto& closed = device.getFileList();
            logs.push_back({device.getFeatureName(),
                            {closed.begin(), closed.end()},
                            contentOf(device.getCurrentFilename())});
        }
    }
    // Runs without the lock, so prints are not held up by the compression. A closed file that is
    // removed meanwhile to keep logCount is reported and left out.
    for (const SystemLogParts& log : logs)
        addSystemRuntimeLogToContainer(container, log);
} catch (const std::bad_alloc&) { // the archive goes on without these logs
    selfPrint(Err, "%s: No memory for the system logs", __func__);
}

void printActiveDevices()
{
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    selfPrint(Inf, "%s: Active system devices:", __func__);
    for (const DeviceSystem& device : manager.devices)
        selfPrint(Inf, "%s: System device featureId = %u, fileNamePrefix = %s, currentFileName = %s",
                  __func__, device.getFeatureId(), device.getFeatureName().c_str(),
                  device.getCurrentFilename().c_str());
}

// The destructors write the pending prints and compress the active files while the mutex is held.
// A print that comes later finds no device and is dropped.
void shutdownSystemDevices()
{
    SystemDeviceManager& manager = systemDeviceManager();
    const AaMutexLock lock(manager.mutex);
    manager.devices.clear();
}

} // namespace aaSysLog::systemPrinting
