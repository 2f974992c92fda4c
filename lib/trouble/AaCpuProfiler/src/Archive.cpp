// The reports of this process as one zip file of a snapshot. A report is in exactly one.
#include "AaFile.h"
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

// Instances of one application have one name.
std::string archivePath()
{
    return aaFormat("/ram/cpu_profiler_%s_%d.zip", processName().c_str(), getpid());
}

void removeArchive()
{
    if (const std::string path = archivePath(); AaFileExists(path.c_str()))
        AaFileRemove(path.c_str());
}

// What the last archive holds.
std::vector<std::string>& packed()
{
    static std::vector<std::string>& all = *new std::vector<std::string>;
    return all;
}

// False when the archive is spoilt; a report that cannot be compressed stays for the next one.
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
    const bool isWhole = std::ranges::all_of(reports(), [&](const std::string& report) {
        return !AaFileExists(report.c_str()) || addReport(zip, archive.c_str(), report);
    });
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
    const std::lock_guard held(reportsLock());
    for (const std::string& report : packed()) {
        std::erase(reports(), report);
        if (const EAaFileRet result = AaFileRemove(report.c_str()))
            print.err("%s: FAILED in AaFileRemove src=%s ret=%d", step, report.c_str(), result);
    }
    return AATRBL_CB_OK;
}
} // namespace

std::vector<std::string>& reports()
{
    static std::vector<std::string>& all = *new std::vector<std::string>;
    return all;
}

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
    const std::string name = "cpu_profiler_" + processName() + ".zip";
    if (AaTrblIsFileRegistered(name.c_str()))
        return;
    removeArchive();
    AaTrblFileRegisterOneShot(
        name.c_str(), archivePath().c_str(), EAaTrblPriority_High, true,
        [](const char*, const void*) { return AATRBL_CB_OK; }, compressFiles, deleteCollected, nullptr);
}

} // namespace aaCpuProfiler
