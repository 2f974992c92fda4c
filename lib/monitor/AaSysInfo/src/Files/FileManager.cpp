/*
 * Finds one monitor's files by name in the folders of three runs, counts them, adds up their sizes
 * and deletes the oldest. checkMaxHistory looks only at the runtime folder, while checkFileQuota
 * adds up all three and deletes until the reserved space fits. Both delete through
 * removeOldestFiles, which goes by the sequence number in the name, not by a time stamp. No counts
 * are kept between calls: each check lists the folders afresh. The generations_ member is built
 * before the constructor's body, so the folders of earlier runs have been moved on before a check
 * can run.
 */
#include "Files/FileManager.h"
#include <charconv>

namespace aaSysInfo {
namespace {

// Matches the text anywhere in the name, not only at its start. A null prefix, which a mode leaves
// for the kinds it does not use, matches nothing.
bool has(const std::string& name, const char* prefix)
{
    return prefix && name.find(prefix) != name.npos;
}

struct SampleName {
    explicit SampleName(const std::string& name) : series(name)
    {
        // Searches from the end, because a series may contain underscores itself:
        // "ProcessCpu_my_app_77_0003_T.csv" gives the series "ProcessCpu_my_app_77" and the number
        // 3. A name with fewer than two underscores stays whole and has the number 0.
        const size_t last = name.rfind('_');
        // If last were 0, last - 1 would wrap around, so that case is excluded first.
        const size_t before = last && last != name.npos ? name.rfind('_', last - 1) : name.npos;
        if (before == name.npos)
            return;
        series.resize(before);
        // Text that does not begin with a digit leaves sequenceNo at 0.
        std::from_chars(&name[before + 1], &name[last], sequenceNo);
    }
    std::string series;
    u32 sequenceNo = 0; // 0: it has none
};

bool removeFile(const std::string& path)
{
    print.dbg("%s: IN fileName=%s", __func__, path.c_str());
    if (AaFileRemove(path.c_str()) == EAaFileRet_Ok)
        return true;
    print.err("%s: failed removing file: %s", __func__, path.c_str());
    return false;
}

} // namespace

// The numbers wrap around, so the oldest comes after the widest gap.
u32 oldestOf(const std::set<u32>& numbers)
{
    u32 oldest = *numbers.begin(), previous = oldest;
    // This is the gap across the wrap. 9999 is followed by 2, so a cycle has 9998 numbers. For {2,
    // 3, 9998, 9999} the gap is 2 + 9998 - 9999 = 1, and the wider one from 3 to 9998 makes 9998
    // the oldest. For {5, 6, 7} it is 9996, so 5 stays the oldest. The set must not be empty.
    u64 widest = excess(u64(oldest) + lastSequenceNo - firstSequenceNo, *numbers.rbegin());
    for (const u32 number : numbers) {
        if (number - previous > widest)
            widest = number - previous, oldest = number;
        previous = number;
    }
    return oldest;
}

FileManager::FileManager(EFileManager mode)
{
    print.inf("%s: IN mode=%i", __func__, mode);
    switch (mode) {
    case EFileManager_Memory:
        systemFilePrefix_ = systemMemoryFilePrefix;
        processFilePrefix_ = processMemoryFilePrefix;
        lxcFilePrefix_ = lxcInfoFilePrefix;
        break;
    case EFileManager_Cpu:
        systemFilePrefix_ = systemCpuFilePrefix;
        processFilePrefix_ = processCpuFilePrefix;
        break;
    case EFileManager_Syscom:
        systemFilePrefix_ = systemSyscomFilePrefix;
        break;
    case EFileManager_Lxc: // the files of a period are removed together, for all containers
        processFilePrefix_ = lxcInfoFilePrefix;
        break;
    }
}

u32 FileManager::getNumberOfSamples(const std::string& folder) const
{
    std::map<std::string, std::set<u32>> numbers; // a process may have several files of one number
    u32 system = 0, process = 0;
    if (AaFileDirExists(folder.c_str()))
        for (const Listing listing(folder); const Listing::File& file : listing.files) {
            const bool ofSystem = has(file.name, systemFilePrefix_);
            if (!ofSystem && !has(file.name, processFilePrefix_))
                continue;
            const SampleName name(file.name);
            if (name.sequenceNo == 0) // never removed, so it would take a sample's place forever
                continue;
            u32& longest = ofSystem ? system : process;
            std::set<u32>& ofSeries = numbers[name.series];
            ofSeries.insert(name.sequenceNo);
            const u32 count = u32(ofSeries.size());
            longest = std::max(longest, count);
            print.dbg("%s: found %s%s (#%u)", __func__, folder.c_str(), file.name.c_str(), count);
        }
    print.dbg("%s: found numberOfSystemFiles=%u numberOfProcessFiles=%u", __func__, system, process);
    return std::max(system, process);
}

std::optional<u64> FileManager::getFilesSize() const
{
    u64 sum = 0;
    for (const std::string& folder : {getRuntimeLogFolder(), getPm1LogFolder(), getPm2LogFolder()}) {
        if (!AaFileDirExists(folder.c_str()))
            continue;
        const Listing listing(folder);
        // A partial sum would make the quota look less used than it is, so one folder that cannot
        // be listed voids the result. A missing folder just adds nothing.
        if (listing.result) {
            print.err("%s: Failed in AaFileListDir fileRet: %d", __func__, listing.result);
            return {};
        }
        for (const auto& [name, size] : listing.files)
            if (has(name, systemFilePrefix_) || has(name, processFilePrefix_) || has(name, lxcFilePrefix_))
                sum += size;
    }
    return sum;
}

std::optional<u64> FileManager::removeOldestFiles(const std::string& folder, u32 openNo) const
{
    const Listing listing(folder);
    if (listing.result)
        print.wrn("%s: Failed in AaFileListDir fileRet: %d", __func__, listing.result);
    std::set<u32> numbers;
    std::multimap<u32, const Listing::File*> candidates;
    for (const Listing::File& file : listing.files) {
        const u32 number = SampleName(file.name).sequenceNo;
        // Only the runtime folder can hold open files: the same number in another folder belongs
        // to an earlier run, and a name ending in .xz belongs to a file that was already closed.
        const bool open =
            number == openNo && folder == getRuntimeLogFolder() && !file.name.ends_with(compressionSufix);
        if (number > firstSequenceNo && !open &&
            (has(file.name, systemFilePrefix_) || has(file.name, processFilePrefix_))) {
            numbers.insert(number);
            // The pointer refers into listing.files, which stays unchanged until the function
            // returns.
            candidates.emplace(number, &file);
        }
    }
    if (numbers.empty())
        return {};
    const u32 numberToRemove = oldestOf(numbers);
    print.dbg("%s: numberToRemove %u", __func__, numberToRemove);

    // Stays empty if no deletion succeeds. That differs from 0, the result of deleting an empty
    // file, because checkFileQuota gives up on a folder only when there is no value.
    std::optional<u64> removed;
    bool systemFileSeen = false; // removes only one system file, but the files of all processes
    for (auto [each, end] = candidates.equal_range(numberToRemove); each != end; ++each) {
        const Listing::File& file = *each->second;
        if (!has(file.name, processFilePrefix_) && std::exchange(systemFileSeen, true))
            continue;
        if (removeFile(folder + file.name))
            removed = removed.value_or(0) + file.size;
    }
    return removed;
}

bool FileManager::checkMaxHistory(u32 maxHistory, u32 openNo) const
{
    const u32 count = getNumberOfSamples(getRuntimeLogFolder());
    if (count <= maxHistory)
        return true;
    print.dbg("%s: maxHistory exceeded - Removing files, maxHistory: %u, numberOfFiles: %u", __func__,
              maxHistory, count);
    // One call removes one number, not the whole excess: with maxHistory 10 and 13 samples, the
    // oldest goes and the result is already true.
    if (removeOldestFiles(getRuntimeLogFolder(), openNo))
        return true;
    print.err("%s: maxHistory exceeded - Removing files failed!", __func__);
    return false;
}

bool FileManager::checkFileQuota(u32 fileQuota, u64 spaceReserved, u32 minHistory, u32 openNo) const
{
    const std::optional<u64> used = getFilesSize();
    if (!used) {
        print.err("%s: Failed to get files size! getFilesSize() = %ld", __func__, -1L);
        return false;
    }
    const u64 needed = *used + spaceReserved;
    if (needed <= fileQuota) {
        print.inf("%s: File Quota not exceeded, fileQuota: %u usedSpace: %ld spaceReserved: %u", __func__,
                  fileQuota, long(*used), u32(spaceReserved));
        return true;
    }
    print.inf(
        "%s: File Quota exceeded, fileQuota: %u usedSpace: %ld spaceReserved: %u, removing oldest files",
        __func__, fileQuota, long(*used), u32(spaceReserved));
    u64 removed = 0;
    for (const std::string& folder : {getPm2LogFolder(), getPm1LogFolder(), getRuntimeLogFolder()})
        while (getNumberOfSamples(folder) > minHistory) {
            const std::optional<u64> bytes = removeOldestFiles(folder, openNo);
            // The count would stay above minHistory, so without this exit the loop would not end.
            if (!bytes)
                break;
            removed += *bytes;
            // Uses the bytes removed so far instead of listing all folders again. With a quota of
            // 1000, 900 used and 300 reserved, needed is 1200, so the loop ends once 200 bytes are
            // gone.
            if (needed <= fileQuota + removed)
                return true;
        }
    print.err(
        "%s: File Quota exceeded - removing files failed, minHistory: %u, Pm2Samples: %u, Pm1Samples: %u, "
        "RuntimeSamples: %u, removed: %u",
        __func__, minHistory, getNumberOfSamples(getPm2LogFolder()), getNumberOfSamples(getPm1LogFolder()),
        getNumberOfSamples(getRuntimeLogFolder()), u32(removed));
    return false;
}

} // namespace aaSysInfo
