// The tag thread of a process: it receives the public tags, answers requests and, in the CE, is the node's
// master.
#include "TagThread.h"
#include "AaClock.h"
#include "AaConfigReadiness.h"
#include "AaConfigTagLock.h"
#include "AaConfigTagMessages.h"
#include "AaGuards.h"
#include "AaStartup.h"
#include "AaSysComPacing.h"
#include "AaSysComServer.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "AaWire.h"
#include "Print.h"
#include "PublicMessages.h"
#include "Subscribers.h"
#include "AaConfigTagInternal.h"
#include <atomic>
#include <cstring>
#include <new>
#include <string_view>
#include <utility>

namespace {

constexpr char euName[] = "AaConfigTagThread";
constexpr u32 subscriptionRepeatUs = 1'000'000;

std::atomic<u32> mySicad{0};
std::atomic<bool> configTagSync{false};
std::atomic<bool> hasNoAddress{false};
bool isCe = false;

bool startsWithTagName(const AaMessage& in)
{
    return aaFits(in.size(), AACONFIG_TAG_NAME_SIZE) &&
           isConfigTagNameValid(reinterpret_cast<const char*>(in.payload()));
}

void handlePublicSet(const AaMessage& in)
{
    if (!startsWithTagName(in) || !aaFits(in.size(), sizeof(PublicSetNotif)))
        return;
    const auto* notif = reinterpret_cast<const PublicSetNotif*>(in.payload());
    if (!isConfigTagValueValid(notif->value, notif->length) || !aaTagTypeIsValid(notif->type) ||
        !aaFits(in.size(), sizeof *notif, 1, notif->length))
        return;
    {
        AaConfigTagLock lock;
        OwnChanges& own = aaOwnTagChanges();
        if (in.sender() == mySicad ? own.setReturned(notif->name) : !own.isSetOnItsWay(notif->name)) {
            AaConfigTagLogData("handleGlConfigTagCh", Dbg, notif->name, notif->value, notif->length,
                               notif->type);
            AaConfigTagSetData(notif->name, notif->value, notif->length, notif->type, 1);
        }
    }
    if (isCe)
        aaTagForwardSet(in.get(), notif->name);
}

void handlePublicDelete(const AaMessage& in)
{
    if (!startsWithTagName(in))
        return;
    const auto* name = reinterpret_cast<const char*>(in.payload());
    {
        AaConfigTagLock lock;
        OwnChanges& own = aaOwnTagChanges();
        if (in.sender() == mySicad ? own.deleteReturned(name) : !own.isSetOnItsWay(name))
            AaConfigTagDelete(name);
    }
    if (isCe)
        aaTagForwardDelete(in.get(), name);
}

void handleSynchronised(const AaMessage&)
{
    configTagSync = true;
}

template <auto& handle>
void handleRequest(const AaMessage& in)
{
    handle(in.get(), in.payload(), in.size());
}

void logReceived()
{
    print.dbg("%s: Received message (EuId 0x%x, CpId 0x%04x)", euName, AaProEuCurrent(),
              AaSysComSicadGetCpid(mySicad));
}

AaServer::Row row(TAaSysComMsgId id, const char* name, void (*handle)(const AaMessage&))
{
    return {id, 0, [=](AaMessage& in) {
                logReceived();
                print.dbg("%s: Received %s message from 0x%08x", euName, name, in.sender());
                try {
                    handle(in);
                } catch (const std::bad_alloc&) {
                    print.err("%s: No memory for %s from 0x%08x", euName, name, in.sender());
                }
            }};
}

std::vector<AaServer::Row> rows()
{
#define NAMED(id) id, #id
    return {
        row(NAMED(AACONFIG_TAG_PUBLIC_SET_NOTIF_MSG), handlePublicSet),
        row(NAMED(AACONFIG_TAG_PUBLIC_DELETE_NOTIF_MSG), handlePublicDelete),
        row(NAMED(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG),
            [](const AaMessage& in) { aaTagSubscribe(in.sender()); }),
        row(NAMED(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_RESP_MSG), handleSynchronised),
        row(NAMED(AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG),
            [](const AaMessage& in) { aaTagUnsubscribe(in.sender()); }),
        row(NAMED(AACONFIG_TAG_GET_REQ_MSG), handleRequest<aaConfigTagAsyncHandleGetReqMsg>),
        row(NAMED(AACONFIG_TAG_SET_REQ_MSG), handleRequest<aaConfigTagAsyncHandleSetReqMsg>),
        row(NAMED(AACONFIG_TAG_DELETE_REQ_MSG), handleRequest<aaConfigTagAsyncHandleDelReqMsg>),
    };
#undef NAMED
}

bool publishSet(const char* name, const void* value, u32 length, u32 type)
{
    if (!aaSendPublicSet(name, value, length, type, aaTagMasterSicad(), mySicad))
        return false;
    aaOwnTagChanges().set(name);
    return true;
}

bool publishDelete(const char* name)
{
    if (!aaSendPublicDelete(name, aaTagMasterSicad(), mySicad))
        return false;
    aaOwnTagChanges().deleted(name);
    return true;
}

// Waits while the master or this process's tag thread has too many unread messages. Every change is sent to
// the master and comes back, and must not fill the pool.
void paceCaller()
{
    aaSysComPaceCaller(aaTagMasterSicad());
    // The tag thread sets tags at the request of other processes. It must not wait for itself.
    if (AaSysComUserQueryEuid(AaSysComSicadGetCpid(mySicad)) != AaProEuCurrent())
        aaSysComPaceCaller(mySicad);
}

TAaSysComCpid registerCpid()
{
    TAaSysComCpid cpid = 0;
    if (isCe && AaSysComUserQueryEuid(AACONFIG_TAG_CPID))
        print.err("%s: Static CPID 0x%04x already in use - doing dynamic registration", "AaConfigTagThread",
                  AACONFIG_TAG_CPID);
    else if (isCe)
        cpid = AaSysComEuUserRegister(AACONFIG_TAG_CPID);
    aaConfigAwait(AaConfigDynCpidSem);
    for (int tries = 4; !cpid && tries != 0; --tries) {
        cpid = AaSysComEuUserRegister(0);
        if (!cpid) // the daemon frees the CPIDs of ended processes once a second
            AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
    }
    return cpid;
}

// Call this with the tag lock held.
void subscribe(TAaSysComSicad sender)
{
    // Changes that a master receives before it knows this subscriber do not come back.
    static bool wasMasterThere = true;
    if (!std::exchange(wasMasterThere, AaSysComUserQueryEuid(AACONFIG_TAG_CPID) != 0))
        aaOwnTagChanges().awaitNoSets();
    if (!AaMessage::create(AACONFIG_TAG_SUBSCRIBE_PUBLIC_SET_MSG, 0, aaTagMasterSicad()).send(sender))
        print.err("%s: AaSysComMsgCreate failed", "AaConfigTagPublicSubscribe");
}

} // namespace

