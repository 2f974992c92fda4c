#include "ServerWatch.h"
#include "AaSysCom.h"
#include "AaSysMbProtocol.h"
#include "AaSysTime.h"
#include "AaWire.h"

namespace {

constexpr u32 periodUs = 1000000;
constexpr u32 maxUnanswered = 5;
constexpr u32 countingUs = 1100000; // servers may count their time once a second only

u64 toMicroseconds(u64 ticks)
{
    return AaSysTime64ScaleToLogicalTime(ticks, EAaSysTimeScale_Microseconds);
}

} // namespace

void AaMbServerWatch::start()
{
    askedTicks_ = knownTicks_ = AaTicks64Get();
    knownRunUs_ = 0;
    unanswered_ = 0;
}

u32 AaMbServerWatch::timeToAsk() const
{
    const u64 passed = toMicroseconds(AaTicks64Get() - askedTicks_);
    return passed < periodUs ? u32(periodUs - passed) : 0;
}

bool AaMbServerWatch::ask(TAaSysComSicad server, TAaSysComSicad self)
{
    if (knownRunUs_ != 0 && unanswered_ == maxUnanswered)
        return false;
    ++unanswered_;
    askedTicks_ = AaTicks64Get();
    const SAaSysMbInfoHead request = {++seqId_, aaMbInfoStatistics, {}};
    AaSysComMsgSendC(AASYSMB_INFO_REQ_MSG, &request, sizeof request, server, self, 0);
    return true;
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
    const u64 runUs = u64(start.runHigh) << 32 | start.runLow;
    if (start.head.seqId != seqId_ || start.head.infoId != aaMbInfoStatistics || runUs == 0)
        return true; // not what was asked for
    const u64 expectedUs = knownRunUs_ + toMicroseconds(askedTicks_ - knownTicks_);
    if (runUs + (knownRunUs_ != 0 ? countingUs : 0) < expectedUs)
        return false;
    knownTicks_ = askedTicks_;
    knownRunUs_ = runUs;
    unanswered_ = 0;
    return true;
}
