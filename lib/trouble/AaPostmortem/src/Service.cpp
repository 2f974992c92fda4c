// The daemon's EU that keeps the backup lists. It starts before SysCom.
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaPayloadWords.h"
#include "AaReport.h"
#include "AaSem.h"
#include "AaSysComServer.h"
#include "AaTagNames.h"
#include "Backup.h"

using namespace aaPostmortem;

bool BackupLists::add(bool isDirectory, const std::string& path)
{
    std::vector<std::string>& list = isDirectory ? directories : files;
    if (std::ranges::count(list, path)) {
        print.wrn("%s() \"%s\" already exists in backup list", "checkIfItemExistInBackupList", path.c_str());
        return false;
    }
    list.push_back(path);
    return true;
}

namespace {

constexpr TAaSysComMsgId POSTMORTEM_TEMP_FS_ONLINE_IND = 0xCAFE;
constexpr u32 stackSize = 4096;
constexpr TAaProEuPriority priority = 10;

TAaProEuId serviceEu;
SAaSem* hasAddress;
std::atomic<bool> isStopping{false};

TAaSysComSicad ownAddress()
{
    return AaSysComSicadGet(AAPOSTMORTEM_CPID, AASYSCOM_NODE_LOCAL);
}

// Runs in the thread that starts SysCom, so no request can arrive before the address is registered.
void onSysComOnline(const char*, const void*, u32)
{
    if (const TAaSysComCpid cpid = AaSysComUserRegister(AAPOSTMORTEM_CPID, serviceEu);
        cpid != AAPOSTMORTEM_CPID) {
        print.err("%s: FATAL ERROR: cpId (%d) is not equal AAPOSTMORTEM_CPID (%d).", "PostmortemService",
                  cpid, AAPOSTMORTEM_CPID);
        aaFail(aaCodeSysComRegistration, "cpId == AAPOSTMORTEM_CPID");
    }
    AaSemPost(hasAddress);
}

void wakeService()
{
    AaMessage::create(POSTMORTEM_TEMP_FS_ONLINE_IND, 0, ownAddress()).send(ownAddress());
}

void onTempVolumeOnline(const char*, const void*, u32)
{
    wakeService();
}

bool addItem(BackupLists& lists, const AaMessage& request)
{
    const auto item = request.as<SAaPostmortemItem>();
    const u32 length = aaPayloadWord(request, offsetof(SAaPostmortemItem, length));
    if (length > 1 && length <= pathSize &&
        aaFits(request.size(), offsetof(SAaPostmortemItem, path) + length) && item.path[0] &&
        aaTextEnds(item.path, length))
        return lists.add(item.isDirectory, item.path);
    print.err("%s() invalid path of length %u from 0x%x", "AaPostmortemAddItemToBackupList", length,
              request.sender());
    return false;
}

void answer(const AaMessage& request, TAaSysComMsgId id, bool isDone)
{
    request.replyWith(id, u32(isDone ? AAPOSTMORTEM_OK : AAPOSTMORTEM_FAILED)).send(ownAddress());
}

u32 PostmortemService(void*)
{
    BackupLists lists{.files = {"/ram/startup_DEFAULT.log", "/ram/startup_DEFAULT.log.xz"},
                      .directories = {"/rpram/aasyslog/*_DEFAULT*", "/logs", "/rpram/*",
                                      "/ram/101A_UpColdResetBackupLogs"}};
    print.dbg("%s(): backup lists initialized", "AaPostmortemInitBackup");
    AaSemWait(hasAddress);
    AaConfigTagRegister(aaTagFsTempOnline, onTempVolumeOnline);
    AaServer server(
        print, __func__,
        {
            {POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_REQ, 0,
             [&](AaMessage& m) { answer(m, POSTMORTEM_ADD_ITEM_TO_BACKUP_LIST_RSP, addItem(lists, m)); }},
            {POSTMORTEM_GENERATE_BACKUP_SCRIPT_REQ, 0,
             [&](AaMessage& m) {
                 answer(m, POSTMORTEM_GENERATE_BACKUP_SCRIPT_RSP,
                        AaPostmortemHandleScriptGeneration(lists, aaPayloadWord(m) == 1));
             }},
            {POSTMORTEM_TEMP_FS_ONLINE_IND, 0,
             [&](AaMessage&) { isStopping ? server.stop() : AaPostmortemColdResetLogsRegisterToAaTrbl(); }},
        });
    server.onUnknown = [](AaMessage&) {};
    server.run();
    AaConfigTagUnregister(aaTagFsTempOnline, onTempVolumeOnline);
    AaSysComUserDeregister(AAPOSTMORTEM_CPID);
    return 0;
}

void removeLegacyPostmortemBin()
{
    static constexpr char path[] = "/rpram/postmortem.bin";
    if (AaFileExists(path))
        if (const EAaFileRet result = AaFileRemove(path))
            print.err("%s():AaFilRemove of %s failed, ret=%d", __func__, path, result);
}

} // namespace

u32 AaPostmortemInitCe(void)
{
    removeLegacyPostmortemBin();
    isStopping = false;
    if (!hasAddress)
        AaSemCreateC(&hasAddress, 0);
    if (const u32 error = AaSysComEuCreateAndStart(&serviceEu, "AaPostmortemService", PostmortemService,
                                                   stackSize, priority, nullptr, 0))
        print.err("%s() Creating process failed, retVal = %u", "CPostmortemService_Start", error);
    else
        AaConfigTagRegisterOneShot(aaTagSysComOnline, onSysComOnline);
    return 0;
}

// The lists are lost when the EU ends.
u32 AaPostmortemUninitCe(void)
{
    print.dbg("%s(): Uninitializing AaPostmortem for CE level.", __func__);
    isStopping = true;
    wakeService();
    return 0;
}

void AaPostmortemSemaphoreCeExit(void)
{
    if (hasAddress)
        AaSemDestroy(std::exchange(hasAddress, nullptr));
}
