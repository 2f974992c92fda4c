// Handles the requests to a tech-log server: publishes its address and answers collectors.
#pragma once
#include "AaServiceShutdown.h"
#include "AaSysComClient.h"
#include "AaSysComServer.h"
#include "Transfer.h"
#include <map>
#include <set>

namespace aaTrbl {

class Requests {
public:
    Requests(TAaSysComSicad address, const std::atomic<bool>& isStopping, bool watchesOthers);
    ~Requests();
    void run();

    // Returns true in a file's callback.
    static bool isTransferOfThisThread();

private:
    void publish(TAaSysComSicad server);
    void onAnnounced(const AaMessage& announcement);
    void withdrawKilled();
    void prepare(const AaMessage& request);
    void list(const AaMessage& request);
    void prepareSelected(const AaMessage& request);
    void store(const AaMessage& request);
    void stopTransfer(const AaMessage& notice);
    void takeCollector(const AaMessage& request);
    bool noteIfRefused(const AaMessage& request);
    bool isCollectorGone();
    void restart(const AaMessage& request);
    void refuseShort(const AaMessage& request);
    void sendListing(const AaMessage& request, u32 status, const Files& files);
    template <class T>
    void answer(const AaMessage& request, TAaSysComMsgId id, const T& payload, const char* handler);

    const TAaSysComSicad address_;
    const std::atomic<bool>& isStopping_;
    const bool watchesOthers_;
    Transfer transfer_;
    AaSysComClient collector_;                    // the owner of the transfer
    std::set<TAaSysComSicad> refused_;            // they have not sent a stop notice yet
    u32 silentUs_ = 0;                            // time since the collector's last message
    std::map<TAaSysComSicad, TAaProEuId> others_; // the other servers of this node, if it watches them
};

void unpublish(TAaSysComSicad server);

} // namespace aaTrbl
