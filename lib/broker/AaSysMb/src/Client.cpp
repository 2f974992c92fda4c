// The client functions. Each call sends one command to the local broker. The broker passes global commands on
// to the broker server, or handles them itself while the server can't be reached. All commands take this way,
// so none overtakes another.
#include "AaConfigTag.h"
#include "AaGuards.h"
#include "AaReport.h"
#include "AaSharedObject.h"
#include "AaSysComOwnNode.h"
#include "AaSysComPacing.h"
#include "AaSysMb.h"
#include "AaSysMbCommand.h"
#include "AaSysMbInfo.h"
#include "AaTagNames.h"
#include "Print.h"
#include "Subscribers.h"
#include <string>

SAaSysMbLocalInfo* localSysMbInfo = nullptr;

namespace {

constexpr auto* flushFailure = "Flush message can't be created. AaSysComMsgCreate() returned NULL";

void report(i32 code, const char* what, const char* function = "")
{
    aaReport(code, (std::string(what) + function).c_str());
}

EAaSysMbRetVal invalid(const char* what, const char* function)
{
    report(aaCodeBrokerInvalid, what, function);
    return EAaSysMbRetVal_InvalidParameter;
}

TAaSysComSicad localBroker()
{
    return AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL);
}

SAaSysMbLocalInfo* attached(const char* function)
{
    // The caller is about to send a message. On the master node, the local broker passes it on to the server.
    for (const TAaSysComCpid broker : {AASYSMB_LOCAL_CPID, AASYSMB_SERVER_CPID})
        aaSysComPaceCaller(AaSysComSicadGet(broker, AASYSCOM_NODE_LOCAL));
    SAaSysMbLocalInfo* info = localSysMbInfo;
    if (!info)
        print.wrn("%s: SysMb has not been initialized", function);
    return info;
}

bool isZone(EAaSysMbZone zone)
{
    return zone == EAaSysMbZone_Local || zone == EAaSysMbZone_Global;
}

// Whether the address is on this node. While the node's id is unknown, every node id is accepted.
bool isOwn(TAaSysComSicad address)
{
    const TAaSysComNid node = AaSysComSicadGetNid(address), own = AaSysComGetOwnNid();
    return node != 0 && (own == 0 || node == AASYSCOM_NODE_LOCAL || node == own);
}

// Returns the address as other nodes know it, if this node's id is known already.
TAaSysComSicad toGlobal(TAaSysComSicad address)
{
    const TAaSysComNid own = AaSysComGetOwnNid();
    return own != 0 && AaSysComSicadGetNid(address) == AASYSCOM_NODE_LOCAL
               ? AaSysComSicadGet(AaSysComSicadGetCpid(address), own)
               : address;
}

// Sends a command without payload from the client's own address.
EAaSysMbRetVal send(TAaSysComMsgId id, const SAaSysMbHeader& header, const char* failure)
{
    void* message = aaMbCreate(id, header, localBroker());
    if (!message) {
        report(aaCodeBrokerMessage, failure);
        return EAaSysMbRetVal_NoMessage;
    }
    AaSysComMsgSendS(&message, header.sicad);
    return EAaSysMbRetVal_NoError;
}

// Flushes the subscriptions of a former owner of this address. See Subscribers.h.
void flushInherited(u32 zone, TAaSysComSicad subscriber)
{
    const AaSysComOwner owner = aaSysComOwnerOf(subscriber), unknown;
    if (owner == unknown)
        return;
    static constinit std::mutex lock; // so that no other thread's subscription overtakes the flush
    const AaMutexLock held(lock);
    const AaSysComOwner former = aaMbExchangeSubscriber(zone, AaSysComSicadGetCpid(subscriber), owner);
    if (former != unknown && !former.mayBe(owner))
        send(AASYSMB_FLUSH_CMD_MSG,
             {aaMbAgentClient, EAaSysMbFlushMode_Subscriptions, 0, zone, subscriber, 0, 0, 0}, flushFailure);
}

struct Withdrawal {
    TAaSysComMsgId command;
    const char *offlineText, *text, *failure;
};

// Ends a subscription or withdraws a publication.
EAaSysMbRetVal withdraw(const Withdrawal& what, const char* function, TAaSysComMsgId msgId,
                        TAaSysComSicad client, EAaSysMbZone zone)
{
    SAaSysMbLocalInfo* info = attached(function);
    if (!info)
        return EAaSysMbRetVal_NotInitialized;
    if (!isZone(zone))
        return invalid("Invalid parameter (zone) given to function ", function);
    if (!isOwn(client))
        return invalid("Invalid parameter given to function ", function);
    if (zone == EAaSysMbZone_Global) {
        client = toGlobal(client); // the address that was subscribed or published
        if (!aaMbIsServerOnline(info))
            print.inf(what.offlineText, function, client, msgId);
    }
    print.dbg(what.text, function, msgId, client, zone);
    return send(what.command, {aaMbAgentClient, 0, 0, zone, client, 0, msgId, 0}, what.failure);
}

