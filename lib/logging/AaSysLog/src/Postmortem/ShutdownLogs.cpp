// A node that may be switched off sends its logs to its parent at each start. The master keeps them in a
// folder until a snapshot takes them as "ubx_shutdown_syslog.zip".
#include "AaFileSicFtp.h"
#include "AaFormat.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "Files/FileSteps.h"
#include "Postmortem.h"
#include "SelfPrint.h"
#include <utility>

using namespace aaSysLog;

namespace {

constexpr char collectedName[] = "ubx_shutdown_syslog.zip";
const char* ubxPostmortemBackupDir;
auto& packed = *new std::vector<std::string>; // the files in the last archive

int ubxPostmortemPrepare(const char*, const void*)
{
    auto isShutdownLog = [](const ListedFile& file) { return contains(file.name, "pm_syslog.zip"); };
    return std::ranges::any_of(listFiles(ubxPostmortemBackupDir), isShutdownLog) ? AATRBL_CB_OK
                                                                                 : AATRBL_CB_NOT_READY;
}

// Returns the files that were added.
std::vector<std::string> addAll(const char* caller, Zip& zip, const std::vector<ListedFile>& files)
{
    std::vector<std::string> added;
    for (const ListedFile& file : files)
        if (const i32 result = zip.add(file.path))
            selfPrint(Wrn, "%s: FAILED to add log file: %s to zip, reason: %d", caller, file.path.c_str(),
                      result);
        else
            added.push_back(file.path);
    return added;
}

bool isOpen(const char* caller, const Zip& zip, const std::string& path)
{
    if (!zip)
        selfPrint(Err, "%s: OUT FAILED in AaZipOpen file=%s", caller, path.c_str());
    return bool(zip);
}

bool isClosed(const char* caller, Zip& zip, const std::string& path)
{
    const i32 result = zip.close();
    if (result != 0)
        selfPrint(Err, "%s: OUT FAILED in AaZipClose file=%s, ret=%d", caller, path.c_str(), result);
    return result == 0;
}

int ubxPostmortemStore(const char*, const void*)
{
    const std::string path = inRam(collectedName);
    Zip zip(path);
    if (!isOpen(__func__, zip, path))
        return AATRBL_CB_FAILED;
    packed = addAll(__func__, zip, listFiles(ubxPostmortemBackupDir));
    return isClosed(__func__, zip, path) ? AATRBL_CB_OK : AATRBL_CB_NOT_READY;
}

int ubxPostmortemDelete(const char*, const void*)
{
    for (const std::string& file : std::exchange(packed, {}))
        if (aaTrblIsCollected() && AaFileRemove(file.c_str()) != EAaFileRet_Ok)
            selfPrint(Wrn, "%s: cannot delete %s", "ubxPostmortemStore", file.c_str());
    return deleteCollected(__func__, inRam(collectedName));
}

u16 CalculateParentNID(u16 own)
{
    constexpr u16 cabinet = 0xF000, controlBoard = 0x011;
    u16 parent = 0;
    if (AaConfigTagGetU16("sys.parent.nodeid", &parent) == EAaConfigRet_Ok) {
        selfPrint(Inf, "%s: ParentNid= 0x%x", __func__, parent);
        return parent;
    }
    parent = (own & cabinet) | controlBoard;
    selfPrint(Inf, "%s: ParentNid not set. Try to recover. ParentNid= 0x%x", __func__, parent);
    return parent;
}

u32 postmortemHandler(void*)
{
    aaSyslogAwaitTag(tagRadSynched);
    aaSyslogAwaitTag(aaTagQoxOnline); // the file transfer starts late
    const std::string archive = waitForNewestPostmortem();
    if (archive.empty()) {
        selfPrint(Inf, "%s: OUT. There is no postmortem", __func__);
        return 1;
    }
    selfPrint(Inf, "%s: Postmortem size %u", __func__, u32(AaFileGetSizeOf(archive.c_str())));
    const u16 own = AaSysComGetOwnNid(), parent = CalculateParentNID(own);
    const std::string remote = aaFormat("%s/%x_pm_syslog.zip", ubxPostmortemBackupDir, own);
    const i32 result = AaFileSicFtpPut(parent, archive.c_str(), remote.c_str());
    if (result == EAaFileSicFtpRet_OK)
        selfPrint(Inf, "%s: %s stored on 0x%x in %s", __func__, archive.c_str(), parent, remote.c_str());
    else if (result == EAaFileSicFtpRet_FileAlreadyExists)
        selfPrint(Wrn, "%s: File %s already exist on 0x%x. File %s not sent.", __func__, remote.c_str(),
                  parent, archive.c_str());
    else
        selfPrint(Err, "%s: Failed to store %s on 0x%x in %s. Reason = %d", __func__, archive.c_str(), parent,
                  remote.c_str(), result);
    return 0;
}

} // namespace

void handlePostmortemBackupFiles()
{
    constexpr u32 stackSize = 1024, priority = 4;
    const std::string folder = withoutSlash(aaTagText(SYSLOG_TAG("ubx.shutdown.log.path")).value_or(""));
    if (folder.empty())
        return selfPrint(Dbg, "%s: OUT. Tag not set. UBX postmortem backup not needed.", __func__);
    ubxPostmortemBackupDir = strdup(folder.c_str());
    if (!AaConfigTagIsSet(SYSLOG_TAG("masternode"))) {
        TAaProEuId eu;
        if (const u32 result = AaProEuCreateAndStart(&eu, "postmortemHandler", postmortemHandler, stackSize,
                                                     priority, nullptr, 0))
            selfPrint(Err, "%s: OUT. Starting thread 'postmortemHandler' failed, retVal =%d", __func__,
                      result);
        else
            selfPrint(Dbg, "%s: OUT. Started thread 'postmortemHandler'", __func__);
        return;
    }
    if (const i32 result = AaFileDirExists(folder.c_str()) ? 0 : AaFileCreateDir(folder.c_str()))
        return selfPrint(Err, "%s: OUT. Failed to create directory ret=%d", __func__, result);
    if (const u32 result =
            AaTrblFileRegister(collectedName, inRam(collectedName).c_str(), EAaTrblPriority_High, 1,
                               ubxPostmortemPrepare, ubxPostmortemStore, ubxPostmortemDelete, nullptr))
        selfPrint(Err, "%s: Failed to registerfile ret=%d", __func__, result);
}
