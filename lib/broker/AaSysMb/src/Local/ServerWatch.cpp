#include "ServerWatch.h"
#include "AaClock.h"
#include "AaSysCom.h"
#include "AaSysMbProtocol.h"
#include "AaWire.h"
#include <algorithm>
#include <cerrno>
#include <utility>

namespace {

constexpr u32 periodUs = 1000000;
// A stalled server gets fewer questions, because they take room in its socket that commands need.
constexpr u32 silentPeriodUs = 4000000;
constexpr u32 silentFrom = 3; // unanswered questions
constexpr u32 goneFrom = 10;  // unanswered questions, about 30 s
constexpr u32 calmFrom = 3;   // answers without a loss, so that the next handover is not lost as well
constexpr u64 longestGap = 15 * aaSecond; // a link that always loses a little is never calm
constexpr u32 countingUs = 1100000;       // some servers update their run time only once a second

u64 microsecondsFrom(u64 earlier, u64 later)
{
    return (later - earlier) / 1000;
}

} // namespace

void AaMbServerWatch::start(bool isForeign, bool isCounted)
{
    isForeign_ = isForeign;
    asked_ = known_ = aaNow();
    knownRunUs_ = 0;
    unanswered_ = 0;
    arrived_ = 1;
    lost_ = calmAnswers_ = 0;
    isCounted_ = isCounted;
    missingSince_ = 0;
}

u32 AaMbServerWatch::timeToAsk() const
{
    const u64 passed = microsecondsFrom(asked_, aaNow());
    const u32 period = unanswered_ < silentFrom ? periodUs : silentPeriodUs;
    return passed < period ? u32(period - passed) : 0;
}

bool AaMbServerWatch::isGone(const SAaSysComCommErrorNotif& notification) const
{
    return listener_ != 0 && notification.sender == listener_ &&
           notification.messageId == AASYSMB_INFO_REQ_MSG && notification.errorCode == EHOSTUNREACH;
}

bool AaMbServerWatch::isSilentForLong() const
{
    return unanswered_ >= goneFrom;
}

bool AaMbServerWatch::isSilent() const
{
    return unanswered_ >= silentFrom;
}

void AaMbServerWatch::noteLoss()
{
    if (missingSince_ == 0)
        missingSince_ = aaNow();
    calmAnswers_ = 0;
}

bool AaMbServerWatch::isGapOver() const
{
    return missingSince_ != 0 && (calmAnswers_ >= calmFrom || aaNow() - missingSince_ > longestGap);
}

void AaMbServerWatch::listen(TAaSysComSicad self)
{
    if (listener_ == 0 && AaSysComRegisterForErrors(self))
        listener_ = self;
}

void AaMbServerWatch::stopListening()
{
    if (listener_ != 0)
        AaSysComDeregisterForErrors(std::exchange(listener_, 0));
}

void AaMbServerWatch::ask(TAaSysComSicad server, TAaSysComSicad self)
{
    if (++unanswered_ >= silentFrom)
        listen(self);
    asked_ = aaNow();
    askedSent_ = sent_;
    const SAaSysMbInfoHead request = {++seqId_, aaMbInfoStatistics, 0, 0};
    AaSysComMsgSendC(AASYSMB_INFO_REQ_MSG, &request, sizeof request, server, self, 0);
}

bool AaMbServerWatch::isSameServer(void* answer)
{
    struct {
        SAaSysMbInfoHead head;
        u32 runLow, runHigh;
    } start;
    const void* payload = AaSysComMsgGetPayload(answer);
    if (!payload || AaSysComMsgGetPayloadSize(answer) < sizeof start)
        return true;
    start = aaLoad<decltype(start)>(payload);
    if (isForeign_) { // seqId and infoId are copied from the question
        start.runLow = aaSwap(start.runLow);
        start.runHigh = aaSwap(start.runHigh);
        start.head.sent = aaSwap(start.head.sent);
        start.head.received = aaSwap(start.head.received);
    }
    const u64 runUs = u64(start.runHigh) << 32 | start.runLow;
    if (unanswered_ == 0 || start.head.seqId != seqId_ || start.head.infoId != aaMbInfoStatistics ||
        runUs == 0) {
        unanswered_ = std::min(unanswered_, silentFrom); // the answer is late, but the server is there
        return true;
    }
    const u64 expectedUs = knownRunUs_ + microsecondsFrom(known_, asked_);
    if (runUs + (knownRunUs_ != 0 ? countingUs : 0) < expectedUs)
        return false;
    if (isCounted_ && start.head.sent == 0)
        return false; // the server no longer knows this node
    known_ = aaNow(); // even if the answer is late, the server had run that long by now
    knownRunUs_ = runUs;
    answered_ = asked_;
    unanswered_ = 0;
    stopListening();
    compare(start.head.sent, start.head.received);
    return true;
}

// Compares the counts of both sides. Messages arrive in order, so what is missing now is lost.
void AaMbServerWatch::compare(u32 sent, u32 received)
{
    const u32 lost = sent != 0 ? sent - arrived_ + askedSent_ - received : 0; // older servers do not count
    ++calmAnswers_;
    if (std::exchange(lost_, lost) != lost)
        noteLoss();
}
