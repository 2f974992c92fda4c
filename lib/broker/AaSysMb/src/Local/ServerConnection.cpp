/*
 * Moves the local broker between offline, connecting and online. masterChanged() or reconnect()
 * starts a timer that repeats a request to the server. acknowledged() stops it, hands over the
 * node's items and sets the online flag. From then on watch(), answered() and undelivered() look
 * for trouble: a silent, restarted or vanished server leads to reconnect(), lost commands only to
 * resume(), which stays online. The online flag and the master's id are kept in the process-wide
 * info, not in the class.
 */
#include "ServerConnection.h"
#include "AaConfigTag.h"
#include "AaMessage.h"
#include "AaSysCom.h"
#include "AaSysMbInfo.h"
#include "AaSysTimer.h"
#include "AaTagNames.h"
#include "AaWire.h"
#include "Clients.h"
#include "Print.h"
#include <atomic>
#include <cstring>

namespace {

constexpr auto* timeoutTag = "qox.service.aasysmb.connecttime";
constexpr u32 defaultTimeoutUs = 80000000;
constexpr u32 repeatUs = 2000000;
constexpr u32 serverStartUs = 50000;

// The timer that asks the server for a connection, or 0. The broker and the stop of the service may both end
// it: the one that takes the id out of this variable deletes the timer.
std::atomic<TAaSysTimerId> repeatTimer;

u32 connectionTimeout()
{
    u32 us = defaultTimeoutUs;
    if (const u32 result = AaConfigTagGetU32(timeoutTag, &us); result != EAaConfigRet_Ok)
        print.dbg("%s: Unable to get tag '%s', ret=%u, default timeout used %u us",
                  "AaSysMbLocalGetServerConnectionTimeout", timeoutTag, result, us);
    return us;
}

// Writes the state to the shared info and to a public tag. If the tag can't be set, this is only
// logged and the flag keeps its new value.
void setServerOnline(u32 online)
{
    if (SAaSysMbLocalInfo* info = localSysMbInfo)
        std::atomic_ref(info->serverOnline) = online;
    if (AaConfigTagPublicSetU32(aaTagBrokerServerOnline, online) != EAaConfigRet_Ok)
        print.wrn("%s: Failed to set config-tag AASYSMB_CONFIG_TAG_SERVER_ONLINE!",
                  "AaSysMbSetServerOnlineTag");
}

bool isServerOnline()
{
    return aaMbInfo().serverOnline != 0;
}

// Publishes a node list that contains only this node, while there is no server.
void publishNodeList(TAaSysComNid ownNid)
{
    const TAaSysComSicad broker = AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL);
    const u32 list[] = {1, ownNid};
    void* publication = AaSysMbPrepare(sizeof list, AASYSMB_GLOBAL_NODE_LIST_MSG, broker,
                                       EAaSysMbPublMode_KeptPerId, EAaSysMbZone_Local);
    if (!publication) {
        print.err("%s: Failed to prepare AASYSMB_GLOBAL_NODE_LIST_MSG for publish global list of nodes",
                  "AaSysMbLocalGlobalNodeListPublish");
        return;
    }
    memcpy(publication, list, sizeof list);
    if (const u32 result = AaSysMbPublish(&publication); result != EAaSysMbRetVal_NoError) {
        print.err("%s: Failed to publish AASYSMB_GLOBAL_NODE_LIST_MSG, result = %u",
                  "AaSysMbLocalGlobalNodeListPublish", result);
        // The failed publish has left the pointer set, so the prepared buffer is given back here.
        AaSysMbRecall(&publication);
    }
}

void unpublishNodeList()
{
    // Message id, broker address and zone must be the same as in publishNodeList(), or the list
    // isn't found.
    const TAaSysComSicad broker = AaSysComSicadGet(AASYSMB_LOCAL_CPID, AASYSCOM_NODE_LOCAL);
    if (const u32 result = AaSysMbUnpublish(AASYSMB_GLOBAL_NODE_LIST_MSG, broker, EAaSysMbZone_Local);
        result != 0)
        print.err("%s: Failed to unpublish AASYSMB_GLOBAL_NODE_LIST_MSG, result = %u",
                  "AaSysMbLocalGlobalNodeListUnPublish", result);
}

} // namespace

