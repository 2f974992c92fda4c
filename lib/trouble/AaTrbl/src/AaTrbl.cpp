// The functions that register files.
#include "AaFormat.h"
#include "AaReport.h"
#include "PreSnapshot.h"
#include "Print.h"
#include "Requests.h"
#include "TechLogServer.h"

using namespace aaTrbl;

namespace {

bool isStarted()
{
    if (Registry::instance().isOpen())
        return true;
    print.err("%s(): Service not initialized!", "tryLockAndIsServiceStarted");
    return false;
}

bool AaTrblValidateFilename(const char* name)
{
    if (!name) {
        print.err("%s(): NULL filename!", __func__);
        return false;
    }
    const size_t length = strnlen(name, AATRBL_NAME_SIZE + 1);
    if (length > 0 && length < AATRBL_NAME_SIZE)
        return true;
    print.err("%s(): Wrong filename: \"%s\" length=%zd", __func__, std::string(name, length).c_str(), length);
    return false;
}

void reportIfCalledFromCallback(const char* logicalName)
{
    constexpr size_t longestReport = 109;
    if (!Requests::isTransferOfThisThread())
        return;
    char process[AAPRO_EE_NAME_LENGTH] = {};
    AaProEeGetNameCurrent(process, sizeof process);
    const std::string text =
        aaFormat("AaTrbl file (un)register not allowed from callback! Contact the owner of %s. File: %s",
                 process, logicalName ? logicalName : "");
    aaReport(0, text.substr(0, longestReport).c_str());
}

EAaTrblRet AaTrblFileRegister_Impl(const char* logicalName, const char* physicalName, u32 priority,
                                   u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                                   TAaTrblFileCb deleteCb, const void* userData, bool oneShot)
{
    if (!isStarted())
        return EAaTrblRet_NotStarted;
    if (!AaTrblValidateFilename(logicalName) || !AaTrblValidateFilename(physicalName))
        return EAaTrblRet_Error;
    if (priority > EAaTrblPriority_Low || !prepareCb || !storeCb || !deleteCb) {
        print.wrn("%s(): File %s refused, priority=%u: it needs a known one and all three callbacks!",
                  __func__, logicalName, priority);
        return EAaTrblRet_Error;
    }
    reportIfCalledFromCallback(logicalName);
    char owner[AAPRO_EU_NAME_LENGTH] = {};
    AaProEuGetNameCurrent(owner, sizeof owner);
    EAaTrblRet result;
    try {
        result = Registry::instance().add(std::make_shared<SAaTrblFileRecord>(
            SAaTrblFileRecord{logicalName, physicalName, compression, priority, prepareCb, storeCb, deleteCb,
                              userData, AaProEuCurrent(), owner, oneShot}));
        startTechLogSrvEu();
    } catch (const std::bad_alloc&) {
        aaReport(aaCodeTrblNoMemory, "fileRecordAdd(): Allocating memory for element failed!");
        return EAaTrblRet_NoMemory;
    }
    if (result == EAaTrblRet_Error)
        print.wrn("%s(): File %s already registered! You have to contact the owner of %s to not register "
                  "file multiple times!",
                  __func__, logicalName, owner);
    else if (result == EAaTrblRet_Ok)
        print.inf("%s(): File %s %sregistered with priority %s, compressed %s. Owner: %s.", __func__,
                  logicalName, oneShot ? "oneShot " : "", AaTrblPriorityToStr(priority),
                  AaTrblTBooleanToStr(compression), owner);
    return result;
}

const char* textOf(u32 value, std::initializer_list<const char*> texts, const char* otherwise)
{
    return value < texts.size() ? texts.begin()[value] : otherwise;
}

} // namespace

EAaTrblRet AaTrblFileRegister(const char* logicalName, const char* physicalName, u32 priority,
                              u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                              TAaTrblFileCb deleteCb, const void* userData)
{
    return AaTrblFileRegister_Impl(logicalName, physicalName, priority, compression, prepareCb, storeCb,
                                   deleteCb, userData, false);
}

EAaTrblRet AaTrblFileRegisterOneShot(const char* logicalName, const char* physicalName, u32 priority,
                                     u32 compression, TAaTrblFileCb prepareCb, TAaTrblFileCb storeCb,
                                     TAaTrblFileCb deleteCb, const void* userData)
{
    return AaTrblFileRegister_Impl(logicalName, physicalName, priority, compression, prepareCb, storeCb,
                                   deleteCb, userData, true);
}

EAaTrblRet AaTrblFileUnregister(const char* logicalName)
{
    reportIfCalledFromCallback(logicalName);
    if (!isStarted())
        return EAaTrblRet_NotStarted;
    if (!AaTrblValidateFilename(logicalName))
        return EAaTrblRet_Error;
    const EAaTrblRet result = Registry::instance().remove(logicalName);
    if (result == EAaTrblRet_Error)
        print.wrn("%s(): File %s not found.", __func__, logicalName);
    else if (result == EAaTrblRet_Locked)
        print.wrn("%s(): File %s can't be removed. Locked for transfer.", __func__, logicalName);
    else
        print.inf("%s(): File %s unregistered successfully.", __func__, logicalName);
    return result;
}

u32 AaTrblIsFileRegistered(const char* logicalName)
{
    return isStarted() && AaTrblValidateFilename(logicalName) && Registry::instance().contains(logicalName);
}

void AaTrblIntPrintRegFileInfo(void)
{
    if (isStarted())
        Registry::instance().printTable();
}

EAaTrblRet AaTrblIntFlushFiles(void)
{
    if (isStarted())
        Registry::instance().flush(false);
    return EAaTrblRet_Ok;
}

const char* AaTrblCoverageToStr(u32 coverage)
{
    return textOf(coverage, {"Minor", "Normal", "Full"}, "Wrong coverage");
}

const char* AaTrblStatusToStr(u32 status)
{
    return textOf(status, {"FreezedOk", "FileUploadable", "NoFiles", "Error"}, "Wrong status");
}

const char* AaTrblPriorityToStr(u32 priority)
{
    return textOf(priority, {"High", "Normal", "Low"}, "Wrong priority");
}

const char* AaTrblTBooleanToStr(u32 value)
{
    return textOf(value, {"false", "true"}, "Wrong value");
}

EAaTrblRet AaTrblCeStartup(void)
{
    watchOtherServers();
    return EAaTrblRet_Ok;
}

EAaTrblRet AaTrblCeShutdown(void)
{
    return EAaTrblRet_Ok;
}

EAaTrblRet AaTrblEeStartup(void)
{
    allowServer();
    Registry::instance().open();
    return EAaTrblRet_Ok;
}

EAaTrblRet AaTrblEeShutdown(void)
{
    if (!isStarted() || !Registry::instance().close())
        return EAaTrblRet_NotStarted;
    forgetPreSnapshotCallbacks();
    AaTrblTechLogSrvStop();
    Registry::instance().flush(true);
    return EAaTrblRet_Ok;
}
