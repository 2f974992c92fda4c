// Adds values to an R&D parameter file and removes them. Because every process of the node may do this, the
// file is locked from reading to writing and replaced as a whole.
#include "AaConfigFiles.h"
#include "AaConfigRadFiles.h"
#include "AaConfigRadInternal.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "Print.h"
#include "AaConfigRadFileText.h"
#include "AaConfigSharedPaths.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <map>
#include <new>
#include <string>
#include <sys/file.h>

u32 (*aaConfigRadWriteParamsToFile)(SStoreValueList*, u32, u32) = AaConfigRadWriteParamsToFile;
u32 (*aaConfigRadWriteParamsToFilePath)(SStoreValueList*, const char*) = AaConfigRadWriteParamsToFilePath;
u32 (*aaConfigRadRemoveParamsFromFile)(SStoreValueList*, u32, u32) = AaConfigRadRemoveParamsFromFile;
u32 (*aaConfigRadRemoveParamsFromFilePath)(SStoreValueList*,
                                           const char*) = AaConfigRadRemoveParamsFromFilePath;
u32 (*aaConfigRadRemoveDomainFromFile)(u32, u32, u32) = AaConfigRadRemoveDomainFromFile;
u32 (*aaConfigRadRemoveDomainFromFilePath)(u32, const char*) = AaConfigRadRemoveDomainFromFilePath;
u32 (*aaConfigRadRemoveFile)(u32, u32) = AaConfigRadRemoveFile;
u32 (*aaConfigRadRemoveFilePath)(const char*) = AaConfigRadRemoveFilePath;