void AaSysMbDeleteServerConnectionTimers()
{
    // Zero means that no timer runs or that another caller has just taken it, so repeated calls do
    // nothing.
    const TAaSysTimerId repeat = repeatTimer.exchange(0);
    if (repeat == 0)
        return;
    if (const u32 error = AaSysTimerDelete(repeat))
        print.wrn("%s: Failed to delete server connection repeat message timer, error=%u", __func__, error);
    else
        print.dbg("%s: Server connection repeat message timer deleted", __func__);
}

void AaMbServerConnection::masterChanged(TAaSysComNid master)
{
    constexpr auto* function = "AaSysMbLocalHandleResetIndCmd";
    const TAaSysComNid own = AaSysComGetOwnNid();
    // Stored first, because connect() and acknowledged() read the master's id from the shared info
    // again.
    if (SAaSysMbLocalInfo* info = localSysMbInfo)
        std::atomic_ref(info->masterNid) = master;
    print.inf("%s: 0x%04x masterNid configuration acquired", function, master);
    // Must come before connect(), which overwrites the timer's id and would leave the old timer
    // running with nobody able to delete it.
    AaSysMbDeleteServerConnectionTimers();
    watch_.stopListening();
    if (master != 0) {
        localAddress_ = AaSysComSicadGet(AASYSMB_LOCAL_CPID, own);
        // Uses the symbolic master node. The log shows the address with the real node id in
        // parentheses, and acknowledged() expects that one as the sender.
        serverAddress_ = AaSysComSicadGet(AASYSMB_SERVER_CPID, AASYSCOM_NODE_MASTER);
        print.inf("%s: addresses updated local=0x%08X server=0x%08X(0x%08X)", function, localAddress_,
                  serverAddress_, AaSysComSicadGet(AASYSMB_SERVER_CPID, master));
        unpublishNodeList();
        connect(connectionTimeout());
        return;
    }
    serverAddress_ = 0;
    print.inf("%s: addresses updated local=0x%08X server=0x%08X", function, localAddress_, serverAddress_);
    if (isServerOnline()) {
        setServerOnline(0);
        publishNodeList(own);
    }
}

void AaMbServerConnection::connect(u32 timeoutUs)
{
    constexpr auto* function = "AaSysMbLocalCreateConnectionTimers";
    startTicks_ = AaTicks64Get();
    timeoutUs_ = timeoutUs;
    // A timeout of 0, as reconnect() passes it, marks the request with aaMbChResumes and also
    // keeps awaitServer() from reporting a timeout.
    AaMessage indication = this->indication(timeoutUs == 0 ? aaMbChResumes : 0);
    if (!indication) {
        print.err("%s: Connection aborted. Failed to create AASYSMB_RESET_IND_MSG msg=%p payload=%p",
                  "AaSysMbLocalPrepareResetIndMsg", indication.get(), indication.get());
        return;
    }

    const TAaSysComNid master = aaMbInfo().masterNid;
    // If the server belongs on this node but its thread isn't registered yet, the first request
    // waits 50 ms. Otherwise it goes out at once.
    const bool serverStarts =
        AaSysComSicadGetNid(localAddress_) == master && !aaSysMbServerThreadRegisteredToSyscom;
    const u32 latency = serverStarts ? serverStartUs : 0;
    print.dbg("%s: Startup timer latency delay set to %u us", "AaSysMbLocalGetStartupTimerDelay", latency);
    const TAaSysComSicad realServer = AaSysComSicadGet(AASYSMB_SERVER_CPID, master);

    TAaSysTimerId timer = 0;
    // The timer sends the indication after the latency and then every 2 s, for instance after 50
    // ms, 2050 ms and 4050 ms, until its id is taken out of repeatTimer.
    if (const u32 result = AaSysTimermCreate(&timer, latency, repeatUs, indication.get()); result != 0) {
        print.err(
            "%s: Connection to AaSysMbServer 0x%08X(0x%08X) aborted. Failed to create repeat message timer. "
            "Timer returned %d",
            function, serverAddress_, realServer, result);
        return;
    }
    indication.release(); // the timer owns it now
    repeatTimer = timer;
    // Prints the timeout as seconds with three decimals: 80000000 us gives 80 and 0, shown as
    // 80.000s.
    print.inf(
        "%s: Connecting to AaSysMbServer 0x%08X(0x%08X). Connection timeout=%u.%3.3us. AASYSMB_RESET_IND_MSG "
        "(0x%04X) timer period=%ums lat=%ums",
        function, serverAddress_, realServer, timeoutUs / 1000000, timeoutUs / 1000 % 1000,
        AASYSMB_RESET_IND_MSG, repeatUs / 1000, latency / 1000);
}

