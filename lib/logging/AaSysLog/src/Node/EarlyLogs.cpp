// Early logs: the files for prints from before the log is available, and the folder that collects those of
// all processes.
#include "AaFile.h"
#include "AaLinuxSysLog.h"
#include "AaNativePath.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaTagValues.h"
#include "AaTrbl.h"
#include "AaZipContainer.h"
#include "Files/FileSteps.h"
#include "SelfPrint.h"
#include "StartSteps.h"
#include <cstdlib>

namespace {

constexpr char collectedZip[] = "/ram/qoxEeEarlyLogs.zip";

std::string eeName()
{
    char name[AAPRO_EE_NAME_LENGTH + 1] = "";
    return AaProEeGetNameCurrent(name, AAPRO_EE_NAME_LENGTH) ? name : "";
}

int storeCollected(const char*, const void* folder)
{
    return folder && AaZipContainerCreateArchive(static_cast<const char*>(folder), collectedZip) == 0 ? 0 : 1;
}

int deleteCollectedZip(const char*, const void*)
{
    return AaFileRemove(collectedZip);
}

bool prepareFolder(const char* folder)
{
    std::string native = aaNativePath(folder);
    if (native.empty() || (AaFileDirExists(folder) && AaFileRemoveDir(folder) != EAaFileRet_Ok) ||
        AaFileCreateDir(folder) != EAaFileRet_Ok)
        return false;
    if (setenv("QOX_EE_EARLY_LOG_PATH", native.c_str(), 1) == 0)
        return true;
    AaFileRemoveDir(folder);
    return false;
}

} // namespace

void AaSysLogInitEarlyLogging()
{
    std::string name = eeName();
    const char* folder = getenv("QOX_EE_EARLY_LOG_PATH");
    if (folder && !name.empty()) {
        std::string path =
            std::string(folder) + "/" + name + "." + std::to_string(AaProEeCurrent()) + ".early";
        setenv("QOX_EARLY_LOGFILE", path.c_str(), 1);
    }
    if (!getenv("QOX_EARLY_LOGFILE") && !name.empty())
        aaLinuxSysLog(LOG_INFO, "Running %s EE", name.c_str());
    if (u32 result = AaPEXO_log_set_handler(); result != 0 && result != 6)
        aaLinuxSysLog(LOG_ERR, "Failed to set PEXO log handler, reason %d", result);
}

void AaSysLogInitCeEarly(void)
{
    AaSysLogInitEarlyLogging();
}
void AaSysLogInitEeEarly(void)
{
    AaSysLogInitEarlyLogging();
}

void AaSysLogConfigureEeEarlyLogging()
{
    constexpr char logicalName[] = "qoxEeEarlyLogs.zip";
    static std::string& folder = *new std::string; // never destroyed: the snapshot callbacks use it
    std::string path = aaTagText(SYSLOG_TAG("ee.early.log.path")).value_or("");
    if (path.empty() || path.size() + 15 > 239)
        return;
    folder = path + "/qoxEeEarlyLogs";
    if (!prepareFolder(folder.c_str()))
        return;
    EAaTrblRet result =
        AaTrblFileRegister(logicalName, collectedZip, EAaTrblPriority_Normal, 1, aaSysLog::leaveAsItIs,
                           storeCollected, deleteCollectedZip, folder.c_str());
    if (result != EAaTrblRet_Ok)
        selfPrint(Wrn, "%s AaTrblFileRegister failed, fileName=%s, result=%d",
                  "AaSysLogConfigureEeEarlyLogging", logicalName, result);
}