SAaSysMbHeader* headerOf(void** publication)
{
    return publication && *publication ? static_cast<SAaSysMbHeader*>(*publication) - 1 : nullptr;
}
void* messageOf(SAaSysMbHeader* header)
{
    return reinterpret_cast<u8*>(header) - aaMbAgentPreparing;
}

} // namespace

void* AaSysMbPrepare(u32 size, TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 mode, u32 zone)
{
    const char* fault = nullptr;
    if (!isZone(zone))
        fault = "Invalid parameter (zone) given to function ";
    else if (mode > EAaSysMbPublMode_KeptUntilTaken)
        fault = "Invalid parameter (mode) given to function ";
    else if (!isOwn(publisher))
        fault = "Invalid parameter (node) given to function ";
    if (fault) {
        invalid(fault, __func__);
        return nullptr;
    }
    if (zone == EAaSysMbZone_Global)
        publisher = toGlobal(publisher);

    constexpr u32 extra = sizeof(SAaSysMbHeader) + aaMbPublicationTail;
    // The server's own global publications go directly to the server. So it handles them before any command
    // of a node that it answers afterwards.
    const bool isServers =
        zone == EAaSysMbZone_Global && AaSysComSicadGetCpid(publisher) == AASYSMB_SERVER_CPID;
    void* message = size > aaMbMaxPublication
                        ? nullptr
                        : AaSysComMsgCreateInitialized(AASYSMB_PUBL_CMD_MSG, size + extra,
                                                       isServers ? publisher : localBroker());
    auto* header = message ? static_cast<SAaSysMbHeader*>(AaSysComMsgGetPayload(message)) : nullptr;
    if (!header) {
        report(aaCodeBrokerMessage,
               "Publication message can't be created. AaSysComMsgCreate() returned NULL");
        return nullptr;
    }
    *header = {aaMbAgentPreparing, mode, 0, zone, publisher, u16(size), msgId, 0};
    AaSysComMsgSetSender(message, publisher);
    print(
        Dbg,
        "%s: Preparing message to be published (size %d, id 0x%04X, publisher 0x%08X, mode 0x%X, zone 0x%X).",
        __func__, size, msgId, publisher, mode, zone);
    return header + 1;
}

EAaSysMbRetVal AaSysMbPublish(void** publication)
{
    SAaSysMbLocalInfo* info = attached(__func__);
    if (!info)
        return EAaSysMbRetVal_NotInitialized;
    SAaSysMbHeader* header = headerOf(publication);
    if (!header || header->agent != aaMbAgentPreparing)
        return invalid("Invalid parameter given to function ", __func__);

    void* message = messageOf(header);
    header->agent = aaMbAgentClient;
    if (header->zone == EAaSysMbZone_Global && !aaMbIsServerOnline(info)) {
        AaSysComMsgSetReceiver(&message, localBroker());
        print.inf("%s: Global zone not available. Published locally and buffered (client=0x%08X msg=0x%04X "
                  "mode=0x%X)",
                  __func__, header->sicad, header->msgId, header->oper);
    } else {
        if (header->zone == EAaSysMbZone_Global)
            header->sicad = toGlobal(header->sicad);
        print.dbg("%s: Sending published message id 0x%04X for client=0x%08X mode=0x%X", __func__,
                  header->msgId, header->sicad, header->oper);
    }
    AaSysComMsgSend(&message);
    return EAaSysMbRetVal_NoError;
}

u32 AaSysMbRecall(void** publication)
{
    SAaSysMbHeader* header = headerOf(publication);
    if (!header || header->agent != aaMbAgentPreparing)
        return invalid("Invalid parameter given to function ", __func__);
    print.dbg("%s: Recalling message id 0x%04X", __func__, header->msgId);
    void* message = messageOf(header);
    AaSysComMsgDestroy(&message);
    *publication = nullptr;
    return 0;
}

u32 AaSysMbSetApf(void** publication, u32 apf)
{
    SAaSysMbHeader* header = headerOf(publication);
    const char* fault = nullptr;
    if (!header || header->agent != aaMbAgentPreparing)
        fault = "%s: Invalid parameter given to function AaSysMbSetApf.";
    else if (apf == 1 || apf == 3)
        fault = "%s: Not allowed to set message APF to endianness opposite of publisher environment.";
    if (fault) {
        print.wrn(fault, __func__);
        return 1;
    }
    if (apf > 3) {
        print.wrn("%s: Invalid APF value (0x%X).", __func__, apf);
        return 1;
    }
    AaSysComMsgSetApf(messageOf(header), apf);
    header->rsv = apf << 24 | (header->rsv & 0x00FFFFFF);
    return 0;
}