u32 aaTagThreadSicad()
{
    return mySicad;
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
    if (!cpid) {
        hasNoAddress = true;
        return 0;
    }
    const TAaSysComSicad sicad = AaSysComSicadGet(cpid, AASYSCOM_NODE_LOCAL);
    const bool isMaster = cpid == AACONFIG_TAG_CPID;
    {
        // This block sends all earlier public sets. Later ones are sent by their own call.
        AaConfigTagLock lock;
        mySicad = sicad;
        static const AaTagPublisher publisher{cpid, paceCaller, publishSet, publishDelete};
        aaTagPublishThrough(&publisher);
        if (!isMaster) {
            subscribe(sicad);
            aaSendAllPublicSets(aaTagMasterSicad(), sicad);
            for (const SAaConfigTagData& tag : aaTagPublicTags())
                aaOwnTagChanges().set(tag.name);
        }
    }
    print.inf("%s: running (EuId 0x%x, CpId 0x%04x)!", __func__, AaProEuCurrent(), cpid);
    AaServer server(print, euName, rows());
    server.onUnknown = [](AaMessage& in) {
        logReceived();
        print.wrn("%s: Received an unknown message (id 0x%04x) from 0x%08x", euName, in.id(), in.sender());
    };
    // Subscribe again until the master answers, because it may have started later.
    for (u64 asked = aaNow(); !isMaster && !configTagSync && server.serve(subscriptionRepeatUs);)
        if (!configTagSync && aaNow() - asked >= u64(subscriptionRepeatUs) * 1000) {
            AaConfigTagLock lock;
            subscribe(sicad);
            asked = aaNow();
        }
    while (server.serve(aaTagSendMissed())) {
    }
    return 0;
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

EAaConfigRet AaConfigTagEeStartup(void)
{
    aaTagLeaveEarlyTable();
    AaConfigTagRegister(aaTagBrokerLocalOnline, AaConfigTagServiceListener);
    return EAaConfigRet_Ok;
}

// True if the daemon has ended since it registered the master's address: then no process will send the tags.
static bool masterHasEnded()
{
    const TAaProEuId master = AaSysComUserQueryEuid(AACONFIG_TAG_CPID);
    return master && !aaThreadAlive(master);
}

void AaConfigTagEePublicTagWaitSync(void)
{
    if (isCe)
        return;
    print.dbg("%s: start EuId 0x%x", __func__, AaProEuCurrent());
    int checks = 80000;
    while (!configTagSync && !hasNoAddress && --checks && !AaStartupGetEeShutdownSignalTriggered() &&
           (checks % 100 || !masterHasEnded()))
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    if (!configTagSync)
        print.wrn("%s: Maximum config tag wait exceeded, continue without!", __func__);
    print.dbg("%s: end EuId 0x%x", __func__, AaProEuCurrent());
}

EAaConfigRet AaConfigTagEeShutdown(void)
{
    if (mySicad && mySicad != aaTagMasterSicad())
        AaMessage::create(AACONFIG_TAG_UNSUBSCRIBE_PUBLIC_SET_MSG, 0, aaTagMasterSicad()).send(mySicad);
    print.inf("%s: Letting SysCom to clean up AaConfigTagThread Cpid 0x%x", __func__,
              AaSysComSicadGetCpid(mySicad));
    return EAaConfigRet_Ok;
}
