#include "FileSet.h"
#include "AaClock.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaSysTime.h"
#include <algorithm>
#include <cstring>
#include <vector>

namespace aaLogCollector {

namespace {
constexpr const char* extensions[feeds] = {".log", ".bin"};

// Returns seconds that give the local time when read as UTC.
time_t localNow()
{
    SAaTime now{};
    AaLocalTimeGet(&now);
    tm fields{int(now.second), int(now.minute),    int(now.hour),
              int(now.day),    int(now.month) - 1, int(now.year) - 1900};
    return timegm(&fields);
}

std::string stamp(time_t local)
{
    tm t;
    gmtime_r(&local, &t);
    return aaFormat("%04u%02u%02u%02u%02u%02u", t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour,
                    t.tm_min, t.tm_sec);
}

// Returns whether the name starts like those of the collector: with "log_" and a stamp.
bool isOwn(std::string_view name)
{
    constexpr size_t stampBegin = 4, stampEnd = stampBegin + 14;
    return name.starts_with("log_") && name.find_first_not_of("0123456789", stampBegin) == stampEnd;
}

bool isTaken(const std::string& name)
{
    for (const char* extension : extensions)
        for (const char* stage : {"", ".xz.tmp", ".xz"})
            if (AaFileExists((name + extension + stage).c_str()))
                return true;
    return false;
}

} // namespace

FileSet::FileSet(StreamSettings settings) : settings_(std::move(settings))
{
    create(settings_.fileSize);
}

u64 FileSet::setSize() const
{
    return u64(settings_.fileSize) * u64(std::ranges::count(settings_.has, true));
}

bool FileSet::reserve(Feed feed, size_t size)
{
    if (!settings_.has[feed])
        return false;
    const File& file = files_[feed];
    // Other programs can fill the volume at any time. Then open new files rarely, because the prints about
    // this come back here.
    const bool isBroken = !file.stream || aaFileHasFailed(file.stream.get());
    if (file.bytes + size > settings_.fileSize || (isBroken && othersFillVolume_.count())) {
        close();
        create(setSize());
    }
    return bool(file.stream);
}

void FileSet::write(Feed feed, const void* bytes, size_t size)
{
    files_[feed].bytes += AaFileWrite(bytes, 1, size, files_[feed].stream.get());
}

// Doesn't retry after a failure, because the error print would be the next line.
void FileSet::flush(Feed feed)
{
    if (SAaFileStream* const stream = files_[feed].stream.get(); !aaFileHasFailed(stream))
        AaFileFlush(stream);
}

// Returns a unique name. Sets that close within a second get successive times, so they sort by age.
std::string FileSet::closedName() const
{
    static time_t last = 0;
    for (last = std::max(last + 1, localNow());; ++last)
        if (std::string name = name_ + "_" + stamp(last); !isTaken(name))
            return name;
}

void FileSet::close()
{
    const std::string closed = closedName();
    for (const Feed feed : {Lines, Traces}) {
        if (!std::exchange(files_[feed], {}).stream)
            continue;
        const std::string from = name_ + extensions[feed], to = closed + extensions[feed];
        if (const EAaFileRet result = AaFileRename(from.c_str(), to.c_str())) {
            print.err("%s: AaFileRename failed, ret=%d , file %s to %s", __func__, result, from.c_str(),
                      to.c_str());
            continue;
        }
        print.inf("%s: renamed file %s to %s", __func__, from.c_str(), to.c_str());
        compress(to);
    }
}

void FileSet::create(u64 neededRoom)
{
    trim(neededRoom);
    time_t now = localNow();
    do // after a reset, the clock may start at the same time again
        name_ = settings_.directory + "log_" + stamp(now++);
    while (isTaken(name_));
    for (const Feed feed : {Lines, Traces}) {
        if (!settings_.has[feed])
            continue;
        const std::string path = name_ + extensions[feed];
        files_[feed] = {AaFileStream(AaFileOpen(path.c_str(), "wb"))};
        if (files_[feed].stream)
            print.inf("%s: created file %s", __func__, path.c_str());
        else
            print.wrn("%s: failed to create file %s", __func__, path.c_str());
    }
}

void FileSet::trim(u64 neededRoom) const
{
    AaFileEntries entries;
    if (AaFileListDir(&entries.array, &entries.count, settings_.directory.c_str(), false) != EAaFileRet_Ok)
        return print.err("%s: AaFileListDir failed!", __func__);
    std::vector<const SAaFileDirNode*> files;
    u64 total = 0;
    for (const SAaFileDirNode* entry : entries.all())
        if (!S_ISDIR(entry->stat.mode) && isOwn(entry->name)) { // other programs may use the directory, too
            files.push_back(entry);
            total += entry->stat.size;
        }
    print.dbg("%s: neededFreeSpace %i, logDirectorySize %ld, maxLogDirSize %i", __func__, int(neededRoom),
              long(total), settings_.maxDirSize);
    if (total + neededRoom <=
        std::min<u64>(settings_.maxDirSize, total + aaRoomIn(settings_.directory, UINT32_MAX)))
        return;
    print.dbg("%s: need to remove %ld bytes!", __func__, long(setSize()));
    // Files that were written later than now are the oldest: the clock was set back after them. The names do
    // not show this, because they contain the local time, which also goes back when summer time ends.
    const i64 now = i64(aaNow(CLOCK_REALTIME) / aaSecond); // time() may be behind the times of files
    std::ranges::sort(files, {}, [now](const SAaFileDirNode* file) {
        return std::pair(file->stat.modificationTime <= now, std::string_view(file->name));
    });
    const bool hasBoth = settings_.has[Lines] && settings_.has[Traces];
    const char* const ownExtension = extensions[settings_.has[Lines] ? Lines : Traces];
    u64 removed = 0;
    for (const SAaFileDirNode* file : files)
        if (removed < setSize() && (hasBoth || strstr(file->name, ownExtension)) &&
            AaFileRemove(file->path) == EAaFileRet_Ok) {
            print.inf("%s: removed file %s (%ld bytes)!", __func__, file->path, long(file->stat.size));
            removed += file->stat.size;
        }
}

} // namespace aaLogCollector