namespace {

enum Result : u32 { Ok = 0, InvalidParameter = 1, CannotOpen = 2, RemoveFailed = 3, Failure = 7 };

SStoreValue* find(SStoreValueList* list, u32 tag)
{
    for (auto* links = list->next; links != list; links = links->next)
        if (auto* value = reinterpret_cast<SStoreValue*>(links); value->tag == tag)
            return value;
    return nullptr;
}

void take(SStoreValue* value)
{
    AaGpuSimpleLinkedListRemove(&value->links);
    AaMemUnRef(&value);
}

std::string parameterLine(u32 tag, u32 value, const char* comment = nullptr)
{
    char line[350];
    if (comment)
        std::snprintf(line, sizeof line, "0x%x = %u #%.*s\n", tag, value, int(std::strcspn(comment, "\n")),
                      comment);
    else
        std::snprintf(line, sizeof line, "0x%x = %u\n", tag, value);
    if (std::strlen(line) == sizeof line - 1)
        line[sizeof line - 2] = '\n';
    return line;
}

std::string changeTagValueLine(const char* line, u32 tag, u32 value)
{
    print.dbg("%s: Original line: %s", __func__, line);
    const char* comment = std::strchr(line, '#');
    const std::string changed = parameterLine(tag, value, comment ? comment + 1 : nullptr);
    print.dbg("%s: Changed line: %s", __func__, changed.c_str());
    return changed;
}

void writeLine(std::string& text, const char* line)
{
    print.dbg("%s: Writing line: %s", __func__, line);
    text += line;
    if (!text.ends_with('\n')) // a damaged line may contain a NUL
        text += '\n';
}

// Call without the files' lock: observers run under the tag lock and may write a file themselves.
void fileIsReady()
{
    AaConfigTagSetU32("qox.service.aaconfig.rad.file.ready", 1);
}

// Call with the files' lock held, so that no writer can restore the file.
u32 removeFile(const char* function, const char* path)
{
    if (!AaFileExists(path)) {
        print.inf("%s: Configuration file '%s' does not exist", function, path);
        return Ok;
    }
    if (const int status = AaFileRemove(path)) {
        print.inf("%s: Failed to remove '%s', status = %d", function, path, status);
        return RemoveFailed;
    }
    print.inf("%s: Configuration file '%s' removed", function, path);
    return Ok;
}

// Returns whether what was read may replace the file. Keeps a copy of a damaged file.
bool mayReplace(const RadFile& file, const std::string& native)
{
    return !file.hasReadError() && (file.wasReadWhole() || aaConfigKeepDamaged(native));
}

// Removes each parameter line for which drop(key) returns true.
template <class Drop>
u32 rewriteWithout(const char* function, const char* path, Drop&& drop, bool& changed)
{
    AaCancelGuard cancel;
    const std::string native = aaConfigNativePath(path);
    const AaConfigObjectLock lock(radFileObject, LOCK_EX);
    std::string text;
    {
        RadFile file(path);
        if (!file.isOpen() && file.error() == ENOENT)
            return Ok; // another process has already removed it
        if (!file.isOpen()) {
            print.err("%s: Failed to open %s file for reading", function, path);
            return CannotOpen;
        }
        while (file.next()) {
            if (file.isParameter() && drop(file.key()))
                changed = true;
            else if (file.kind() != RadLine_Error)
                writeLine(text, file.line());
        }
        if (!mayReplace(file, native))
            return Failure;
    }
    if (!changed)
        return Ok;
    if (text.empty())
        return removeFile("AaConfigRadRemoveFilePath", path);
    if (aaSafeFileWrite(native, text, aaConfigFileOwner())) {
        print.err("%s: Failed to open %s file for writing", "writeLinesToFile", path);
        return CannotOpen;
    }
    return Ok;
}

template <class Drop>
u32 removeLines(const char* function, const char* path, Drop&& drop)
{
    if (!AaFileExists(path)) {
        print.inf("%s: File %s does not exist, nothing to remove", function, path);
        return Ok;
    }
    bool changed = false;
    const u32 result = rewriteWithout(function, path, drop, changed);
    if (result == Ok && changed)
        fileIsReady();
    return result;
}

// Returns the file's lines with the list's values. If a key has several lines, all are changed, because
// readers use the last one.
std::string mergedLines(RadFile& file, SStoreValueList* list)
{
    std::string text;
    std::map<u32, u32> written;
    while (file.next()) {
        if (file.kind() == RadLine_Error)
            continue;
        if (SStoreValue* value = file.isParameter() ? find(list, file.key()) : nullptr) {
            written[value->tag] = value->value;
            take(value);
        }
        const auto known = file.isParameter() ? written.find(file.key()) : written.end();
        writeLine(text, known == written.end()
                            ? file.line()
                            : changeTagValueLine(file.line(), known->first, known->second).c_str());
    }
    for (auto* links = list->next; links != list; links = links->next) {
        const auto* value = reinterpret_cast<SStoreValue*>(links);
        text += parameterLine(value->tag, value->value);
    }
    return text;
}

bool rewriteWith(const char* function, const char* path, SStoreValueList* list, bool& exists)
{
    AaCancelGuard cancel;
    const std::string native = aaConfigNativePath(path);
    const AaConfigObjectLock lock(radFileObject, LOCK_EX);
    RadFile file(path);
    exists = file.isOpen();
    if (!exists) {
        print.dbg("%s: File %s open for reading failed, errno = %d", function, path, file.error());
        if (file.error() != ENOENT)
            return false;
        print.inf("%s: File '%s' will be created", function, path);
    }
    const std::string text = mergedLines(file, list);
    if (exists && !mayReplace(file, native))
        return false;
    print.dbg("%s: Old parameters read to buffer", function);
    const int error = native.empty() ? ENOENT : aaSafeFileWrite(native, text, aaConfigFileOwner());
    if (error)
        print.err("%s: File %s open for writing failed, errno = %d", function, path, error);
    return !error;
}

// Returns the path for a setting type and a storage type.
const char* deducePath(const char* function, u32 settingType, u32 storageType)
{
    const char* path = AaConfigRadSelectConfigFile(settingType, storageType);
    if (!path)
        print.wrn("%s: Cannot deduce configuration file path: settingType = %u storageType = %u", function,
                  settingType, storageType);
    return path;
}

} // namespace

void AaConfigRadFreeStoreValueList(SStoreValueList* list)
{
    if (!list)
        return;
    while (list->next != list)
        take(reinterpret_cast<SStoreValue*>(list->next));
    AaMemUnRef(&list);
}

