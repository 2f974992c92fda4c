// The reports of this process as one zip file of a snapshot. A report is in exactly one.
#include "AaFileHelpers.h"
#include "AaFileXz.h"
#include "AaPortableName.h"
#include "AaPro.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "Profiler.h"
#include <algorithm>

namespace aaCpuProfiler {

namespace {
constexpr u32 xzBufferSize = 65536, xzPreset = 0;
constexpr char step[] = "compressFiles";

int removeArchive(const char* archive, const void* = nullptr)
{
    return AaFileExists(archive) ? AaFileRemove(archive) : EAaFileRet_Ok;
}

// False when the archive is spoilt; a report that cannot be compressed stays for the next one.
bool addReport(zipFile zip, const char* archive, const char* report, std::vector<const char*>& added)
{
    const std::string packed = std::string(report) + ".xz";
    if (const i32 result = AaFileXzCompressExt(report, packed.c_str(), xzBufferSize, xzPreset)) {
        print.err("%s: Failed in AaFileXzCompressExt src=%s dest=%s ret=%d", step, report, packed.c_str(),
                  result);
        return true;
    }
    const i32 result = AaZipContainerAddFileToContainer(zip, packed.c_str());
    if (result)
        print.err(
            "%s: OUT FAILED in AaZipContainerAddFileToContainer containerName=%s fileName=%s fileRet=%d",
            step, archive, packed.c_str(), result);
    else
        added.push_back(report);
    if (const EAaFileRet removal = AaFileRemove(packed.c_str()))
        print.err("%s: FAILED in AaFileRemove dest=%s ret=%d", step, packed.c_str(), removal);
    return !result;
}

int compressFiles(const char* archive, const void*)
{
    const std::lock_guard held(reportsLock());
    AaFileEntries entries;
    if (const EAaFileRet result = AaFileListDirExt(&entries.array, &entries.count, defaultFolder, false)) {
        print.wrn("%s: Failed in AaFileListDirExt dirName=%s ret=%d", step, defaultFolder, result);
        return AATRBL_CB_FAILED;
    }
    const zipFile zip = AaZipOpen(archive, AAZIP_CREATE);
    if (!zip) {
        print.err("%s: OUT FAILED in AaZipOpen containerName=%s", step, archive);
        return AATRBL_CB_FAILED;
    }
    const std::string prefix = "cpu_profiler_" + processName() + "_";
    std::vector<const char*> added;
    const bool isWhole = std::ranges::all_of(entries.all(), [&](const SAaFileDirNode* entry) {
        return !std::string_view(entry->name).starts_with(prefix) || AaFileIsXz(entry->path) ||
               addReport(zip, archive, entry->path, added);
    });
    if (AaZipClose(zip) != 0 || !isWhole) {
        removeArchive(archive);
        return AATRBL_CB_FAILED;
    }
    for (const char* report : added)
        if (const EAaFileRet result = AaFileRemove(report))
            print.err("%s: FAILED in AaFileRemove src=%s ret=%d", step, report, result);
    return AATRBL_CB_OK;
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
    const std::string archive = "cpu_profiler_" + processName() + ".zip";
    if (AaTrblIsFileRegistered(archive.c_str()))
        return;
    removeArchive(archive.c_str());
    AaTrblFileRegisterOneShot(
        archive.c_str(), archive.c_str(), EAaTrblPriority_High, true,
        [](const char*, const void*) { return AATRBL_CB_OK; }, compressFiles, removeArchive, nullptr);
}

} // namespace aaCpuProfiler
