// The tag thread of a process: takes over the public tags, answers requests and, in the CE, is the node's
// master.
#include "TagThread.h"
#include "AaConfig.h"
#include "AaConfigTagLock.h"
#include "AaConfigTagMessages.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "AaWire.h"
#include "Print.h"
#include "PublicTags.h"
#include "Subscribers.h"
#include "TagApi.h"
#include "TagStore.h"
#include <algorithm>
#include <atomic>
#include <cstring>
#include <new>
#include <string_view>

namespace {

constexpr u32 subscriptionRepeatUs = 1'000'000;

std::atomic<u32> mySicad{0};
std::atomic<bool> configTagSync{false};
bool isCe = false;

struct Received {
    void* message;
    void* payload;
    u32 size;
    TAaSysComSicad sender;
};

bool startsWithTagName(const Received& in)
{
    return aaFits(in.size, AACONFIG_TAG_NAME_SIZE) && aaTagNameIsValid(static_cast<const char*>(in.payload));
}

void handlePublicSet(const Received& in)
{
    if (!startsWithTagName(in) || !aaFits(in.size, sizeof(PublicSetNotif)))
        return;
    const auto* notif = static_cast<const PublicSetNotif*>(in.payload);
    if (!aaTagValueIsValid(notif->value, notif->length) || !aaTagTypeIsValid(notif->type) ||
        !aaFits(in.size, sizeof *notif, 1, notif->length))
        return;
    {
        AaConfigTagLock lock;
        const bool isOld =
            in.sender == aaTagMasterSicad() && aaOwnTagChanges().isNewerThanMasters(notif->name);
        if (in.sender != mySicad && !isOld) {
            aaConfigTagLogData("handleGlConfigTagCh", Dbg, notif->name, notif->value, notif->length,
                               notif->type);
            aaTagSetData(notif->name, notif->value, notif->length, notif->type, 1);
        }
    }
    if (isCe)
        aaTagForwardSet(in.message, notif->name);
}

void handlePublicDelete(const Received& in)
{
    if (!startsWithTagName(in))
        return;
    const auto* name = static_cast<const char*>(in.payload);
    {
        AaConfigTagLock lock;
        if (in.sender != mySicad || aaOwnTagChanges().deleteReturned(name))
            AaConfigTagDelete(name);
    }
    if (isCe)
        aaTagForwardDelete(in.message, name);
}

void handleSubscription(const Received& in)
{
    constexpr const char* function = "AaConfigTagSendSubscribePublicSetRespMsg";
    if (!aaTagSubscribe(in.sender))
        return; // it asks again
    if (aaSendEmptyTagMessage(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG, in.sender, mySicad))
        print.dbg("%s: send AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG to 0x%08x", function, in.sender);
    else
        print.err("%s: AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG could not be created !", function);
}

void handleSynchronised(const Received&)
{
    AaConfigTagLock lock;
    aaOwnTagChanges().synchronised();
    configTagSync = true;
}

struct Handler {
    u16 id;
    const char* name;
    void (*handle)(const Received& in);
};
constexpr Handler handlers[] = {
    {AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG, "AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG", handlePublicSet},
    {AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG, "AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG", handlePublicDelete},
    {AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG, "AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG", handleSubscription},
    {AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG, "AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG",
     handleSynchronised},
    {AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG, "AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG",
     [](const Received& in) { aaTagUnsubscribe(in.sender); }},
    {AACONFIG_TAG_GET_REQ_MSG, "AACONFIG_TAG_GET_REQ_MSG",
     [](const Received& in) { aaConfigTagAsyncHandleGetReqMsg(in.message, in.payload, in.size); }},
    {AACONFIG_TAG_SET_REQ_MSG, "AACONFIG_TAG_SET_REQ_MSG",
     [](const Received& in) { aaConfigTagAsyncHandleSetReqMsg(in.message, in.payload, in.size); }},
    {AACONFIG_TAG_DELETE_REQ_MSG, "AACONFIG_TAG_DELETE_REQ_MSG",
     [](const Received& in) { aaConfigTagAsyncHandleDelReqMsg(in.message, in.payload, in.size); }},
};

void dispatch(void* message)
{
    constexpr const char* function = "AaConfigTagThread";
    const u16 id = AaSysComMsgGetId(message);
    const Received in{message, AaSysComMsgGetPayload(message), AaSysComMsgGetPayloadSize(message),
                      AaSysComMsgGetSender(message)};
    if (!in.payload && in.size) {
        print.wrn("%s: Received an message (id 0x%04x) with invalid payload from 0x%08x", function, id,
                  in.sender);
        return;
    }
    print.dbg("%s: Received message (EuId 0x%x, CpId 0x%04x)", function, AaProEuCurrent(),
              AaSysComSicadGetCpid(mySicad));
    const Handler* handler =
        std::find_if(std::begin(handlers), std::end(handlers), [=](const Handler& h) { return h.id == id; });
    if (handler == std::end(handlers)) {
        print.wrn("%s: Received an unknown message (id 0x%04x) from 0x%08x", function, id, in.sender);
        return;
    }
    print.dbg("%s: Received %s message from 0x%08x", function, handler->name, in.sender);
    try {
        handler->handle(in);
    } catch (const std::bad_alloc&) {
        print.err("%s: No memory for %s from 0x%08x", function, handler->name, in.sender);
    }
}

void waitForDynamicCpids()
{
    if (!AaConfigDynCpidSem)
        return;
    AaSemWait(AaConfigDynCpidSem);
    AaSemPost(AaConfigDynCpidSem); // every later waiter passes too
}

TAaSysComCpid registerCpid()
{
    TAaSysComCpid cpid = 0;
    if (isCe && AaSysComUserQueryEuid(AACONFIG_TAG_CPID))
        print.err("%s: Static CPID 0x%04x already in use - doing dynamic registration", "AaConfigTagThread",
                  AACONFIG_TAG_CPID);
    else if (isCe)
        cpid = AaSysComEuUserRegister(AACONFIG_TAG_CPID);
    waitForDynamicCpids();
    return cpid ? cpid : AaSysComEuUserRegister(0);
}

void subscribe(TAaSysComSicad sender)
{
    if (!aaSendEmptyTagMessage(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG, aaTagMasterSicad(), sender))
        print.err("%s: AaSysComMsgCreate failed", "AaConfigTagPublicSubscribe");
}

} // namespace