AaConfigRadValueList::AaConfigRadValueList(u32 domain, std::span<const SAaConfigRadParams> params)
    : head_(static_cast<SStoreValueList*>(AaMemAlloc(0, sizeof(SStoreValueList))))
{
    if (!head_)
        return;
    AaGpuSimpleLinkedListInit(head_);
    for (const SAaConfigRadParams& param : params) {
        const u32 tag = radTag(domain, param.tag);
        auto* value = static_cast<SStoreValue*>(AaMemAlloc(0, sizeof(SStoreValue)));
        if (!value) {
            print.err("%s: No memory - skipped tag 0x%08X for file write operation", "prepareStoreValueList",
                      tag);
            AaConfigRadFreeStoreValueList(std::exchange(head_, nullptr));
            return;
        }
        *value = {{}, tag, param.value};
        AaGpuSimpleLinkedListAddBefore(head_, &value->links);
    }
}

AaConfigRadValueList::~AaConfigRadValueList()
{
    AaConfigRadFreeStoreValueList(head_);
}

u32 AaConfigRadWriteParamsToFilePath(SStoreValueList* list, const char* path)
try {
    if (!list || !path) {
        print.wrn("%s: Invalid parameter: storeValList = %p filePath = %p", __func__,
                  static_cast<void*>(list), path);
        return InvalidParameter;
    }
    if (AaGpuSimpleLinkedListIsEmpty(list)) {
        print.inf("%s: Values list is empty, nothing to write", __func__);
        return Ok;
    }
    print.dbg("%s: write to: %s", __func__, path);
    bool exists = false;
    if (!rewriteWith(__func__, path, list, exists))
        return Failure;
    print.dbg("%s: Parameters written to: %s", __func__, path);
    fileIsReady();
    return AaConfigSetFileOwnerAndPermissionIfNeeded(!exists, path) ? Ok : Failure;
} catch (const std::bad_alloc&) {
    print.err("%s: Memory allocation for newLine failed", __func__);
    return Failure;
}

u32 AaConfigRadRemoveParamsFromFilePath(SStoreValueList* keys, const char* path)
try {
    if (!keys) {
        print.wrn("%s: List of parameters to remove is empty, nothing to remove", __func__);
        return InvalidParameter;
    }
    if (!path) {
        print.err("%s: File path is null, nothing to remove", __func__);
        return InvalidParameter;
    }
    return removeLines(__func__, path, [=](u32 tag) { return find(keys, tag) != nullptr; });
} catch (const std::bad_alloc&) {
    return Failure;
}

u32 AaConfigRadRemoveDomainFromFilePath(u32 domain, const char* path)
try {
    if (!path) {
        print.err("%s: File path is null, nothing to remove", __func__);
        return InvalidParameter;
    }
    return removeLines(__func__, path, [=](u32 tag) { return tag >> 16 == domain; });
} catch (const std::bad_alloc&) {
    return Failure;
}

u32 AaConfigRadRemoveFilePath(const char* path)
{
    if (!path) {
        print.err("%s: Invaild configuration file path detected", __func__);
        return InvalidParameter;
    }
    AaCancelGuard cancel;
    const AaConfigObjectLock lock(radFileObject, LOCK_EX);
    return removeFile(__func__, path);
}

u32 AaConfigRadWriteParamsToFile(SStoreValueList* list, u32 settingType, u32 storageType)
{
    const char* path = deducePath(__func__, settingType, storageType);
    return path ? aaConfigRadWriteParamsToFilePath(list, path) : Failure;
}

u32 AaConfigRadRemoveParamsFromFile(SStoreValueList* keys, u32 settingType, u32 storageType)
{
    const char* path = deducePath(__func__, settingType, storageType);
    return path ? aaConfigRadRemoveParamsFromFilePath(keys, path) : Failure;
}

u32 AaConfigRadRemoveDomainFromFile(u32 domain, u32 settingType, u32 storageType)
{
    const char* path = deducePath(__func__, settingType, storageType);
    return path ? aaConfigRadRemoveDomainFromFilePath(domain, path) : Failure;
}

u32 AaConfigRadRemoveFile(u32 settingType, u32 storageType)
{
    const char* path = deducePath(__func__, settingType, storageType);
    return path ? aaConfigRadRemoveFilePath(path) : Failure;
}
