// The print modes that are used once the log is available, and the return to files at the shutdown.
#include "AaLinuxSysLog.h"
#include "AaPEXO.h"
#include "Output/LocalDeviceSet.h"
#include "LineFile.h"
#include "Pipeline.h"
#include "PrintText.h"
#include "Printer.h"
#include "Node/ProcessState.h"
#include "SelfPrint.h"
#include "UtcClock.h"
#include <cstdlib>
#include <cstring>
#include <list>
#include <mutex>

namespace {

enum class PrintMode : u32 { Normal = 0, Limited = 1, Shutdown = 2 };
std::atomic<PrintMode> printMode{PrintMode::Normal};

// Copies of the node's logging state, for prints after the process has begun its shutdown.
CSyslogFilter lastFilter;
CSyslogPrint lastPrint;

u32 roomWhenAllowed(u32 severity, u32 priority)
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared && aaSyslogTakes(severity, priority) ? aaSyslogUsableLength(shared->printLength) : 0;
}

void joinLateLog();

// Also takes prints while there is no room for the node's own logs.
u32 roomInLinuxLog(u32 severity, u32 priority)
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    if (aaSyslogCurrentStorage() || !filter)
        return roomWhenAllowed(severity, priority);

    joinLateLog();
    return filter->isAllowedInput(loadTakesAll, severity, priority, aaPrinterThreadId()) ? defaultPrintLength
                                                                                         : 0;
}

u32 roomInStorage(u32, u32)
{
    return aaSyslogCurrentStorage() ? defaultPrintLength : 0;
}
u32 roomAlways(u32, u32)
{
    return defaultPrintLength;
}

void processNormal(u32 severity, u32 length, const char* text, u32 featureId, u32 timeout)
{
    if (CSyslogStorage* storage = aaSyslogCurrentStorage())
        storage->put(severity, length, text, 0, featureId, timeout);
}

void processUnbuffered(u32 severity, u32 length, const char* text, u32, u32)
{
    CSyslogPrint formatter = aaSyslogFormatter();
    SyslogObjectView print{.text = text, .textLength = u32(strnlen(text, length))};
    print.head = {.time = aaUtcNow(),
                  .domainId = aaSyslogProcess.domain,
                  .threadId = aaPrinterThreadId(),
                  .severity = u16(severity),
                  .printNumber = formatter.printNumber};
    memcpy(print.head.eeName, aaPrinterEeName(), sizeof print.head.eeName);
    if (AaSysLogIsEuNamePrintingEnabled() == 1) {
        print.threadName = aaPrinterThreadName();
        print.threadNameLength = u32(strlen(print.threadName));
    }
    TextBuffer line(formatter.getMaxLength());
    formatter.maxLength = line.size();
    aaSyslogWriteToConsole(line.data(), formatter.formatThePrint(line.data(), print));
}

u32 formatLimited(CSyslogPrint formatter, char* line, u8 number, const SAaSysLogTime& time, u32 euId,
                  u32 severity, const char* text, u32 length)
{
    formatter.maxLength = defaultPrintLength;
    u32 domain = aaSyslogProcess.domain;
    return formatter.formatThePrintLimited(line, number, domain < AASYSLOG_DOMAIN_COUNT ? domain : 0, time,
                                           euId, severity, text, length);
}

// Writes to file, or to the Linux system log if file is NULL. QOX_SHUTDOWN_LOGFILE names a file for the
// prints of the shutdown. While it is set, the Linux output mode drops its prints.
void writeOutside(const CSyslogPrint& formatter, const char* file, u32 severity, u32 length, const char* text)
{
    char line[defaultPrintLength];
    u32 n = formatLimited(formatter, line, 0, aaUtcNow(), aaPrinterThreadId(), severity, text, length) - 1;
    if (file)
        return aaAppendToFile(file, line, n);
    const char* ident = getenv("QOX_SHUTDOWN_LOG_TAG");
    aaLinuxSysLogWrite(LOG_INFO, ident ? ident : "QOX", true, line, n);
}

void processLinux(u32 severity, u32 length, const char* text, u32, u32)
{
    if (!getenv("QOX_SHUTDOWN_LOGFILE"))
        writeOutside(aaSyslogFormatter(), nullptr, severity, length, text);
}

// Uses the copies, because the logs may be unmapped at any moment.
void processShutdown(u32 severity, u32 length, const char* text, u32, u32)
{
    writeOutside(lastPrint, getenv("QOX_SHUTDOWN_LOGFILE"), severity, length, text);
}

// The only output device of limited mode. Printing threads and signal handlers read it without a lock, so a
// record never changes and is never deleted. A device that is registered again gets its old record.
std::atomic<const SAaSysLogDevice*> limitedDevice{nullptr};

const SAaSysLogDevice* lastingCopy(SAaSysLogDevice device)
{
    static std::mutex mutex;
    static auto& known = *new std::list<SAaSysLogDevice>;
    device.name[sizeof device.name - 1] = '\0';
    const AaMutexLock lock(mutex);
    for (const SAaSysLogDevice& old : known)
        if (strcmp(old.name, device.name) == 0 && old.write == device.write && old.close == device.close &&
            old.context == device.context)
            return &old;
    return &known.emplace_back(device);
}