u32 aaTagThreadSicad()
{
    return mySicad;
}
bool aaTagThreadIsMaster()
{
    return mySicad == aaTagMasterSicad();
}
u32 AaConfigTagEeGetSicad(void)
{
    return mySicad;
}

EAaConfigRet AaConfigTagCeStartup(void)
{
    isCe = true;
    return EAaConfigRet_Ok;
}

u32 AaConfigTagThread(void*)
{
    const TAaSysComCpid cpid = registerCpid();
    if (!cpid)
        return 0;
    const TAaSysComSicad sicad = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    const bool isMaster = cpid == AACONFIG_TAG_CPID;
    {
        // A public set of this process either happens before this burst or is sent itself.
        AaConfigTagLock lock;
        mySicad = sicad;
        if (!isMaster) {
            subscribe(sicad);
            aaSendAllPublicSets(aaTagMasterSicad(), sicad);
            TagStore::instance().forEach([](const char* name, u32, u32 isPublic, const std::string& value) {
                if (isPublic && !value.empty())
                    aaOwnTagChanges().set(name);
            });
        }
    }
    print.inf("%s: running (EuId 0x%x, CpId 0x%04x)!", __func__, AaProEuCurrent(), cpid);
    for (;;) {
        const bool isWaiting = !isMaster && !configTagSync;
        void* message = AaSysComMsgReceive(isWaiting ? subscriptionRepeatUs : AASYSCOM_WAIT_FOREVER);
        if (message) {
            dispatch(message);
            AaSysComMsgDestroy(&message);
        } else if (isWaiting) {
            subscribe(sicad); // the master may not have been there
        }
    }
}

void AaConfigTagServiceListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length) {
        print.err("%s: Invalid parameter detected (one of the following name=%p value=%p length=%d)",
                  __func__, name, value, length);
        return;
    }
    if (std::string_view(name) != aaTagBrokerLocalOnline) {
        print.wrn("%s: Unknown tag %s received", __func__, name);
        return;
    }
    u32 online = 0;
    if (length != sizeof online) {
        print.err("%s: %s tag length %u is not the expected %u", __func__, name, length, u32(sizeof online));
        return;
    }
    std::memcpy(&online, value, sizeof online);
    if (online != 1) {
        print.err("%s: %s tag value 0x%x is not correct (1)", __func__, name, online);
        return;
    }
    static std::atomic<bool> isStarted{false};
    TAaProEuId euId = 0;
    if (!isStarted.exchange(true) &&
        AaSysComEuCreateAndStart(&euId, "AaConfigTagThread", AaConfigTagThread, 2048, 8, nullptr, 0))
        isStarted = false;
}

void aaPublicTagsStartWithBroker()
{
    AaConfigTagRegister(aaTagBrokerLocalOnline, AaConfigTagServiceListener);
}

void AaConfigTagEePublicTagWaitSync(void)
{
    if (isCe)
        return;
    print.dbg("%s: start EuId 0x%x", __func__, AaProEuCurrent());
    int checks = 80000;
    while (!configTagSync && --checks)
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    if (!configTagSync)
        print.wrn("%s: Maximum config tag wait exceeded, continue without!", __func__);
    print.dbg("%s: end EuId 0x%x", __func__, AaProEuCurrent());
}

EAaConfigRet AaConfigTagEeShutdown(void)
{
    if (mySicad && !aaTagThreadIsMaster())
        aaSendEmptyTagMessage(AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG, aaTagMasterSicad(), mySicad);
    print.inf("%s: Letting SysCom to clean up AaConfigTagThread Cpid 0x%x", __func__,
              AaSysComSicadGetCpid(mySicad));
    return EAaConfigRet_Ok;
}
