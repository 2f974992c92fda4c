// Handles tag changes for the logging service. The observer runs in the thread that sets the tag, with the
// tag lock held, so it only sends messages, mostly to the service's EU. eventMutex only guards the remembered
// values. Don't register or remove an observer while holding it, because that takes the tag lock.
#include "AaConfigRad.h"
#include "AaSeverity.h"
#include "AaMessage.h"
#include "AaTagValues.h"
#include "AaWire.h"
#include "Config.h"
#include "AaSysLogMsg.h"
#include "AaSysMb.h"
#include "Service/Service.h"
#include "ProcessState.h"
#include "SelfPrint.h"
#include <atomic>
#include <cstring>
#include <mutex>

namespace {

std::mutex eventMutex;
char unitId[16];
u16 rememberedMaster = 0;

std::atomic<u32> awaitedTagChanges{0};

void sendToService(u16 id)
{
    AaMessage::create(id, 0, aaSyslogLocalAddress()).send(aaSyslogLocalAddress());
}

void sendReady(u32 deviceId)
{
    AaMessage::with(AASYSLOG_DEVICE_READY_IND_MSG, deviceId, aaSyslogLocalAddress())
        .send(aaSyslogLocalAddress());
}

void unitNameChanged(const char* value, u32 length)
{
    char name[sizeof unitId] = "";
    memcpy(name, value, strnlen(value, std::min<size_t>(length, sizeof name - 1)));
    {
        std::lock_guard lock(eventMutex);
        if (memcmp(unitId, name, sizeof name) != 0) {
            memcpy(unitId, name, sizeof name);
            sendToService(CE_NAME_CHANGED_IND_MSG);
        }
    }
    if (SAaSysLogBuffer* buffer = aaSyslogProcess.current)
        buffer->print.setUnitId(name);
}

void publishUdpReady()
{
    constexpr char name[] = "AaSysLogEventListener";
    void* publication = AaSysMbPrepare(4, AASYSLOG_DEVICE_READY_IND_MSG, aaSyslogLocalAddress(),
                                       EAaSysMbPublMode_KeptPerPublisher, EAaSysMbZone_Global);
    if (!publication) {
        selfPrint(Err, "%s: OUT FAILED in AaSysMbPrepare() payload == GLO_NULL", name);
        return;
    }
    u32 device = SYSLOG_DEVICE_ID_UDP;
    memcpy(publication, &device, sizeof device);
    if (u32 result = AaSysMbPublish(&publication); result != EAaSysMbRetVal_NoError)
        selfPrint(Err, "%s: OUT FAILED in AaSysMbPrepare() ret code: %d", name, result);
    else
        selfPrint(Inf, "%s: Publish SYSLOG_DEVICE_ID_UDP ready", name);
}

void masterChanged(u16 master)
{
    sendToService(RAD_PARAMETER_WAIT_IND_MSG);
    u16 previous;
    {
        std::lock_guard lock(eventMutex);
        previous = rememberedMaster;
        rememberedMaster = master;
    }
    if (master == previous) {
        selfPrint(Inf, "Masternid hasn't changed(0x%X), not taking any additional actions", master);
    } else if (master == 0) {
        selfPrint(Inf, "Masternid changed to invalid value, disabling output mode");
        AaConfigRadSetValue(radOutputMode, 0);
    } else {
        selfPrint(Inf, "Masternid changed to 0x%X, previous masternid was 0x%X, updating masternode", master,
                  previous);
        SetMasterNode();
    }
}

void AaSysLogEventListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || length == 0) {
        selfPrint(Err, "Invalid config parameter detected (name=%p value=%p length=%d)",
                  static_cast<const void*>(name), value, length);
        return;
    }
    auto is = [=](const char* tag) { return strcmp(name, tag) == 0; };
    if (is(aaTagCeName)) {
        unitNameChanged(static_cast<const char*>(value), length);
    } else if (is(aaTagNetStackIpOnline)) {
        publishUdpReady();
    } else if (is(aaTagFsTempOnline)) {
        sendToService(FILE_SYSTEM_READY_IND_MSG);
        sendReady(SYSLOG_DEVICE_ID_FILE);
    } else if (is(aaTagMasterNid)) {
        masterChanged(length == sizeof(u16) ? aaLoad<u16>(value) : 0);
    } else if (is(aaTagStartupConfigReady)) {
        sendToService(STARTUP_CONFIG_READY_IND_MSG);
    } else if (is(aaTagOwnNid)) {
        sendToService(OWN_NID_READY_IND_MSG);
    } else if (is(tagRadSynched)) {
        sendReady(SYSLOG_RAD_SYNCHED);
    } else {
        selfPrint(Wrn, "Not recognized event parameter (name=%s)", name);
    }
}

void awaitedTagChanged(const char*, const void*, u32)
{
    ++awaitedTagChanges;
    awaitedTagChanges.notify_all();
}

} // namespace

void aaSyslogAwaitTag(const char* tag)
{
    AaConfigTagRegister(tag, awaitedTagChanged);
    for (u32 seen = awaitedTagChanges; aaTagU32(tag).value_or(0) == 0; seen = awaitedTagChanges)
        awaitedTagChanges.wait(seen);
    AaConfigTagUnregister(tag, awaitedTagChanged);
}

void AaSysLogWaitForOtherServices()
{
    constexpr char name[] = "AaSysLogWaitForOtherServices";
    selfPrint(Inf, "%s: waiting for AaSysCom and AaSysMb online tags", name);
    aaSyslogAwaitTag(aaTagSysComOnline);
    aaSyslogAwaitTag(aaTagBrokerLocalOnline);
    selfPrint(Inf, "%s: finished successfully", name);
}

void AaSysLogRegisterEventStartupConfigReady()
{
    AaConfigTagRegister(aaTagStartupConfigReady, AaSysLogEventListener);
}
void AaSysLogUnregisterEventStartupConfigReady()
{
    AaConfigTagUnregister(aaTagStartupConfigReady, AaSysLogEventListener);
}

void AaSysLogRegisterConfigEventCallbacks()
{
    for (const char* tag :
         {aaTagFsTempOnline, aaTagCeName, aaTagNetStackIpOnline, aaTagOwnNid, tagRadSynched, aaTagMasterNid})
        AaConfigTagRegister(tag, AaSysLogEventListener);
}

u32 IsMasterNode()
{
    SAaSysLogShared* shared = aaSyslogShared();
    return shared ? u32(shared->isMasterNode) : 0;
}

void SetMasterNode()
{
    constexpr char name[] = "SetMasterNode";
    u16 master = aaTagU16(SYSLOG_TAG("masternode.id")).value_or(aaTagU16(aaTagMasterNid).value_or(0));
    if (master == 0) {
        selfPrint(Inf, "%s masterNid not available yet", name);
        return;
    }
    u16 own = 0;
    if (u32 result = AaConfigTagGetU16(aaTagOwnNid, &own); result != EAaConfigRet_Ok)
        selfPrint(Err, "%s Failed to read tag %s, reason %u", name, aaTagOwnNid, result);
    u32 isMaster = own == master;
    if (SAaSysLogShared* shared = aaSyslogShared())
        shared->isMasterNode = isMaster;
    selfPrint(Inf, "%s isMasterNode set to %d, ownNid = 0x%X, masterNid = 0x%X", name, isMaster, own, master);
    sendReady(SYSLOG_MASTERNID_SET);
}
