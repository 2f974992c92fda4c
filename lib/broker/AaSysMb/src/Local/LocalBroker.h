// The message broker of one node: the EU AaSysMbLocal in the CE. It handles one message at a time, and no
// other thread uses its data.
//
// It serves the local zone without the server. In the global zone, it delivers the publications that the
// server forwards, and keeps the publications and subscriptions of this node. Without a connection to the
// server, it serves them within this node at once.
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

    bool makeRoom(const AaMbCommand& command); // returns false to refuse the publication
    void store(const AaMbCommand& command);
    u32 serveAndKeep(const AaMbCommand& command);
    u32 serve(const AaMbCommand& command); // sends to the present subscribers and returns their number
    // Sends a publication to one subscriber, or keeps it back. isLast: the subscription ends with it.
    void deliver(const SAaSysMbHeader& publication, const void* data, TAaSysComSicad subscriber, bool isLast);
    // The publications kept back from a subscriber, or NULL if the subscriber is not behind.
    std::deque<AaMbMissed>* missedBy(TAaSysComSicad subscriber, u32 nextSize);
    u32 sendMissed(); // sends what was kept back; returns the microseconds until the next call
    u32 sendStored(const SAaSysMbHeader& subscription, bool local);
    bool isSubscribed(const AaMbCommand& command);
    void book(const SAaSysMbHeader& subscription, const AaSysComOwner& owner);
    void abandon(TAaSysComSicad subscriber, TAaSysComMsgId msgId,
                 u32 mode); // deletes a global subscription of an ended subscriber
    void sendDeleteToServer(SAaSysMbHeader header);

    void sendStorage(TAaSysComSicad requester);
    void printStorage();

    AaMbStore<SAaSysMbLocalPublication> publications_;
    AaMbStore<SAaSysMbLocalSubscription> subscriptions_;
    // The subscribers that are behind, and the publications that each still has to get, the oldest first. A
    // subscriber is behind if it leaves so many messages unread that more would use up the message pool, or
    // if the pool had no room for the last message to it. A list would be slow to search.
    std::map<TAaSysComSicad, std::deque<AaMbMissed>> behind_;
    // When the log reported a subscriber as behind, for the last minute only.
    std::map<TAaSysComSicad, u64> reportedBehind_;
    u64 published_ = 0; // when the current publication was made

    std::set<TAaSysComMsgId> abandonedIds_; // the server may still list an ended subscriber of this node
    std::set<TAaSysComMsgId> untakenIds_;   // their last KeptUntilTaken publication found no subscriber here
    AaMbServerConnection server_{publications_, subscriptions_};
    bool printsStorage_ = false;
};
