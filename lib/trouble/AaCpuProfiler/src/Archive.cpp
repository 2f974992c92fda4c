// Packs the reports of this process into one zip file for a snapshot. Each report is packed by one process
// only: the one that has its thread, or the daemon if the thread has ended.
#include "AaFileHelpers.h"
#include "AaFileXz.h"
#include "AaFormat.h"
#include "AaPortableName.h"
#include "AaPro.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "AaZipContainer.h"
#include "Profiler.h"
#include <algorithm>
#include <unistd.h>

namespace aaCpuProfiler {

namespace {
constexpr u32 xzBufferSize = 65536, xzPreset = 0;
constexpr char step[] = "compressFiles";

constinit bool isDaemon = false;

// Returns the thread id from "cpu_profiler_PROCESS_THREAD_ID_TIME.log".
std::string threadOf(std::string_view report)
{
    const size_t end = report.rfind('_'), begin = report.rfind('_', end - 1) + 1;
    return std::string(report.substr(begin, end - begin));
}

bool isOwn(std::string_view report)
{
    if (!report.starts_with("cpu_profiler_") || !report.ends_with(".log"))
        return false;
    const std::string thread = threadOf(report);
    return access(("/proc/self/task/" + thread).c_str(), F_OK) == 0 ||
           (isDaemon && access(("/proc/" + thread).c_str(), F_OK) != 0);
}

std::vector<std::string> ownReports()
{
    std::vector<std::string> own;
    AaFileEntries entries;
    if (AaFileDirExists(defaultFolder))
        AaFileListDir(&entries.array, &entries.count, defaultFolder, false);
    for (const SAaFileDirNode* entry : entries.all())
        if (isOwn(entry->name))
            own.push_back(entry->path);
    return own;
}

// The path contains the process id, because several instances of an application have the same name.
std::string archivePath()
{
    return aaFormat("/ram/cpu_profiler_%s_%d.zip", processName().c_str(), getpid());
}

void removeArchive()
{
    if (const std::string path = archivePath(); AaFileExists(path.c_str()))
        AaFileRemove(path.c_str());
}

// The reports in the last archive.
std::vector<std::string>& packed()
{
    static std::vector<std::string>& all = *new std::vector<std::string>;
    return all;
}

// Returns false when the archive is damaged. A report that can't be compressed stays for the next archive.
bool addReport(zipFile zip, const char* archive, const std::string& report)
{
    const std::string target = report + ".xz";
    if (const i32 result = AaFileXzCompressExt(report.c_str(), target.c_str(), xzBufferSize, xzPreset)) {
        print.err("%s: Failed in AaFileXzCompressExt src=%s dest=%s ret=%d", step, report.c_str(),
                  target.c_str(), result);
        return true;
    }
    const i32 result = AaZipContainerAddFileToContainer(zip, target.c_str());
    if (result)
        print.err(
            "%s: OUT FAILED in AaZipContainerAddFileToContainer containerName=%s fileName=%s fileRet=%d",
            step, archive, target.c_str(), result);
    else
        packed().push_back(report);
    if (const EAaFileRet removal = AaFileRemove(target.c_str()))
        print.err("%s: FAILED in AaFileRemove dest=%s ret=%d", step, target.c_str(), removal);
    return !result;
}

int compressFiles(const char*, const void*)
{
    const std::lock_guard held(reportsLock());
    const std::string archive = archivePath();
    const zipFile zip = AaZipOpen(archive.c_str(), AAZIP_CREATE);
    if (!zip) {
        print.err("%s: OUT FAILED in AaZipOpen containerName=%s", step, archive.c_str());
        return AATRBL_CB_FAILED;
    }
    packed().clear();
    const bool isWhole = std::ranges::all_of(
        ownReports(), [&](const std::string& report) { return addReport(zip, archive.c_str(), report); });
    if (AaZipClose(zip) == 0 && isWhole)
        return AATRBL_CB_OK;
    removeArchive();
    return AATRBL_CB_FAILED;
}

int deleteCollected(const char*, const void*)
{
    removeArchive();
    if (!aaTrblIsCollected())
        return AATRBL_CB_OK;
    for (const std::string& report : packed())
        if (const EAaFileRet result = AaFileRemove(report.c_str()))
            print.err("%s: FAILED in AaFileRemove src=%s ret=%d", step, report.c_str(), result);
    return AATRBL_CB_OK;
}

int prepare(const char*, const void*)
{
    return ownReports().empty() ? AATRBL_CB_NOT_READY : AATRBL_CB_OK;
}

std::string archiveName()
{
    return "cpu_profiler_" + processName() + ".zip";
}
} // namespace

std::mutex& reportsLock()
{
    static constinit std::mutex lock;
    return lock;
}

std::string processName()
{
    char name[AAPRO_EE_NAME_LENGTH] = {};
    AaProEeGetNameCurrent(name, sizeof name);
    return aaPortableName(name);
}

void registerToSnapshot()
{
    const std::string name = archiveName();
    if (AaTrblIsFileRegistered(name.c_str()))
        return;
    removeArchive();
    AaTrblFileRegisterOneShot(name.c_str(), archivePath().c_str(), EAaTrblPriority_High, true, prepare,
                              compressFiles, deleteCollected, nullptr);
}

} // namespace aaCpuProfiler

using namespace aaCpuProfiler;

void AaCpuProfilerCeStartup(void)
{
    isDaemon = true;
    AaTrblFileRegister(archiveName().c_str(), archivePath().c_str(), EAaTrblPriority_High, true, prepare,
                       compressFiles, deleteCollected, nullptr);
}