AaMessage AaMbServerConnection::indication(u32 ch) const
{
    SAaSysMbHeader header = {};
    header.agent = aaMbAgentLocal;
    header.oper = aaMbOperReturnStored;
    header.ch = ch;
    header.sicad = localAddress_;
    header.msgId = AASYSMB_SYNC_NOTIF_MSG; // the handover will end with a list of the items
    AaMessage message(aaMbCreate(AASYSMB_RESET_IND_MSG, header, serverAddress_));
    // connect() gives the message to a timer and resume() sends it directly, so the sender is set
    // here for both.
    if (message)
        AaSysComMsgSetSender(message.get(), localAddress_);
    return message;
}

void AaMbServerConnection::acknowledged(void* message)
{
    constexpr auto* function = "AaSysMbLocalHandleResetAck";
    const TAaSysComSicad sender = AaSysComMsgGetSender(message);
    const TAaSysComNid master = aaMbInfo().masterNid;
    // With a master, only its server may answer. An acknowledgement from a former master must not
    // stop the timer that asks the new one.
    if (master != 0 && sender != AaSysComSicadGet(AASYSMB_SERVER_CPID, master)) {
        print.wrn("%s: AASYSMB_RESET_ACK_MSG ignored, sender=0x%08X is not the server", function, sender);
        return;
    }
    AaSysMbDeleteServerConnectionTimers();
    watch_.countArrivedAnew();
    // The flag is consumed only while online, so just one acknowledgement after resume() counts as
    // its answer. A further one finds it false and is ignored below as a duplicate.
    const bool isResumed = isServerOnline() && std::exchange(isResuming_, false);
    if (isServerOnline() && !isResumed) {
        print.inf("%s: SysMb server already online. AASYSMB_RESET_ACK_MSG ignored, sender=0x%08X", function,
                  sender);
        return;
    }
    // Such an acknowledgement was still queued when masterChanged(0) ended the connection.
    if (master == 0) {
        print.inf("%s: Master node identifier not set. Buffered AASYSMB_RESET_ACK_MSG ignored, sender=0x%08X",
                  function, sender);
        return;
    }
    AaMbCommand command{};
    constexpr TAaSysComMsgId list = AASYSMB_SYNC_NOTIF_MSG;
    TAaSysComMsgId offered = 0;
    // A payload of another size doesn't prevent the connection. The id and the clock then stay 0,
    // so the server counts as one that neither wants a list nor sends its clock.
    if (const u32 size = AaSysComMsgGetPayloadSize(message); size != sizeof(SAaSysMbHeader))
        print.wrn("%s: Invalid payload size in AASYSMB_RESET_ACK_MSG, received=%u expected=%u",
                  "AaSysMbCheckServerSyncSupport", size, u32(sizeof(SAaSysMbHeader)));
    else if (aaMbRead(message, command))
        offered = command.header.msgId;
    const bool isForeign = offered == aaSwap(list); // a swapped id shows the server's byte order
    const bool listWanted = isForeign || offered == list;
    const u32 clock = isForeign ? aaSwap(command.header.ch) : command.header.ch;
    // The unsigned difference also holds when one clock has wrapped: with the server at 5 and this
    // node at 4294967290, it is 11. A clock of 0 means that none was sent.
    serverAhead_ = clock != 0 ? std::optional(clock - aaMbClock()) : std::nullopt;
    watch_.start(isForeign, serverAhead_.has_value()); // servers that send their clock also count
    // The server never went offline here, so the flag and the node list stay as they are, and
    // resume() has already restarted the count of sent commands.
    if (isResumed)
        return handOver(listWanted);
    const u64 ms = AaSysTime64ScaleToLogicalTime(AaTicks64Get() - startTicks_, EAaSysTimeScale_Milliseconds);
    print.inf("%s: Message broker server is now online. Connected to AaSysMbServer 0x%08X after %u.%3.3us",
              function, AaSysComSicadGet(AASYSMB_SERVER_CPID, master), u32(ms / 1000), u32(ms % 1000));
    // Restarted before the handover, so that the commands of the handover are counted. The online
    // flag follows after it, so whoever sees the flag can rely on handOver() having run.
    watch_.countSentAnew();
    handOver(listWanted);
    setServerOnline(1);
    unpublishNodeList(); // published while there was no server
}

