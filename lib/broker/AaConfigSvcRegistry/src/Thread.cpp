// The registry's EU, its start and its stop.
#include "AaClock.h"
#include "AaConfigReadiness.h"
#include "AaConfigTag.h"
#include "AaForeignWords.h"
#include "AaMem.h"
#include "AaStartupMode.h"
#include "AaSysComServer.h"
#include "AaSysMb.h"
#include "AaSysTime.h"
#include "AaTagNames.h"
#include "Registry.h"

namespace AaConfig::Svc {

// Runs the service registry as an EU that keeps itself in step with other registries through
// broker messages and answers lookup requests. Startup creates the EU, which registers a CPID,
// joins the broker and then serves messages until the server ends. The EU stores its address here
// and raises a ready flag last; other threads read both, so they are atomic. Shutdown depends on
// that flag: it waits a limited time for it and undoes the subscriptions only if it is set.
std::atomic<TAaSysComSicad> mySicad{0};

u32 svcRegLogSeverity()
{
    return AaStartupIsCeStartupMode() ? Inf : Dbg;
}

namespace {

constexpr char onlineTag[] = "qox.service.aaconfig.svc.registry.online";
constexpr char euName[] = "AaConfigSvcReg";
// Withdrawals come first: otherwise, a new process keeps a service that is offered and withdrawn meanwhile.
constexpr TAaSysComMsgId subscribedIds[] = {AACONFIG_SVC_REG_PUBLIC_UNREG_MSG,
                                            AACONFIG_SVC_REG_PUBLIC_REG_MSG,
                                            AACONFIG_SVC_REG_RESEND_PUBLIC_MSG, AASYSMB_GLOBAL_NODE_LIST_MSG};

// The first flag is set once at the end of join and stays set, even after shutdown. The second
// follows the broker server's tag in both directions.
std::atomic<bool> SvcRegReady{false}, SvcRegGlobalReady{false};

// A missing value or one of another size leaves the flag and the published tag as they were.
void SvcRegSysMbServerOnlineListener(const char*, const void* value, u32 length)
{
    if (!value || length != sizeof(u32))
        return;
    const u32 online = aaLoad<u32>(value);
    SvcRegGlobalReady = online != 0;
    print.inf("%s: AaConfigSvcRegistry is %s", __func__, online ? "ONLINE" : "OFFLINE");
    if (AaConfigTagSetU32(onlineTag, online))
        print.wrn("%s: Failed to set %s tag", __func__, onlineTag);
}

void handleSvcGetReq(AaMessage& message)
{
    using Response = SAaConfigSvcGetServiceResp;
    // The server's table demands no least payload for this request, so the size must be checked
    // here before any field is read.
    if (message.size() < sizeof(SAaConfigSvcGetServiceReq))
        return print.err("%s: payload error", __func__);
    constexpr u32 nameSize = sizeof SAaConfigSvcGetServiceReq::name; // words follow, also in the answer
    const bool isForeign = aaIsForeignNumber(message, message.as<SAaConfigSvcGetServiceReq>().scope);
    if (isForeign)
        aaTurnWords(message, nameSize);
    // Must be read after the words are turned, so that the versions and the scope are in this
    // node's byte order.
    const auto request = message.as<SAaConfigSvcGetServiceReq>();
    // The length is limited to the field, so a name that fills it without a final zero is not
    // overrun. The string adds the zero that the lookup needs.
    const std::string name(request.name, aaTextLength(request.name, sizeof request.name));
    print.dbg("%s: name %s", __func__, name.c_str());
    SAaConfigSvcGetResult* found = nullptr;
    if (const EAaConfigRet result = AaConfigGetService(name.c_str(), request.majorVersion,
                                                       request.minorVersion, request.scope, &found))
        print.inf("%s: AaConfigGetService name: %s major_version: %u minor_version: %u result = %d", __func__,
                  name.c_str(), request.majorVersion, request.minorVersion, result);
    // The count field plus one entry per service, or 0 if the lookup gave no result. The reply is
    // sent in either case.
    const size_t foundSize = found ? sizeof found->count + found->count * sizeof found->services : 0;
    const size_t size = std::max(sizeof(Response), sizeof request + foundSize);
    // A result beyond the largest payload leaves the reply empty. The filling is then skipped, but
    // the result is still released below.
    AaMessage reply = size <= AaSysComMsgGetMaxPayload()
                          ? message.createReply(AACONFIG_SVC_GET_SERVICE_RESP_MSG, u32(size))
                          : AaMessage();
    if (reply) {
        aaStore(reply.payload(), request);
        std::copy_n(reinterpret_cast<const u8*>(found), foundSize,
                    reply.payload() + offsetof(Response, result));
        // The reply holds the request and the result in host order. Its words go back to the
        // requester's order; the name in front is bytes and stays untouched.
        if (isForeign)
            aaTurnWords(reply, nameSize);
    }
    AaMemUnRef(&found);
    if (!reply.send(AaSysComSicadGet(AACONFIG_SVC_REG_CPID, AaSysComGetOwnNid())))
        print.err("%s: AaSysComMsgCreate for AACONFIG_SVC_GET_SERVICE_RESP_MSG failed", __func__);
}

// Only a CE start tries the fixed CPID, and only if nobody holds it. Otherwise 0 asks for a
// dynamic one. The caller takes a return value of 0 as failure.
TAaSysComCpid registerCpid()
{
    aaConfigAwait(AaConfigDynCpidSem);
    if (!AaStartupIsCeStartupMode())
        return AaSysComEuUserRegister(0);
    if (!AaSysComUserQueryEuid(AACONFIG_SVC_REG_CPID))
        return AaSysComEuUserRegister(AACONFIG_SVC_REG_CPID);
    print.err("%s: Static CPID 0x%04x already in use - doing dynamic registration", euName,
              AACONFIG_SVC_REG_CPID);
    return AaSysComEuUserRegister(0);
}

void join(TAaSysComCpid cpid)
{
    print.dbg("%s: waiting on own NID", euName);
    aaConfigAwait(AaConfigOwnNidSem);
    print.dbg("%s: OWNNID = 0x%04x", euName, AaSysComGetOwnNid());
    // The address contains the node id, so it can be built only after the wait for the own NID.
    mySicad = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    print.dbg("%s: waiting on SYSMB local", euName);
    aaConfigAwait(AaConfigMblocalSem);
    print.dbg("%s: SysMb local is online", euName);
    // Removes the subscriptions of the CPID's former owner. Its publications remain.
    AaSysMbFlush(mySicad, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any);
    // The flush has to come first: the broker ignores a second subscription of an address to the
    // same id, so a leftover one would keep the stored publications from arriving.
    for (const TAaSysComMsgId id : subscribedIds)
        AaSysMbSubscribe(id, mySicad, EAaSysMbSubsMode_All, EAaSysMbZone_Global);
    if (cpid == AACONFIG_SVC_REG_CPID)
        publishSvcRegReDistribute(EAaSysMbZone_Local);
    print.inf("%s: running (EuId 0x%x, Sicad 0x%08x)!", euName, AaProEuCurrent(), mySicad.load());
    // Set after the address and the subscriptions, because shutdown relies on both once it sees
    // the flag.
    SvcRegReady = true;
    AaConfigTagRegister(aaTagMasterNid, svcRegMasterNodeListener);
    AaConfigTagRegister(aaTagBrokerServerOnline, SvcRegSysMbServerOnlineListener);
}

void printReceived()
{
    print.dbg("%s: received message (EuId 0x%x, Cpid 0x%x)", euName, AaProEuCurrent(),
              AaSysComSicadGetCpid(mySicad));
}

// The lambda copies the name's pointer, not its text, so the name must outlive the server. The
// string literals in the table do.
AaServer::Row row(TAaSysComMsgId id, const char* name, u32 leastPayload, void (*handle)(AaMessage&))
{
    return {id, leastPayload, [=](AaMessage& message) {
                printReceived();
                print.dbg("%s: received %s message from 0x%08x", euName, name, message.sender());
                handle(message);
            }};
}

// Without a CPID the EU ends before join, so the ready flag stays false and shutdown waits out its
// full time.
u32 AaConfigSvcReg(void*)
{
    const TAaSysComCpid cpid = registerCpid();
    if (!cpid)
        return 0;
    join(cpid);
    AaServer server(
        print, euName,
        {
            row(AACONFIG_SVC_REG_PUBLIC_REG_MSG, "AACONFIG_SVC_REG_PUBLIC_REG_MSG", sizeof(Record),
                handleSvcRegPublicReg),
            row(AACONFIG_SVC_REG_PUBLIC_UNREG_MSG, "AACONFIG_SVC_REG_PUBLIC_UNREG_MSG", sizeof(Record),
                handleSvcRegPublicUnReg),
            row(AACONFIG_SVC_REG_RESEND_PUBLIC_MSG, "AACONFIG_SVC_REG_RESEND_PUBLIC_MSG", 0,
                handleSvcRegResendPublicReg),
            row(AACONFIG_SVC_GET_SERVICE_REQ_MSG, "AACONFIG_SVC_GET_SERVICE_REQ_MSG", 0, handleSvcGetReq),
            row(AASYSMB_GLOBAL_NODE_LIST_MSG, "AASYSMB_GLOBAL_NODE_LIST_MSG", sizeof(u32), handleNodeList),
        });
    server.onUnknown = [](AaMessage& message) {
        printReceived();
        print.wrn("%s: received an unknown message (id 0x%x) from 0x%08x", euName, message.id(),
                  message.sender());
    };
    while (server.serve(sendServices())) {
    }
    return 0;
}

u32 printReady(const char* function, bool isReady)
{
    print.dbg("%s: %s", function, isReady ? "GLO_TRUE" : "GLO_FALSE");
    return isReady;
}

} // namespace
} // namespace AaConfig::Svc

