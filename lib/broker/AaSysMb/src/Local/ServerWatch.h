// Notices when the broker server on another node has restarted or is gone, because nothing else reports that.
//
// While connected, the local broker asks the server for its counters every second. One of them is the time
// since the server's start. If this time has grown too little, the server has restarted and knows nothing of
// this node. A short silence has no consequences: a stalled server still has its records, and a new
// connection would repeat some publications and lose others. The server counts as gone when the link reports
// that its node can't be reached or, since not every link reports that, after half a minute of silence.
#pragma once
#include "AaSysComTypes.h"

class AaMbServerWatch {
public:
    // Call when connected. isForeign: the server has the other byte order. isCounted: it counts the commands.
    void start(bool isForeign, bool isCounted);
    // Microseconds to the next question, 0 when it is due.
    u32 timeToAsk() const;
    void ask(TAaSysComSicad server, TAaSysComSicad self);
    bool isGone(const SAaSysComCommErrorNotif& notification) const;
    bool isSilentForLong() const;
    void stopListening();
    // Returns false if the server has restarted or removed this node since the connection.
    bool isSameServer(void* answer);
    // Both sides count the commands between them.
    void noteArrived() { ++arrived_; }
    void noteSent() { ++sent_; }
    void countSentAnew() { sent_ = 1; }
    void countArrivedAnew() { arrived_ = 1; }
    void noteLoss();        // a loss that the counts may not show
    bool isGapOver() const; // commands were lost, and it is time to hand over again
    bool isSilent() const;
    u64 answeredQuestion() const { return answered_; }

private:
    void listen(TAaSysComSicad self);     // for reports of undelivered messages, until the next answer
    void compare(u32 sent, u32 received); // as the server counts them

    u64 asked_ = 0, answered_ = 0;   // times of the last question and of the last answered one
    u64 known_ = 0, knownRunUs_ = 0; // at the time known_, the server had run for at least knownRunUs_
    u32 seqId_ = 0;
    u32 unanswered_ = 0;
    u32 arrived_ = 1, sent_ = 1, askedSent_ = 1; // commands, including the connection
    u32 lost_ = 0;
    u64 missingSince_ = 0; // 0: nothing is missing
    bool isCounted_ = false;
    u32 calmAnswers_ = 0; // since the last loss
    bool isForeign_ = false;
    TAaSysComSicad listener_ = 0;
};