// Returns the microseconds until it reports a timeout. The broker keeps asking after that, because the master
// may start later.
u32 AaMbServerConnection::awaitServer()
{
    if (timeoutUs_ == 0)
        return AASYSCOM_WAIT_FOREVER;
    // With a timeout of 80 s and 30 s gone since connect(), this returns 50000000. The result is
    // below timeoutUs_, so it fits into 32 bits.
    const u64 us = AaSysTime64ScaleToLogicalTime(AaTicks64Get() - startTicks_, EAaSysTimeScale_Microseconds);
    if (us < timeoutUs_)
        return u32(timeoutUs_ - us);
    // Makes the error appear once per connect(), as the check at the top then returns early.
    timeoutUs_ = 0;
    print.err("%s: AaSysMbServer does not respond. SysMb operates only on local zone.",
              "AaSysMbConnectionTimeoutTimerCB");
    return AASYSCOM_WAIT_FOREVER;
}

u32 AaMbServerConnection::watch()
{
    // A server on this node runs in the same process as this broker and needs no watch.
    const SAaSysMbLocalInfo info = aaMbInfo();
    // Offline with a master, only the timeout report is due, since the timer sends the requests.
    // Offline without a master, there is nothing to wait for.
    if (info.serverOnline == 0 && info.masterNid != 0)
        return awaitServer();
    if (info.serverOnline == 0 || isOnThisNode())
        return AASYSCOM_WAIT_FOREVER;
    if (const u32 us = watch_.timeToAsk(); us != 0)
        return us;
    // Checked only when the next question is due, and before asking it, so a server given up for
    // silent gets no further question.
    if (watch_.isSilentForLong()) {
        missServer();
        // missServer() has started a connection without a timeout, so no later call is needed for
        // it.
        return AASYSCOM_WAIT_FOREVER;
    }
    watch_.ask(serverAddress_, localAddress_);
    return watch_.timeToAsk();
}

void AaMbServerConnection::answered(void* message)
{
    // An answer that arrives after reconnect() belongs to the connection that was given up.
    if (!isServerOnline())
        return;
    // Comes before the check for a gap, because a restarted server needs a full reconnect and not
    // just a resumption.
    if (!watch_.isSameServer(message)) {
        print.wrn("%s: Message broker server 0x%08X has restarted", __func__, serverAddress_);
        return reconnect();
    }
    if (watch_.isGapOver())
        resume();
}

void AaMbServerConnection::undelivered(const SAaSysComCommErrorNotif& notification)
{
    // While offline, an undelivered request needs no reaction, as the timer repeats it anyway.
    if (isServerOnline() && watch_.isGone(notification))
        missServer();
}

void AaMbServerConnection::missServer()
{
    print.wrn("%s: Message broker server 0x%08X has stopped answering", __func__, serverAddress_);
    reconnect();
}

void AaMbServerConnection::resume()
{
    print.inf("%s: Commands to or from 0x%08X were lost, this node's items are handed over again", __func__,
              serverAddress_);
    // Without this flag, acknowledged() would take the answer for a duplicate, since the server is
    // still online, and would not hand over anything.
    isResuming_ = true;
    watch_.countSentAnew();
    indication(aaMbChResumes).send(localAddress_);
}

void AaMbServerConnection::reconnect()
{
    // An unfinished resumption ends here. If the flag stayed set, a duplicate acknowledgement
    // after the new connection would start a second handover.
    isResuming_ = false;
    watch_.stopListening();
    setServerOnline(0);
    // Other nodes are out of reach until the server answers, so the node list shrinks to this
    // node. acknowledged() withdraws it again.
    publishNodeList(AaSysComSicadGetNid(localAddress_));
    connect(0);
}

// Converts a moment of this node into the server's millisecond clock, or returns 0 if that clock
// is unknown. For a moment 5 s ago and a server 1000 ms ahead, the result is this node's clock
// minus 5000 plus 1000. Ages above 12 days count as 12 days, so that they can't wrap around in 32
// bits and look recent.
u32 AaMbServerConnection::toServerTime(u64 moment) const
{
    constexpr u64 longAgo = 12 * 24 * 3600 * aaSecond; // 32 bits of milliseconds hold 49 days
    const u64 now = aaNow();
    return serverAhead_ ? aaMbClock(now - std::min(now - moment, longAgo)) + *serverAhead_ : 0;
}

bool AaMbServerConnection::isOnline() const
{
    return isServerOnline();
}

bool AaMbServerConnection::isOnThisNode() const
{
    const SAaSysMbLocalInfo info = aaMbInfo();
    return info.masterNid == info.ownNid;
}