using namespace AaConfig::Svc;

u32 AaConfigSvcRegIsLocalReady(void)
{
    return printReady(__func__, SvcRegReady);
}

u32 AaConfigSvcRegIsReady(void)
{
    return printReady(__func__, SvcRegReady && SvcRegGlobalReady);
}

// Success means only that the EU was created. It joins the broker later, so callers learn from the
// ready functions when the registry can be used.
EAaConfigRet AaConfigSvcEeStartup(void)
{
    constexpr u32 stackSize = 2048, pool = 0;
    constexpr TAaProEuPriority priority = 8;
    TAaProEuId euId = 0;
    startedAt = aaNow();
    if (!AaSysComEuCreateAndStartToPool(&euId, euName, AaConfigSvcReg, stackSize, pool, priority, nullptr, 0))
        return EAaConfigRet_Ok;
    print.err("%s: AaConfigSvcReg startup failed", __func__);
    return EAaConfigRet_Failure;
}

EAaConfigRet AaConfigSvcEeShutdown(void)
{
    constexpr u32 patienceMs = 500, printEveryMs = 100;
    // Each round sleeps 1 ms, so waited counts milliseconds. The message appears at 0, 100, 200,
    // 300 and 400, and the loop gives up at 500.
    for (u32 waited = 0; !SvcRegReady && waited < patienceMs; ++waited) {
        if (waited % printEveryMs == 0)
            print.inf("%s: AaConfigSvcReg not ready, waiting...", __func__);
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
    }
    if (SvcRegReady) {
        AaConfigTagUnregister(aaTagMasterNid, svcRegMasterNodeListener);
        AaConfigTagUnregister(aaTagBrokerServerOnline, SvcRegSysMbServerOnlineListener);
        print.inf("%s: Unsubscribe messages of AaConfigSvcReg 0x%08x", __func__, mySicad.load());
        for (const TAaSysComMsgId id : subscribedIds)
            AaSysMbUnsubscribe(id, mySicad, EAaSysMbZone_Global);
        // Clears what is left in any zone, so that the next owner of this address can subscribe
        // afresh. Publications are kept.
        AaSysMbFlush(mySicad, EAaSysMbFlushMode_Subscriptions, EAaSysMbZone_Any);
    } else {
        print.wrn("%s: AaConfigSvcReg not ready after %ums timeout", __func__, patienceMs);
    }
    print.inf("%s: Letting SysCom to clean up AaConfigSvcReg Cpid 0x%x", __func__,
              AaSysComSicadGetCpid(mySicad));
    return EAaConfigRet_Ok;
}
