// The print calls for lines of other programs, obsolete calls, and access to the shared settings of prints.
#include "AaConfigRad.h"
#include "AaFile.h"
#include "AaLinuxSysLog.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Storage/CSyslogFilter.h"
#include "Pipeline.h"
#include "PrintGuard.h"
#include "PrintText.h"
#include "Node/ProcessState.h"
#include "SelfPrint.h"
#include <cstring>

namespace {

u32 maximumPrintLength()
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared ? aaSyslogUsableLength(shared->printLength) : defaultPrintLength;
}

// Calls store with the length and the text of the print. domainName NULL: the name of the feature's domain.
template <class Store>
void printForeign(u32 severity, u32 featureId, const char* domainName, const char* text, u32 length,
                  Store&& store)
{
    if (aaDebugIsOff(severity, featureId))
        return;
    PrintGuard guard;
    PrintersInside inside;
    if (!guard.isPrintAllowed() || !text ||
        !aaSyslogTakes(severity, CSyslogFilter::getPrintPriority(severity)) || length > maximumPrintLength())
        return;
    TextBuffer buffer(maximumPrintLength());
    PrintText line(buffer.data(), buffer.size());
    line.feature(featureId, domainName).formatArgs("%.*s", int(length), text);
    store(line.length(), buffer.data());
}

} // namespace

void AaSysLogPrintP0LinuxListener(u32 severity, u32 featureId, const char* text, u32 length)
{
    printForeign(severity, featureId, nullptr, text, length, [=](u32 size, const char* line) {
        aaPipeline.load()->process(severity, size, line, featureId, printNoTimeout);
    });
}

void AaSysLogPrintLinuxListener(u32 severity, u32 logDomain, u32 featureId, const char* domainName,
                                const char* text, u32 length)
{
    if (!domainName)
        return;
    printForeign(severity, featureId, domainName, text, length, [=](u32 size, const char* line) {
        SAaSysLogBuffer* target = AaSysLogGetLogDomainBuffer(logDomain);
        if (!target)
            target = AaSysLogGetLogDomainBuffer(AASYSLOG_DOMAIN_DEFAULT);
        if (target)
            target->storage.put(severity, size, line, 0, featureId, printNoTimeout);
    });
}

void AaSysLogPrintS(u32 severity, u32 featureId, const char* ident, const char* format, ...)
{
    static constexpr int priorities[] = {LOG_EMERG, LOG_DEBUG, LOG_INFO, LOG_WARNING, LOG_ERR, LOG_CRIT};
    va_list arguments, copy;
    va_start(arguments, format);
    va_copy(copy, arguments);
    AaSysLogVPrintE(severity, featureId, format, copy);
    va_end(copy);
    char buffer[1024];
    PrintText text(buffer, sizeof buffer);
    text.format(format, arguments);
    va_end(arguments);
    int priority = u32(severity) < std::size(priorities) ? priorities[severity] : LOG_NOTICE;
    aaLinuxSysLogWrite(priority, ident, false, buffer, strlen(buffer));
}

u32 AaSysLogGetInputLevel(void)
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    return filter ? u32(filter->inputLevel) : u32(Dbg);
}

char* AaSysLogGetLogFolder(void)
{
    if (AaConfigTagIsSet(aaTagFsRpramPath))
        return strdup("/rpram/aasyslog/");
    selfPrint(Wrn, "AaSysLogGetLogPath AACONFIG_TAG_NAME_RPRAM_PATH not set using default log path=%s",
              "/ram/aasyslog/");
    return strdup("/ram/aasyslog/");
}

void AaSysLogEnableEuNamePrinting(void)
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->euNamePrintingEnabled = 1;
}

void AaSysLogDisableEuNamePrinting(void)
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->euNamePrintingEnabled = 0;
}

u32 AaSysLogIsEuNamePrintingEnabled(void)
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared ? u32(shared->euNamePrintingEnabled) : 0;
}

u32 AaSysLogGetSnapshotStatus()
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared ? u32(shared->snapshotStatus) : u32(snapshotNone);
}

void AaSysLogSetSnapshotStatus(u32 value)
{
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->snapshotStatus = value;
    aaSyslogWakeConsumer();
}

#define NOT_SUPPORTED "%s() API is not supported! Please, remove it from your source code."

u32 AaSysLogConfigure(void)
{
    selfPrint(Err, NOT_SUPPORTED, "AaSysLogConfigure");
    return 1;
}

u32 AaSysLogRegisterDevice(const void*, i32 mode)
{
    selfPrint(Err, NOT_SUPPORTED "(%d)", "AaSysLogRegisterDevice", mode);
    return 1;
}

u32 AaSysLogUnregisterDevice(const void* device)
{
    selfPrint(Err, NOT_SUPPORTED " (%p)", "AaSysLogUnregisterDevice", device);
    return 1;
}

u32 AaSysLogSetOperationMode(i32 mode)
{
    selfPrint(Err, NOT_SUPPORTED "(%d)", "AaSysLogSetOperationMode", mode);
    return 1;
}
