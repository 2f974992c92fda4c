// The local broker's connection to the broker server on the master node.
//
// Tag observers learn the master node and tell the local broker by a command to itself. It then asks the
// server every 2 s for the connection, however long that takes; without a server the node works on its local
// zone. On every connection the server gets all global items of this node, with a list of them by which it
// can check itself.
//
// That is also all that helps after a loss: when the server restarts, when its node has ended, or when the
// counts show that a command got lost in either direction, the node connects and hands over once more. After
// a mere loss nobody else notices that: the server has kept its records, and the connection goes on
// meanwhile.
#pragma once
#include "AaSysMbCommand.h"
#include "SentOn.h"
#include "ServerWatch.h"
#include "Storage.h"
#include <optional>

class AaMbServerConnection {
public:
    AaMbServerConnection(AaMbStore<AaMbPublication>& publications, AaMbStore<AaMbSubscription>& subscriptions)
        : publications_(publications), subscriptions_(subscriptions)
    {
    }

    TAaSysComSicad localAddress() const { return localAddress_; }
    TAaSysComSicad serverAddress() const { return serverAddress_; }
    bool isOnline() const;
    bool isOnThisNode() const; // then nothing can get lost

    void masterChanged(TAaSysComNid master); // 0: there is none
    void acknowledged(void* message);
    u32 watch(); // to be called again after so many microseconds
    void answered(void* message);
    void undelivered(const SAaSysComCommErrorNotif& notification);
    // Sends a client's command for all nodes on to the server. False: it is to be handled here.
    bool redirect(const AaMbCommand& command);
    void arrived() { watch_.noteArrived(); } // one of the server's
    // Commands of clients that got lost on their way to the server or back. They are to be handled here, in
    // their turn; a new connection hands over what comes of them.
    AaMbSentOn::Items takeLost() { return lost(sentOn_.take(isOnline() ? watch_.answeredTicks() : ~u64(0))); }
    AaMbSentOn::Items takeLostBefore(const AaMbCommand& answer) { return lost(sentOn_.takeOlder(answer)); }
    // Whether one that is newer than this is on its way to the server.
    bool isReplaced(const AaMbPublication& publication) const;
    bool tell(TAaSysComMsgId command, SAaSysMbHeader header, const void* data = nullptr); // the server

private:
    void connect(u32 timeoutUs); // until it is told that there is no answer, 0: never
    u32 awaitServer();
    void missServer();
    void reconnect();
    void resume();
    AaMbSentOn::Items lost(AaMbSentOn::Items commands)
    {
        if (!commands.empty())
            watch_.noteLoss();
        return commands;
    }
    AaMessage indication(u32 ch) const;
    void handOver(bool listWanted, bool isKnown);

    AaMbStore<AaMbPublication>& publications_;
    AaMbStore<AaMbSubscription>& subscriptions_;
    TAaSysComSicad localAddress_ = 0x0F010000u | AASYSMB_LOCAL_CPID;
    TAaSysComSicad serverAddress_ = 0;
    u64 startTicks_ = 0;
    u32 timeoutUs_ = 0;
    bool isResuming_ = false, hasNews_ = false;
    AaMbServerWatch watch_;
    AaMbSentOn sentOn_;
};

// Gives up asking for the connection.
void aaMbEndConnecting();

// Observer of the tags that tell the node ids and the local broker's readiness.
void aaMbNodeTagObserver(const char* name, const void* value, u32 length);
std::optional<TAaSysComNid> aaMbNextMaster(); // the next change of the master node, 0: there is none now
void aaMbForgetNodes();                       // once it is unregistered
