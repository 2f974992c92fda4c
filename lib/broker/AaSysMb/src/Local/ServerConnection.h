// The local broker's connection to the broker server on the master node.
//
// Tag observers learn the master node and tell the local broker by a command to itself. It then asks the
// server every 2 s for the connection, however long that takes; without a server the node works on its local
// zone. On every connection the server gets all global items of this node, with a list of them by which it
// can check itself. When the server restarts or its node has ended, the connection is made anew.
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

    void masterChanged(TAaSysComNid master); // 0: there is none
    void acknowledged(void* message);
    u32 watch(); // to be called again after so many microseconds
    void answered(void* message);
    void undelivered(const SAaSysComCommErrorNotif& notification);
    // Sends a client's command for all nodes on to the server. False: it is to be handled here.
    bool redirect(const AaMbCommand& command);
    void arrived() { watch_.noteCommand(); } // one of the server's
    void cameBack(const AaMbCommand& answer);
    // What a server that is missed by now has not answered: it is to be handled here.
    AaMbSentOn::Items takeUnanswered() { return isOnline() ? AaMbSentOn::Items() : sentOn_.take(); }
    // To the server what nobody here has taken, to the broker of another node what that has missed.
    bool passOn(SAaSysMbHeader publication, const void* data, TAaSysComSicad broker);

private:
    void connect(u32 timeoutUs); // until it is told that there is no answer, 0: never
    u32 awaitServer();
    void missServer();
    void reconnect();
    void handOver(bool listWanted);
    void repeatLost();

    AaMbStore<AaMbPublication>& publications_;
    AaMbStore<AaMbSubscription>& subscriptions_;
    TAaSysComSicad localAddress_ = 0x0F010000u | AASYSMB_LOCAL_CPID;
    TAaSysComSicad serverAddress_ = 0;
    u64 startTicks_ = 0;
    u32 timeoutUs_ = 0;
    AaMbServerWatch watch_;
    AaMbSentOn sentOn_;
};

// Gives up asking for the connection.
void aaMbEndConnecting();

// Observer of the tags that tell the node ids and the local broker's readiness.
void aaMbNodeTagObserver(const char* name, const void* value, u32 length);
std::optional<TAaSysComNid> aaMbNextMaster(); // the next change of the master node, 0: there is none now
void aaMbForgetNodes();                       // once it is unregistered
