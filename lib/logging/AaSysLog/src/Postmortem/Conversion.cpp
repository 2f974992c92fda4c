#include "Conversion.h"
#include "Collection/DomainText.h"
#include "History/OldHistory.h"
#include "SelfPrint.h"
#include "Storage/RuntimeFile.h"
#include "Unrecognized.h"
#include <algorithm>
#include <thread>

using namespace aaSysLog;
using namespace aaSysLog::logCompression;

namespace {

constexpr std::string_view filePrefix = "runtime_";
constexpr char name[] = "CSysLogRingBufferLinux_CompressPostmortemFile";

SAaSysLogBuffer& headOf(std::string& runtimeFile)
{
    return *reinterpret_cast<SAaSysLogBuffer*>(runtimeFile.data());
}

// Converts a runtime file of an earlier version to the present form; empty if it is not such a file.
std::string CSysLogRingBufferLinux_TryToConvert(std::string& old)
{
    constexpr u32 head = offsetof(SAaSysLogBuffer, storage), more = SAaSysLogBuffer::storageShorter;
    if (old.size() <= more || headOf(old).magic != SAaSysLogBuffer::currentMagic ||
        !headOf(old).print.isSoftwareCompatible())
        return {};
    std::string converted = old.substr(0, head);
    converted.resize(old.size() + more);
    if (!headOf(converted).storage.convertFrom(&old[head], u32(old.size() - head),
                                               u32(converted.size() - head)))
        return {};
    selfPrint(Inf, "%s: buffer successfully converted", __func__);
    return converted;
}

u64 textLimit(const ListedFile& file, const SAaSysLogConfigParameters& config)
{
    if (contains(file.name, "SnapshotCollection"))
        return config.snapshotPMSize;
    return contains(file.name, "DEFAULT") ? config.postmortemLogSize
                                          : config.scPostmortemLogSize * file.size / 100;
}

std::unique_ptr<HistoryReader> historyOf(const std::string& folder, const std::string& domain)
{
    const std::string stem = folder + std::string(filePrefix) + domain;
    if (AaFileExists((stem + compressionBufferSufix).c_str())) {
        selfPrint(Inf, "%s processing old chunk format", name);
        return std::make_unique<OldHistoryReader>(folder, domain);
    }
    selfPrint(Inf, "%s processing new postmortem format", name);
    return std::make_unique<CompressedDomainReader>(contentOf(stem + historySuffix));
}

bool CSysLogRingBufferLinux_WritePostMortemFile(SAaSysLogBuffer& buffer, HistoryReader& history,
                                                const std::string& target, u64 limit, u32 percent)
{
    if (buffer.storage.domainId != AASYSLOG_DOMAIN_DEFAULT)
        limit += u64(history.quota()) * percent / 100;
    TextFile text(target, TextFile::xz);
    const auto [compressed, stored] = writeDomainText(text, buffer.print, buffer.storage, history, limit);
    if (text.close() && syncFile(target)) {
        selfPrint(Inf,
                  "%s Postmortem file: %s created with %u bytes (%u prints) form runtime and %u bytes (%u "
                  "prints) from compressed runtime.",
                  __func__, target.c_str(), stored.bytes, stored.prints, compressed.bytes, compressed.prints);
        return true;
    }
    selfPrint(Err, "%s Failed in AaFileXzCompressExt ret=%d fileName=%s", name, -1, target.c_str());
    if (AaFileExists(target.c_str()))
        removeFile(name, target);
    return false;
}

enum class Outcome { done, unreadable, noRoom };

Outcome convert(const ListedFile& file, const std::string& folder, const std::string& domain,
                const SAaSysLogConfigParameters& config)
{
    const u64 limit = textLimit(file, config);
    if (file.size == 0 || limit == 0) {
        selfPrint(Err, "%s: Wrong parameters pFileName='%s' pLogFolder='%s'fileSize=%u maxFileSize=%u", name,
                  file.name.c_str(), folder.c_str(), u32(file.size), u32(limit));
        return Outcome::done;
    }
    std::string content = contentOf(file.path);
    if (!CSysLogRingBufferLinux_isUsableWithoutConverting(content.data(), u32(content.size())))
        content = CSysLogRingBufferLinux_TryToConvert(content);
    if (content.empty()) {
        selfPrint(Wrn, "%s unrecognized runtime format (filename=%s), binary file stored to %s", name,
                  file.path.c_str(), unrecognizedFolder);
        return Outcome::unreadable;
    }
    const std::string target = folder + std::string(filePrefix) + domain + ".log.xz";
    return CSysLogRingBufferLinux_WritePostMortemFile(headOf(content), *historyOf(folder, domain), target,
                                                      limit, config.scPostmortemLogSize)
               ? Outcome::done
               : Outcome::noRoom;
}

void CSysLogRingBuffer_PmProcessingThread(const ListedFile& file, const std::string& folder,
                                          const SAaSysLogConfigParameters& config)
{
    selfPrint(Inf, "%s: Start processing for %s", __func__, file.name.c_str());
    const std::string domain = file.name.substr(filePrefix.size(), file.name.rfind('.') - filePrefix.size());
    const Outcome outcome = convert(file, folder, domain, config);
    for (const ListedFile& source : filesOfDomain(folder, domain))
        if (outcome == Outcome::done)
            removeFile(name, source.path);
        else if (outcome == Outcome::unreadable)
            CSysLogRingBufferLinux_MoveSysLogUnregonizedFile(source);
    selfPrint(Inf, "%s: Finished processing for %s", __func__, file.name.c_str());
}

} // namespace

void CSysLogRingBufferLinux_HandlePostmortemFiles(const std::string& folder,
                                                  const SAaSysLogConfigParameters& config)
{
    std::vector<std::jthread> threads;
    for (const ListedFile& file : listFiles(folder, filePrefix)) {
        if (!contains(file.name, "."))
            selfPrint(Wrn, "%s lack of file extension, file = %s", name, file.name.c_str());
        if (!file.name.ends_with(".bin") || isHistoryFile(file.name) ||
            threads.size() == AASYSLOG_DOMAIN_COUNT)
            continue;
        selfPrint(Inf, "%s: Starting thread %d - processing pm files", "CSysLogRingBuffer_ConvertRuntimeToPm",
                  int(threads.size()));
        try {
            threads.emplace_back(CSysLogRingBuffer_PmProcessingThread, file, folder, config);
        } catch (const std::system_error&) {
            CSysLogRingBuffer_PmProcessingThread(file, folder, config);
        }
    }
    const int count = int(threads.size());
    for (int number = 0; number < count; ++number) {
        threads[size_t(number)].join();
        selfPrint(Inf, "%s: Pm files processing thread number %d joined",
                  "CSysLogRingBuffer_JoinPmHandlingThreads", number);
    }
    selfPrint(Inf, "%s: Processing %d pm files finished", "CSysLogRingBuffer_JoinPmHandlingThreads", count);
    const bool isAllDone = std::ranges::all_of(listFiles(folder), [](auto& file) {
        return !file.name.ends_with(".bin") || isHistoryFile(file.name);
    });
    for (const ListedFile& file : listFiles(folder))
        if (isAllDone && isHistoryFile(file.name)) { // its runtime file is missing
            selfPrint(Wrn, "%s: Unexpected file = %s, ", "CSysLogRingBufferLinux_CleanupUnrecognizedFiles",
                      file.name.c_str());
            removeFile(name, file.path);
        }
}
