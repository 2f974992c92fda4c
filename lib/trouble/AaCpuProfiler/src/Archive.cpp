// Packs the reports of this process into one zip file for a snapshot. Each report is packed by one process
// only: the one that has its thread, or the daemon if the thread has ended. "X.log" becomes "X.log.xz", which
// stays until a collector has fetched it.
#include "AaFileHelpers.h"
#include "AaFileXz.h"
#include "AaFormat.h"
#include "AaPortableName.h"
#include "AaPro.h"
#include "AaStartupMode.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "AaZipContainer.h"
#include "Profiler.h"
#include <algorithm>
#include <unistd.h>

namespace aaCpuProfiler {

namespace {
constexpr u32 xzBufferSize = 65536, xzPreset = 0;
constexpr char step[] = "compressFiles", plainEnd[] = ".log", packedEnd[] = ".log.xz";

// The reports in the last archive. Others may have come since, from a process that has ended.
std::vector<std::string>& archived = *new std::vector<std::string>;

// Gets the thread id from "cpu_profiler_PROCESS_THREAD_ID_TIME.log".
bool isOwn(std::string_view report)
{
    const size_t end = report.rfind('_'), begin = report.rfind('_', end - 1) + 1;
    const std::string thread(report.substr(begin, end - begin));
    return access(("/proc/self/task/" + thread).c_str(), F_OK) == 0 ||
           (AaStartupIsCeStartupMode() && access(("/proc/" + thread).c_str(), F_OK) != 0);
}

std::vector<std::string> ownReports(std::string_view ending)
{
    std::vector<std::string> own;
    AaFileEntries entries;
    if (AaFileDirExists(defaultFolder))
        AaFileListDir(&entries.array, &entries.count, defaultFolder, false);
    for (const SAaFileDirNode* entry : entries.all())
        if (const std::string_view name = entry->name;
            name.starts_with("cpu_profiler_") && name.ends_with(ending) && isOwn(name))
            own.push_back(entry->path);
    return own;
}

// The path contains the process id, because several instances of an application have the same name.
std::string archivePath()
{
    return aaFormat("/ram/cpu_profiler_%s_%d.zip", processName().c_str(), getpid());
}

void removeFile(const std::string& path, const char* role)
{
    if (const EAaFileRet result = AaFileRemove(path.c_str()))
        print.err("%s: FAILED in AaFileRemove %s=%s ret=%d", step, role, path.c_str(), result);
}

void removeArchive()
{
    if (const std::string path = archivePath(); AaFileExists(path.c_str()))
        AaFileRemove(path.c_str());
}

// A report that can't be compressed stays for the next archive.
int compressFiles(const char*, const void*)
{
    for (const std::string& report : ownReports(plainEnd))
        if (const i32 result =
                AaFileXzCompressExt(report.c_str(), (report + ".xz").c_str(), xzBufferSize, xzPreset))
            print.err("%s: Failed in AaFileXzCompressExt src=%s dest=%s.xz ret=%d", step, report.c_str(),
                      report.c_str(), result);
        else
            removeFile(report, "src");
    const std::string archive = archivePath();
    const zipFile zip = AaZipOpen(archive.c_str(), AAZIP_CREATE);
    if (!zip) {
        print.err("%s: OUT FAILED in AaZipOpen containerName=%s", step, archive.c_str());
        return AATRBL_CB_FAILED;
    }
    archived = ownReports(packedEnd);
    const bool isWhole = !archived.empty() && std::ranges::all_of(archived, [&](const std::string& report) {
        const i32 result = AaZipContainerAddFileToContainer(zip, report.c_str());
        if (result)
            print.err(
                "%s: OUT FAILED in AaZipContainerAddFileToContainer containerName=%s fileName=%s fileRet=%d",
                step, archive.c_str(), report.c_str(), result);
        return !result;
    });
    if (AaZipClose(zip) == 0 && isWhole)
        return AATRBL_CB_OK;
    removeArchive();
    return AATRBL_CB_FAILED;
}

int deleteCollected(const char*, const void*)
{
    removeArchive();
    if (aaTrblIsCollected())
        for (const std::string& report : archived)
            removeFile(report, "dest");
    return AATRBL_CB_OK;
}

int prepare(const char*, const void*)
{
    const bool isEmpty = ownReports(plainEnd).empty() && ownReports(packedEnd).empty();
    return isEmpty ? AATRBL_CB_NOT_READY : AATRBL_CB_OK;
}

} // namespace

std::string processName()
{
    char name[AAPRO_EE_NAME_LENGTH] = {};
    AaProEeGetNameCurrent(name, sizeof name);
    return aaPortableName(name);
}

// The file stays registered, so that the next snapshot offers the reports that this one has missed.
void registerToSnapshot()
{
    const std::string name = "cpu_profiler_" + processName() + ".zip";
    if (AaTrblIsFileRegistered(name.c_str()))
        return;
    removeArchive();
    AaTrblFileRegister(name.c_str(), archivePath().c_str(), EAaTrblPriority_High, true, prepare,
                       compressFiles, deleteCollected, nullptr);
}

} // namespace aaCpuProfiler

void AaCpuProfilerCeStartup(void)
{
    aaCpuProfiler::registerToSnapshot();
}
