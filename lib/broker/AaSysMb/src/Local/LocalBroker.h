// The broker of one node: the EU AaSysMbLocal of the CE. It alone touches the storages, one message at a
// time.
//
// It serves the local zone by itself. For the global zone it acts on the server's behalf: it delivers what
// the server forwards and keeps this node's own global items. Items made while there is no connection are
// served here at once.
#pragma once
#include "AaSysMbCommand.h"
#include "ServerConnection.h"
#include "Storage.h"
#include <deque>
#include <set>

class AaMbLocalBroker {
public:
    void run(); // until the EU ends

private:
    void handle(void*& message);
    void handleLost(const AaMbSentOn::Items& commands);

    // Commands of clients and of the server.
    AaMbStatus execute(const AaMbCommand& command);
    AaMbStatus publish(const AaMbCommand& command);
    AaMbStatus forward(const AaMbCommand& command);
    void subscribe(const AaMbCommand& command);
    void subscribeGlobally(const AaMbCommand& command);
    void unsubscribe(const AaMbCommand& command);
    void unpublish(const AaMbCommand& command);
    void flush(const AaMbCommand& command);

    bool makeRoom(const AaMbCommand& command); // false: the publication is refused
    void store(const AaMbCommand& command);
    u32 serveAndKeep(const AaMbCommand& command);
    u32 serve(const AaMbCommand& command); // to the present subscribers; their number
    // What it misses, NULL when it is not behind.
    AaMbStore<AaMbMissed>* missedBy(TAaSysComSicad subscriber, u32 nextSize);
    u32 tellMissed(); // gives the time until it must be called again
    u32 sendStored(const SAaSysMbHeader& subscription, bool local);
    bool isSubscribed(const AaMbCommand& command);
    void book(const SAaSysMbHeader& subscription, u32 process);
    void abandon(TAaSysComSicad subscriber, TAaSysComMsgId msgId,
                 u32 mode); // a global one whose process ended
    void tellServerToDelete(SAaSysMbHeader header);
    void tellNewSubscribers(const AaMbCommand& publication);

    void sendStorage(TAaSysComSicad requester);
    void printStorage();

    AaMbStore<AaMbPublication> publications_;
    AaMbStore<AaMbSubscription> subscriptions_;
    // Subscribers that leave so much unread that more would use up the message pool, or whose last copy found
    // no room in it, and the newest kept publications that they have yet to get.
    std::map<TAaSysComSicad, AaMbStore<AaMbMissed>> behind_;
    // Of whom the log was told so within the last minute, and when.
    std::map<TAaSysComSicad, u64> toldBehind_;
    // Subscribers on other nodes that were sent stored publications, and the last message that waited here
    // then. A newer publication among those may have reached them first.
    std::deque<std::pair<SAaSysMbHeader, u64>> newSubscribers_;
    u64 handled_ = 0;
    u64 published_ = 0; // when the publication in hand was made

    std::set<TAaSysComMsgId> abandonedIds_; // the server has counted on a subscriber here that had ended
    std::set<TAaSysComMsgId> untakenIds_;   // this node's last publication until taken has had no taker here
    AaMbServerConnection server_{publications_, subscriptions_};
    bool printsStorage_ = false;
};