EAaSysMbRetVal AaSysMbSubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 mode, u32 zone)
{
    SAaSysMbLocalInfo* info = attached(__func__);
    if (!info)
        return EAaSysMbRetVal_NotInitialized;
    if (!isZone(zone))
        return invalid("Invalid parameter (zone) given to function ", __func__);
    if (mode > EAaSysMbSubsMode_OneShot)
        return invalid("Invalid parameter (mode) given to function ", __func__);
    if (!isOwn(subscriber))
        return invalid("Invalid parameter given to function ", __func__);
    if (AaSysComUserQueryEuid(AaSysComSicadGetCpid(subscriber)) == 0) {
        print(
            Err,
            "%s: Invalid parameter (cpid not registered) subscriber=0x%08X msgId=0x%04X mode=0x%X zone=0x%X",
            __func__, subscriber, msgId, mode, zone);
        return invalid("Invalid parameter (cpid not registered) given to function ", __func__);
    }
    if (zone == EAaSysMbZone_Global) {
        subscriber = toGlobal(subscriber);
        if (!aaMbIsServerOnline(info))
            print.inf(
                "%s: Global zone not available. Subscribed locally and buffered (client=0x%08X msg=0x%04X "
                "mode=0x%X)",
                __func__, subscriber, msgId, mode);
    }
    flushInherited(zone, subscriber);
    print.dbg("%s: Sending subscription message (id 0x%04X, subscriber 0x%08X, mode 0x%X, zone 0x%X, target "
              "0x%08X).",
              __func__, msgId, subscriber, mode, zone, localBroker());
    return send(AASYSMB_SUBS_CMD_MSG, {aaMbAgentClient, mode, 0, zone, subscriber, 0, msgId, 0},
                "Subscription message can't be created. AaSysComMsgCreate() returned NULL");
}

EAaSysMbRetVal AaSysMbUnsubscribe(TAaSysComMsgId msgId, TAaSysComSicad subscriber, u32 zone)
{
    constexpr Withdrawal unsubscription = {
        AASYSMB_UNSUBS_CMD_MSG,
        "%s: Global zone not available. Sending unsubscribe locally (client=0x%08X, msg=0x%04X)",
        "%s: Sending unsubscribe message (id 0x%04X, subscriber 0x%08X, zone 0x%X).",
        "Unsubscription message can't be created. AaSysComMsgCreate() returned NULL",
    };
    return withdraw(unsubscription, __func__, msgId, subscriber, zone);
}

EAaSysMbRetVal AaSysMbUnpublish(TAaSysComMsgId msgId, TAaSysComSicad publisher, u32 zone)
{
    constexpr Withdrawal unpublication = {
        AASYSMB_UNPUBL_CMD_MSG,
        "%s: Global zone not available. Sending unpublish locally (publisher=0x%08X msg=0x%04X)",
        "%s: Sending unpublish message (id 0x%04X, publisher 0x%08X, zone 0x%X).",
        "Unpublish message can't be created. AaSysComMsgCreate() returned NULL",
    };
    return withdraw(unpublication, __func__, msgId, publisher, zone);
}

EAaSysMbRetVal AaSysMbFlush(TAaSysComSicad address, u32 mode, u32 zone)
{
    SAaSysMbLocalInfo* info = attached(__func__);
    if (!info)
        return EAaSysMbRetVal_NotInitialized;
    if (zone == 0)
        return invalid("Invalid parameter (zone) given to function ", __func__);
    if (mode > EAaSysMbFlushMode_Both)
        return invalid("Invalid parameter (mode) given to function ", __func__);
    if (address == 0)
        return invalid("Invalid parameter (address) given to function ", __func__);
    if (AaSysComSicadGetNid(address) == 0)
        return invalid("Invalid node in parameter (address) given to function ", __func__);
    if ((zone == EAaSysMbZone_Global || zone == EAaSysMbZone_Any) && !aaMbIsServerOnline(info))
        print.inf("%s: Global zone not available. Sending flush locally (address=0x%08X mode=0x%X)", __func__,
                  address, mode);
    address = toGlobal(address);
    print.dbg("%s: Sending flush message (flushed address 0x%08X, mode 0x%X, zone 0x%X).", __func__, address,
              mode, zone);
    SAaSysMbHeader flush = {aaMbAgentClient, mode, 0, zone, address, 0, 0, 0};
    if (zone == EAaSysMbZone_Any && aaSysComIsOwnNode(AaSysComSicadGetNid(address))) {
        // A command for the global zone comes back from the server later. If it flushed all zones then, it
        // would also delete what the client has made on this node since.
        flush.zone = EAaSysMbZone_Local;
        if (const EAaSysMbRetVal result = send(AASYSMB_FLUSH_CMD_MSG, flush, flushFailure))
            return result;
        flush.zone = EAaSysMbZone_Global;
    }
    return send(AASYSMB_FLUSH_CMD_MSG, flush, flushFailure);
}

void AaSysMbInitEe(void)
{
    if (localSysMbInfo)
        return;
    if (!aaMapSharedObject(localSysMbInfo, aaMbInfoName)) {
        print.err("%s: Shared memory mapping FAILED!", __func__);
        return;
    }
    aaMbSubscribersMap();
    print.dbg("%s: localSysMbInfo mapped to shared memory.", __func__);
    if (aaMbIsLocalOnline(localSysMbInfo))
        AaConfigTagSetU32(aaTagBrokerLocalOnline, 1);
}

void AaSysMbExitEe(void)
{
    localSysMbInfo = nullptr;
}
