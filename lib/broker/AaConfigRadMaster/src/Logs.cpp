/*
 * Keeps two optional logs, each switched by a config tag whose value is its size, with 0 for off.
 * The tag listeners register and deregister the change log's buffer and the snapshot file, and
 * flags remember what is registered. RadChangeLogger writes the changes of one set into the change
 * log. The list of non-default values is built when a snapshot calls the store callback, which
 * reads the size again and writes the text to a file. watchNonDefaultLogSize() must provide the
 * store before its listener can register that file.
 */
#include "Logs.h"
#include "AaConfig.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaFormat.h"
#include "AaSysTime.h"
#include "AaTrbl.h"
#include "Print.h"

namespace AaConfig::Rad::Logging {
namespace {

constexpr char changeLogSizeTag[] = "qox.service.aaconfig.rad.master.change.log.size";
constexpr char changeLogName[] = "AaConfigRadMasterHistory.log";
constexpr char changeLogPath[] = "/ram/AaConfigRadMasterHistory.log";
constexpr char nonDefaultSizeTag[] = "qox.service.aaconfig.rad.nondefault.log.size";
constexpr char nonDefaultName[] = "NonDefaultRadMasterParams.log";
constexpr char nonDefaultPath[] = "/ram/NonDefaultRadMasterParams.log";

constexpr int stored = 0, notStored = 1; // return values of the snapshot's callbacks

// Protected by the tag lock, under which the observers run.
const Runtime::Storage* listedStore = nullptr;
bool isListRegistered = false, isChangeLogRegistered = false;

// Returns nothing for a malformed tag, which the listeners ignore. That differs from 0, a valid
// value that switches the log off.
std::optional<u32> sizeFromTag(const char* function, const char* name, const void* value, u32 length)
{
    if (!name || !value || length != sizeof(u32)) {
        print.err("%s: Invalid config tag arguments: name=%p value=%p length=%d", function, name, value,
                  length);
        return std::nullopt;
    }
    print.dbg("%s: '%s' value = 0x%04x received", function, name, aaLoad<u32>(value));
    return aaLoad<u32>(value);
}

void AaConfigRadMasterLogTagListener(const char* name, const void* value, u32 length)
{
    const auto size = sizeFromTag(__func__, name, value, length);
    if (!size)
        return;
    // A new size has no effect while the buffer exists. To go from 1000 to 2000, the tag must be
    // set to 0 in between.
    if (*size && isChangeLogRegistered) {
        print.inf("%s: Feature buffer already exists", __func__);
    } else if (*size) {
        isChangeLogRegistered = AaConfigFeatureBufferAndLogFileRegister(*size, &changeLog.featureId,
                                                                        changeLogName, changeLogPath);
        if (isChangeLogRegistered)
            print.inf("%s: Feature buffer registered", __func__);
    } else if (std::exchange(isChangeLogRegistered, false)) {
        // The exchange above clears the flag and tells whether it was set, so a second 0 in a row
        // doesn't deregister again.
        AaConfigFeatureBufferAndLogFileDeRegister(changeLog.featureId, changeLogName);
        print.inf("%s: Feature buffer unregistered", __func__);
    }
}

bool storeNonDefault(const char* path, const Runtime::Storage& store, u32 limit)
{
    print.inf("%s: Store RAD parameters", __func__);
    // The text is complete before the file is opened, so the file is open just for the write.
    const std::string text = nonDefaultList(store, limit);
    const AaCancelGuard cancel;
    SAaFileStream* file = AaFileOpen(path, "w");
    if (!file) {
        print.err("%s: File %s open failed", __func__, path);
        return false;
    }
    // An empty text counts as written and leaves an empty file. The element size is 1, so the
    // returned count is in bytes and a short write shows up as a smaller number.
    const bool isWritten =
        text.empty() || size_t(AaFileWrite(text.data(), 1, text.size(), file)) == text.size();
    if (!isWritten)
        print.wrn("%s: Failed to write to file", __func__);
    // The file is closed even after a failed write. A failed close counts as a failure too,
    // because buffered data may reach the file only then.
    const bool isClosed = AaFileClose(file) == EAaFileRet_Ok;
    if (!isClosed)
        print.err("%s: Failed to close the file", __func__);
    return isWritten && isClosed;
}

int logNonDefaultPrepareCallback(const char*, const void*)
{
    return stored;
}

// A file that doesn't exist is fine. A failed removal is logged, but the result is the same.
int logNonDefaultDeleteCallback(const char* path, const void*)
{
    if (!path)
        print.err("%s: File name can not be null", __func__);
    else if (AaFileExists(path))
        if (const int result = AaFileRemove(path))
            print.err("%s: AaFileRemove failed, result=%u", __func__, result);
    return stored;
}

// The limit is read from the tag for each snapshot, so a new size applies without registering the
// file again. A non-zero result of the tag call means that it failed.
int logNonDefaultStoreCallback(const char* path, const void* store)
{
    u32 limit = 0;
    if (!path)
        print.err("%s: File name can not be null", __func__);
    else if (AaConfigTagGetU32(nonDefaultSizeTag, &limit))
        print.err("%s: File '%s' not stored by Trbl, AaConfigTagGetU32 failed", __func__, nonDefaultName);
    else if (!limit)
        print.err("%s: File '%s' not stored by Trbl, tag equals 0", __func__, nonDefaultName);
    else if (storeNonDefault(path, *static_cast<const Runtime::Storage*>(store), limit))
        return stored;
    else {
        print.err("%s: radMasterStoreNonDefault failed", __func__);
        // Removes what a failed write may have left, so that no partial list stays behind.
        logNonDefaultDeleteCallback(path, store);
    }
    return notStored;
}

bool logNonDefaultRegister()
{
    const EAaTrblRet result = AaTrblFileRegister(nonDefaultName, nonDefaultPath, EAaTrblPriority_Normal, 0,
                                                 logNonDefaultPrepareCallback, logNonDefaultStoreCallback,
                                                 logNonDefaultDeleteCallback, listedStore);
    if (result)
        print.err("%s: AaTrblFileRegister failed, result=%u", __func__, result);
    else
        print.inf("%s: Logging non-default R&D paremeters initialized", __func__);
    return result == EAaTrblRet_Ok;
}

bool logNonDefaultDeregister()
{
    const EAaTrblRet result = AaTrblFileUnregister(nonDefaultName);
    if (result)
        print.err("%s: AaTrblFileUnregister failed, result=%u", __func__, result);
    else
        print.dbg("%s: '%s' deregistered from Trbl", __func__, nonDefaultName);
    return result == EAaTrblRet_Ok;
}

void logNonDefaultTagListener(const char* name, const void* value, u32 length)
{
    const auto size = sizeFromTag(__func__, name, value, length);
    // Only a switch between zero and non-zero matters here. A change from one size to another is
    // picked up by the store callback.
    if (!size || (*size != 0) == isListRegistered)
        return;
    // The flag follows only a successful call, so after a failure the next tag update tries again.
    if (*size ? logNonDefaultRegister() : logNonDefaultDeregister())
        isListRegistered = *size != 0;
    else
        print.err(*size ? "%s: logNonDefaultRegister failed" : "%s: logNonDefaultDeregister failed",
                  __func__);
}

} // namespace

RadChangeLogger::RadChangeLogger(u32 domain, const ValueSource& source)
{
    changeLog.dbg("Changes for domain 0x%X, from %s: ", domain, source.text.c_str());
}

void RadChangeLogger::logRadChangeWithBuffering(u32 key, u32 before, u32 after)
{
    constexpr size_t lineSize = 256;
    const std::string entry = aaFormat("[0x%X] (0x%X) -> (0x%X), ", key, before, after);
    // The line is flushed before it would reach 256 characters. An entry such as "[0x10] (0x1) ->
    // (0x2), " has 23, so 11 of them make 253 and the twelfth starts a new line.
    if (line_.size() + entry.size() >= lineSize)
        flush();
    line_ += entry;
}

// This must end each set: changes still waiting in line_ are written here, and without the call
// they would be lost.
void RadChangeLogger::logStatus(bool done)
{
    flush();
    changeLog.dbg("Status: %s", done ? "SUCCESS" : "FAILED");
}

void RadChangeLogger::flush()
{
    // Each entry ends with a comma and a space, so printing up to the last comma drops the
    // separator at the end of the line.
    if (!line_.empty())
        changeLog.dbg("%.*s", int(line_.rfind(',')), line_.c_str());
    line_.clear();
}

std::string nonDefaultList(const Runtime::Storage& store, size_t limit)
{
    SAaTimeOptimized now{};
    AaUtcTimeGetWithMicroseconds(&now);
    std::string text = aaFormat("Timestamp <%04u-%02u-%02uT%02u:%02u:%02u.%06uZ>\r\n", now.year, now.month,
                                now.day, now.hour, now.minute, now.second, now.microsecond);
    // With a four-digit year the timestamp line takes 41 bytes, so a limit of 40 gives an empty
    // text.
    if (text.size() > limit) {
        print.wrn("%s: Timestamp write error, timestamp len= %u, allowed = %u. File creation interrupted",
                  __func__, u32(text.size()), u32(limit));
        return {};
    }
    // Adds a line whole or not at all, which keeps the text within the limit without cutting a
    // line.
    const auto add = [&](const std::string& line) {
        const bool fits = text.size() + line.size() <= limit;
        if (fits)
            text += line;
        return fits;
    };
    // No result means that no domain is registered, which gets its own line. An empty list means
    // that the values are at their defaults, and the text is then just the timestamp.
    const auto records = store.getAllNonDefaultParametersData();
    if (!records) {
        if (!add("No domains registered\r\n"))
            print.wrn("%s: Log file size limit reached", __func__);
        return text;
    }
    u32 written = 0;
    for (const SAaConfigRadParamData& p : *records) {
        // The list stops at the first line that doesn't fit, even if a later one is shorter, so it
        // holds the first records without gaps.
        if (!add(aaFormat("[0x%X] (%u) Default val = 0x%X (%u); Current val = 0x%X (%u)\r\n", p.tag, p.tag,
                          p.defaultValue, p.defaultValue, p.currentValue, p.currentValue))) {
            print.inf("%s: Interrupt storing, reached file size limit = %u", __func__, u32(limit));
            print.inf(
                "%s: Only %u out of %u non-default RaD parameters were stored due to log file size limit",
                __func__, written, u32(records->size()));
            break;
        }
        ++written;
    }
    return text;
}

void watchChangeLogSize()
{
    AaConfigTagRegister(changeLogSizeTag, AaConfigRadMasterLogTagListener);
}

void watchNonDefaultLogSize(const Runtime::Storage& store)
{
    // The store is set before the listener is registered, because the listener hands this pointer
    // to the snapshot callbacks.
    listedStore = &store;
    AaConfigTagRegister(nonDefaultSizeTag, logNonDefaultTagListener);
}

} // namespace AaConfig::Rad::Logging
