// Notices that the broker server of another node restarted or is gone: nobody else would tell.
//
// While the connection stands, the server is asked for its counters every second, among them the time since
// its start. When that has not grown as it should, the server is a new one, which knows nothing of this node.
// A short silence means nothing: a server that stalls still knows all, and a new connection would repeat
// publications and lose others. It is gone when the link finds nobody at its node any more, or after half a
// minute: not every link can tell.
#pragma once
#include "AaSysComTypes.h"

class AaMbServerWatch {
public:
    void start(bool isForeign); // the connection stands since now; the server has the other byte order
    // Microseconds to the next question, 0 when it is due.
    u32 timeToAsk() const;
    void ask(TAaSysComSicad server, TAaSysComSicad self);
    bool isGone(const SAaSysComCommErrorNotif& notification) const;
    bool isSilentForLong() const;
    void listen(TAaSysComSicad self); // for undelivered messages, until the next answer
    void stopListening();
    // False when the answer comes from a server that started after the last one, or after the connection.
    bool isSameServer(void* answer);
    // Both sides count the commands between them.
    void noteArrived() { ++arrived_; }
    void noteSent() { ++sent_; }
    void countSentAnew() { sent_ = 1; }
    void countArrivedAnew() { arrived_ = 1; }
    void noteLoss();        // that the counts may not show
    bool isGapOver() const; // commands were lost, but none in the last three seconds
    bool isSilent() const;
    u64 answeredQuestion() const { return answered_; }

private:
    void compare(u32 sent, u32 received); // by the server

    u64 asked_ = 0, answered_ = 0;   // the last question, and the last one with an answer
    u64 known_ = 0, knownRunUs_ = 0; // the server's time at a time of ours; 0: it ran by then
    u32 seqId_ = 0;
    u32 unanswered_ = 0;
    u32 heardSeqId_ = 0;
    bool hasGap_ = false;                        // among the answers
    u32 arrived_ = 1, sent_ = 1, askedSent_ = 1; // commands, the connection being the first
    u32 lost_ = 0;
    bool isMissing_ = false, isCounted_ = false;
    u32 calmAnswers_ = 0; // since the last loss
    bool isForeign_ = false;
    TAaSysComSicad listener_ = 0;
};
