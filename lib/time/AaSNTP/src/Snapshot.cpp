// Adds ntpd's configuration files to a troubleshooting snapshot.
#include "AaFile.h"
#include "AaFileCopy.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "Service.h"

namespace sntp {
namespace {

constexpr char archiveName[] = "ntp.conf.zip", archive[] = "/ram/ntp.conf.zip", folder[] = "/ram/ntptmp/";
constexpr struct {
    const char *path, *name, *kind;
} files[] = {{oneShotFile, "ntp.oneshot.conf", "Oneshot"}, {standardFile, "ntp.conf", "Standard"}};

bool isThereAny()
{
    return AaFileExists(oneShotFile) || AaFileExists(standardFile);
}

int AaSNTPSnapshotPrepareCb(const char*, const void*)
{
    for (const auto& file : files)
        if (!AaFileExists(file.path))
            print.inf("%s() File %s not ready & not uploaded to Snapshot", __func__, file.name);
    return isThereAny() ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

int AaSNTPSnapshotStoreCb(const char*, const void*)
{
    if (!isThereAny())
        return AATRBL_CB_FAILED;
    if (const EAaFileRet error = AaFileDirExists(folder) ? EAaFileRet_Ok : AaFileCreateDir(folder)) {
        print.err("%s: Failed to create temp directory for snapshot with code: %d", __func__, error);
        return AATRBL_CB_FAILED;
    }
    for (const auto& file : files) {
        const std::string copy = std::string(folder) + file.name;
        if (AaFileExists(copy.c_str()))
            AaFileRemove(copy.c_str());
        if (AaFileExists(file.path) && AaFileCopy(file.path, copy.c_str()) != EAaFileRet_Ok) {
            print.err(
                "%s() AaFileCopy Error. Copy from toSnapshot%sFileWithPath=%s To toSnapshotTmpWithPath%s=%s",
                __func__, file.kind, file.path, file.kind, copy.c_str());
            return AATRBL_CB_FAILED;
        }
    }
    if (AaZipContainerCreateArchive(folder, archive) != 0) {
        print.err("%s() Error on compression failed on AaZipContainerCreateArchive adding file failed "
                  "snapshotFileWithPath=%s",
                  __func__, archive);
        return AATRBL_CB_FAILED;
    }
    print.inf("%s() Snapshot file created - %s ", __func__, archive);
    return AATRBL_CB_OK;
}

int AaSNTPSnapshotDeleteCb(const char*, const void*)
{
    const EAaFileRet result = AaFileRemove(archive);
    print.inf("%s, AaFileRemove for %s: %s, ret = %d", __func__, archive,
              result == EAaFileRet_Ok ? "Success" : "Failed", result);
    return AATRBL_CB_OK;
}

} // namespace

void registerSnapshotFile()
{
    if (const u32 error =
            AaTrblFileRegister(archiveName, archive, EAaTrblPriority_Normal, 1, AaSNTPSnapshotPrepareCb,
                               AaSNTPSnapshotStoreCb, AaSNTPSnapshotDeleteCb, nullptr))
        print.dbg("%s: Failed to register %s with code: %u", __func__, archiveName, error);
    else
        print.dbg("%s: registered %s file to snapshot", __func__, archiveName);
}

} // namespace sntp