bool hasName(const SAaSysLogDevice* device, const char* name)
{
    return device && name && strncmp(device->name, name, sizeof device->name - 1) == 0;
}

void writeToLimitedDevice(u32 severity, u32 length, const char* text)
{
    static std::atomic<u8> number{0};
    constexpr char name[] = "processPrintLimited";
    const SAaSysLogDevice* device = limitedDevice;
    if (!device)
        return;
    char line[defaultPrintLength];
    u32 n = formatLimited(aaSyslogFormatter(), line, ++number, {}, 0, severity, text, length);
    if (device->write(device->context, n, line) >= i32(n))
        return;
    limitedDevice.compare_exchange_strong(device, nullptr);
    AaSysLogPrintInternal(Wrn, ownFeature, "%s(): Remove device because it failed to write", name);
}

void processLimited(u32 severity, u32 length, const char* text, u32, u32)
{
    CSyslogStorage* storage = aaSyslogCurrentStorage();
    if (!storage || !aaSyslogTakes(severity, CSyslogFilter::getPrintPriority(severity)))
        return;
    storage->putLimited(severity, length, text);
    writeToLimitedDevice(severity, length, text);
}

constexpr Pipeline normal{roomWhenAllowed, processNormal, true};
constexpr Pipeline limited{roomInStorage, processLimited, true};
constexpr Pipeline unbuffered{roomWhenAllowed, processUnbuffered, true};
constexpr Pipeline linuxOutput{roomInLinuxLog, processLinux, true};
constexpr Pipeline shutdown{roomAlways, processShutdown, false};

// If there is room for logs by now, the next print goes there.
void joinLateLog()
{
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_DEFAULT);
    SAaSysLogShared* shared = aaSyslogShared();
    if (!buffer || !shared)
        return;
    aaSyslogProcess.domain = AASYSLOG_DOMAIN_DEFAULT;
    aaSyslogProcess.current = buffer;
    const Pipeline* now = &linuxOutput;
    if (shared->outputMode != startLinux)
        aaPipeline.compare_exchange_strong(now,
                                           shared->outputMode == startUnbuffered ? &unbuffered : &normal);
}

} // namespace

bool aaSyslogIsLimitedMode()
{
    return printMode == PrintMode::Limited;
}
bool aaSyslogIsShutdownMode()
{
    return printMode == PrintMode::Shutdown;
}

void AaSysLogChangeModeToNormal(void)
{
    printMode = PrintMode::Normal;
    aaPipeline = &normal;
}

void AaSysLogChangeModeToLimited(void)
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->printLength = defaultPrintLength;
    printMode = PrintMode::Limited;
    aaPipeline = &limited;
}

void AaSysLogChangeModeToUnbuffered(void)
{
    aaPipeline = &unbuffered;
}
void AaSysLogChangeModeToLinuxOutputMode(void)
{
    aaPipeline = &linuxOutput;
}

void AaSysLogChangeModeToShutdown(void)
{
    constexpr char name[] = "AaSysLogChangeModeToShutdown";
    if (printMode == PrintMode::Shutdown)
        return;
    CSyslogFilter* filter = aaSyslogProcess.filter;
    if (filter)
        lastFilter = *filter;
    lastPrint = aaSyslogFormatter();
    lastPrint.maxLength = defaultPrintLength;
    aaSyslogProcess.filter = &lastFilter;
    printMode = PrintMode::Shutdown;
    aaPipeline = &shutdown;
    selfPrint(Inf, "%s: Shutdown filter settings %u input %u output", name, u32(lastFilter.inputLevel),
              u32(lastFilter.outputLevel));
    if (u32 result = AaPEXO_log_clear_handler(); result != 0 && result != 6)
        aaLinuxSysLog(LOG_ERR, "Failed to clear PEXO log handler, reason %d", result);
}

extern "C" __attribute__((visibility("default"))) void
processPrintTimeout(u32 severity, u32 length, const char* text, u32 featureId, u32 timeout)
{
    processNormal(severity, length, text, featureId, timeout);
}

i32 AaSysLogSystemRegisterDevice(const SAaSysLogDevice* device)
{
    if (!device || !device->open || !device->close || !device->write)
        return -2;
    if (const SAaSysLogDevice* none = nullptr;
        !limitedDevice.compare_exchange_strong(none, lastingCopy(*device))) {
        selfPrint(
            Wrn,
            "%s(): Maximum device count is reached!For now only one user limited output device is allowed.",
            "AaSysLogSystemRegisterDevice");
        return -1;
    }
    return 0;
}

i32 AaSysLogSystemUnregisterDevice(const char* deviceName)
{
    constexpr char name[] = "AaSysLogSystemUnregisterDevice";
    const SAaSysLogDevice* device = limitedDevice;
    if (!hasName(device, deviceName) || !limitedDevice.compare_exchange_strong(device, nullptr)) {
        selfPrint(Wrn, "%s Device %s not found", name, deviceName ? deviceName : "(null)");
        return -1;
    }
    if (device->close(device->context) != 0)
        selfPrint(Wrn, "%s(): Device %s close failed", name, device->name);
    return 0;
}

bool AaSysLogSystemIsRegisteredDevice(const char* deviceName)
{
    return hasName(limitedDevice, deviceName);
}
