// The local broker's connection to the broker server on the master node.
//
// Tag observers learn the master node and tell the local broker by a command to itself. It then asks the
// server every 2 s for the connection, however long that takes; without a server the node works on its local
// zone. On every connection the server gets all global items of this node, with a list of them by which it
// can check itself.
//
// A new connection is also the only repair: the node connects and hands over once more when the server has
// restarted, when the server's node has ended, and when the counts show that commands were lost in either
// direction. In the last case the server keeps its records and the connection goes on meanwhile, so the other
// nodes notice nothing.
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
    bool isOnThisNode() const; // the server: then nothing can get lost

    void masterChanged(TAaSysComNid master); // 0: there is none
    void acknowledged(void* message);
    u32 watch(); // to be called again after so many microseconds
    void answered(void* message);
    void undelivered(const SAaSysComCommErrorNotif& notification);
    // Sends a client's command for all nodes on to the server. False: it is to be handled here.
    bool redirect(const AaMbCommand& command);
    void arrived() { watch_.noteArrived(); } // a command of the server
    // Clients' commands that the server has not answered, though it has answered a later question or is gone.
    AaMbSentOn::Items takeLost()
    {
        return sentOn_.takeBefore(isOnline() ? watch_.answeredQuestion() : ~u64(0));
    }
    // The command that the server answers with this one, and before it those that were lost.
    AaMbSentOn::Items takeUpTo(const AaMbCommand& answer) { return sentOn_.takeUpTo(answer); }
    void noteLoss() { watch_.noteLoss(); }
    // Before publications are sent to another node: those that do not arrive are a loss, too.
    void listen()
    {
        if (!isOnThisNode())
            watch_.listen(localAddress_);
    }
    // Whether a newer publication that replaces this one is on its way to the server.
    bool isReplaced(const AaMbPublication& publication) const;
    bool tell(TAaSysComMsgId command, SAaSysMbHeader header, const void* data = nullptr); // the server

private:
    void connect(u32 timeoutUs); // until it is told that there is no answer, 0: never
    u32 awaitServer();
    void missServer();
    void reconnect();
    void resume();
    AaMessage indication(u32 ch) const;
    void handOver(bool listWanted);
    u32 toServerTime(u64 moment) const;

    AaMbStore<AaMbPublication>& publications_;
    AaMbStore<AaMbSubscription>& subscriptions_;
    TAaSysComSicad localAddress_ = 0x0F010000u | AASYSMB_LOCAL_CPID;
    TAaSysComSicad serverAddress_ = 0;
    u64 startTicks_ = 0;
    u32 timeoutUs_ = 0;
    bool isResuming_ = false;
    std::optional<u32> serverAhead_; // its clock, in milliseconds; older servers do not tell it
    AaMbServerWatch watch_;
    AaMbSentOn sentOn_;
};

// Gives up asking for the connection.
void aaMbEndConnecting();

// Observer of the tags that tell the node ids and the local broker's readiness.
void aaMbNodeTagObserver(const char* name, const void* value, u32 length);
std::optional<TAaSysComNid> aaMbNextMaster(); // the next change of the master node, 0: there is none now
void aaMbForgetNodes();                       // once it is unregistered
