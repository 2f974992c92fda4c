// Starts the service, and manages the two values that all processes share.
#include "AaConfigRad.h"
#include "AaFormat.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "AaSysCom.h"
#include "AaSysLog.h"
#include "AaTagNames.h"
#include "AaTagValues.h"
#include "Service.h"

using namespace sntp;

namespace {

struct SharedWord {
    bool isMapped(const char* function) const
    {
        if (word)
            return true;
        print.err("%s: Unable to open shared memory object - %s !!!", function, name);
        aaReport(aaCodeServiceStart, aaFormat("Unable to open shared memory object - %s !!!", name).c_str());
        return false;
    }
    bool map(const char* function) { return aaMapSharedObject(word, name) || isMapped(function); }

    const char* name;
    std::atomic<u32>* word = nullptr;
};

SharedWord connection{"AASNTP_CONNECTION_STATUS"}, baseInUse{"AASNTP_BASE_TAG_VALUE"};
std::atomic<bool> isEeRunning;

void AaSNTPBaseTagCB(const char* name, const void* value, u32 length)
{
    if (strcmp(name, aaTagTimeBaseEnabled) != 0 || length != sizeof(u32))
        return print.wrn("%s: OUT values incorrect", __func__);
    const u32 mode = aaLoad<u32>(value);
    if (mode > 1)
        return print.wrn("%s: Base tag has incorrect value = %d", __func__, mode);
    *baseInUse.word = mode;
    print.inf("%s: Base Tag in shm set to %d", __func__, mode);
}

void AaSNTPDBGFlagCB(u32 tag, u32 value)
{
    print.inf("%s(): %d set to %d", __func__, tag, value);
}

// Only the master node has this log. Does nothing while a node id is missing.
void registerSystemLog()
{
    constexpr u32 size = 0x100000, files = 12;
    const u16 own = AaSysComGetOwnNid();
    if (own == 0 || own != aaTagU16(aaTagMasterNid).value_or(0))
        return;
    if (AaSysLogRegisterSystemFeatureBufferUnsafe(print.featureId, "AaSNTP_NTPD", size, files) == 0)
        print.inf(
            "%s: Successully registered to AaSysLog System Feature Buffer. log size = %d, log count = %d",
            __func__, size, files);
    else
        print.wrn("%s: Failed to register to AaSysLog System Feature Buffer.", __func__);
}

void AaSNTPMasternidCB(const char* name, const void* value, u32 length)
{
    if (strcmp(name, aaTagMasterNid) != 0 || length != sizeof(u16) || aaLoad<u16>(value) == 0)
        return print.wrn("%s: OUT values incorrect", __func__);
    registerSystemLog();
}

void prepareSystemLog()
{
    if (AaSysComGetOwnNid() == 0) // this node's id may be set last
        AaConfigTagRegisterOneShot(aaTagOwnNid, [](const char*, const void*, u32) { registerSystemLog(); });
    if (aaTagU16(aaTagMasterNid).value_or(0) != 0)
        registerSystemLog();
    else if (const EAaConfigRet error = AaConfigTagRegisterOneShot(aaTagMasterNid, AaSNTPMasternidCB))
        print.err(
            "%s: OUT Failed AaConfigTagRegister AASYSCOM_CONFIG_TAG_MASTERNID returned error - configRet=%d",
            __func__, error);
    else
        print.inf("%s(): Public tag AASYSCOM_CONFIG_TAG_MASTERNID registered", __func__);
}

} // namespace

bool sntp::IsAaSNTPDBGFlagSet()
{
    return AaConfigRadGetValue(print.featureId) != 0;
}

u32 sntp::connectionStatus()
{
    return *connection.word;
}

void sntp::setConnected()
{
    *connection.word = 1;
}

u32 AaSNTPCeInit(void)
{
    print.dbg("%s: IN ", __func__);
    for (SharedWord* shared : {&connection, &baseInUse}) {
        if (!aaCreateSharedObject(shared->name, sizeof(u32)))
            print.err("AaSNTPCeInit: Error shm not created");
        if (!shared->map(__func__))
            return EAaSNTPRetVal_SystemError;
    }
    AaSNTPBaseSetTag(1);
    createServiceEu();
    registerSnapshotFile();
    if (const EAaConfigRet error = AaConfigRadFlagRegister(print.featureId, AaSNTPDBGFlagCB))
        print.wrn("%s: AaConfigRadFlagRegister() Failed, configRet=%d", __func__, error);
    prepareSystemLog();
    print.dbg("%s: OUT ", __func__);
    return EAaSNTPRetVal_Ok;
}

u32 AaSNTPEeInit(void)
{
    if (!connection.map(__func__) || !baseInUse.map(__func__))
        return EAaSNTPRetVal_SystemError;
    if (const EAaConfigRet error = AaConfigTagRegister(aaTagTimeBaseEnabled, AaSNTPBaseTagCB))
        print.err("%s: OUT Failed AaConfigTagRegister returned error - configRet=%d", __func__, error);
    else
        print.dbg("%s(): Public tag AACONFIG_TAG_TIME_BASE_ENABLED registered", __func__);
    isEeRunning = true;
    return EAaSNTPRetVal_Ok;
}

u32 AaSNTPIsEeActive(void)
{
    if (isEeRunning)
        return 1;
    aaReport(aaCodeServiceStart, "AaSNTP is not started at EE level AaSNTPIsEeActive()=GLO_FALSE "
                                 "AaSNTPEeState != EAaSNTPEeState_Running");
    return 0;
}

u32 AaSNTPIsBaseInUse(void)
{
    return baseInUse.isMapped(__func__) && *baseInUse.word == 1;
}

u32 AaSNTPBaseSetTag(u32 value)
{
    if (!baseInUse.isMapped(__func__))
        return 0;
    if (value <= 1)
        *baseInUse.word = value;
    if (const EAaConfigRet error = AaConfigTagPublicSetU32(aaTagTimeBaseEnabled, value)) {
        print.err("%s: OUT Failed AaConfigTagPublicSetU32 returned error - configRet=%d", __func__, error);
        return 0;
    }
    print.inf("%s(): Tag set", __func__);
    return 1;
}
