// The broker server's EU. It handles one message at a time, and no other thread uses its data.
#pragma once
#include "AaFeaturePrint.h"
#include "AaSysMb.h"
#include "AaSysMbCommand.h"
#include "NodeList.h"
#include "Nodes.h"
#include "Statistics.h"
#include <map>
#include <set>

constexpr AaFeaturePrint print{aaRadKey("AaSysMbServer")};

class AaMbServer {
public:
    AaMbServer();
    void run(); // until the EU ends

private:
    void handle(void* message);
    bool accept(AaMbCommand& command); // checks commands of peers that build them themselves

    // Commands of clients and local brokers (Forwarding.cpp, Announcing.cpp, Records.cpp).
    void publish(const AaMbCommand& command);
    void subscribe(const AaMbCommand& command);
    void unsubscribe(const AaMbCommand& command);
    void unpublish(const AaMbCommand& command);
    void flush(const AaMbCommand& command);
    void deleteRecord(const AaMbCommand& command);

    void takeBack(const AaMbCommand& command);

    // A publication of mode KeptUntilTaken that went to subscribers. The subscribers may have ended
    // unnoticed. When all their nodes have sent it back, the server offers it again.
    struct Offer {
        TAaSysComSicad publisher;
        size_t digest;                // of the payload
        std::set<TAaSysComNid> nodes; // that have not sent it back
        u32 round;
    };
    void offer(const AaMbCommand& publication, SAaSysMbServerNode& publisher, u32 round);

    using Forwarded = std::set<TAaSysComNid>; // the nodes with a matching subscription
    Forwarded forward(const AaMbCommand& publication, bool replacesOthers = false);
    bool forwardTo(SAaSysMbServerNode& node, SAaSysMbHeader header, const void* data);
    bool removePublications(const AaMbCommand& newer);   // returns whether another node had one
    bool removeOwnPublication(const AaMbCommand& newer); // false: another mode is stored
    u32 announce(const AaMbCommand& subscription);       // returns how many nodes have publications for it
    void passOnStored(const AaMbCommand& publication);   // to the subscriber that wants it
    bool takeStored(SAaSysMbServerNode& node, TAaSysComMsgId msgId, bool isRequested = false);
    void sendDelete(TAaSysComNid node, TAaSysComSicad publisher, TAaSysComMsgId msgId);
    bool send(TAaSysComMsgId id, SAaSysMbHeader header, TAaSysComNid node, TAaSysComSicad sender = 0);

    using Records = AaMbStore<SAaSysMbServerRecord>;
    void add(Records& records, const SAaSysMbHeader& item);
    Records::Iterator remove(Records& records, Records::Iterator record); // returns the next one
    void removeOf(Records& records, const SAaSysMbHeader& item);          // the record of this client and id
    void printRemoved(const SAaSysMbServerRecord& record);

    // Connections (Connection.cpp).
    void connect(const AaMbCommand& indication);
    void removeNode(SAaSysMbServerNode& node);
    void toggle(TAaSysComNid node, AaMbNodeList::State state);
    u32 startListTimer(); // its latency in microseconds, 0 when it failed
    void publishNodeList();
    void acknowledge(TAaSysComNid node);

    // Checks of handovers, and answers to requests for the server's data (Information.cpp).
    void trace(SAaSysMbServerNode& node, const SAaSysMbHeader& item, bool isPublication);
    void checkHandover(void* message);
    void removeTraces(SAaSysMbServerNode& node);
    void sendNodeData(void* request);
    void sendInformation(void* request);
    bool sendStatistics(const SAaSysMbInfoHead& head, TAaSysComSicad requester, bool asRestarted);
    bool sendNodes(const SAaSysMbInfoHead& head, TAaSysComSicad requester);
    void sendNode(TAaSysComSicad requester, SAaSysMbServerNode* node, bool more);
    bool respond(TAaSysComMsgId id, const void* data, size_t size, TAaSysComSicad requester);
    void printNodes();

    SAaSysMbServerNode* find(TAaSysComNid node);
    SAaSysMbServerNode* nodeOf(TAaSysComSicad address);         // also counts addresses of unknown nodes
    void note(SAaSysMbMessageRecord& record, u32& count) const; // records the current message

    // Each function counts a print and returns its severity.
    EAaSysLogSeverityLevel dbg() { return ++stats_.logDbg, Dbg; }
    EAaSysLogSeverityLevel inf() { return ++stats_.logInf, Inf; }
    EAaSysLogSeverityLevel wrn() { return ++stats_.logWrn, Wrn; }
    EAaSysLogSeverityLevel err() { return ++stats_.logErr, Err; }

    AaMbServerNodes nodes_;
    std::map<TAaSysComMsgId, Offer> offers_; // the last one of each id
    // For each id: the last publication that replaced all others, or the time when the last one was taken.
    // Another node that hands over an older publication must delete it.
    struct Newest {
        TAaSysComNid node; // 0: taken
        i64 published;
    };
    std::map<TAaSysComMsgId, Newest> newest_;
    AaMbNodeList nodeList_;
    SAaSysMbServerStats stats_ = {};
    const TAaSysComSicad address_;
    const u32 nodeTimeoutMs_;
    const u64 startTicks_;
    void* message_ = nullptr; // the current one
    TAaSysTimerId listTimer_ = 0;
    u64 records_ = 0; // how many were added
    u32 nextEventId_ = 0, publishedNodes_ = 0, publishedLists_ = 0;
    bool printsStorage_;
};
