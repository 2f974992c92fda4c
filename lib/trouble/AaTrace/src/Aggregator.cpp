#include "Aggregator.h"
#include "AaSysComPoolRoom.h"

namespace aaTrace {

namespace {
constexpr u32 longestPeriodMs = 100, usPerMs = 1000, directionMask = 0xF;
}

void Aggregator::setLimits(u32 bufferSize, u32 timeoutMs)
{
    bufferSize_ = bufferSize;
    if (std::exchange(timeoutMs_, timeoutMs) != timeoutMs && periodMs_) {
        stopTimer();
        startTimer();
    }
}

void Aggregator::update(u32 client, const ClientSettings& settings)
{
    buffers_[client] = {.capacity = settings.format == EAaTraceFormat_Aggregated ? bufferSize_ : 0,
                        .target = settings.target};
    if (std::ranges::none_of(buffers_, &Buffer::capacity))
        stopTimer();
    else if (!periodMs_)
        startTimer();
}

void Aggregator::add(AaMessage& indication)
{
    static constexpr char step[] = "AaTraceMonIndMsgHandler";
    const u32 size = indication.size();
    if (size < AATRACE_MON_MSG_LEN_MIN)
        return print.err("%s: Received AaTraceMonIndMsg with size=%u (less than AATRACE_MON_MSG_LEN_MIN)",
                         step, size);
    auto head = indication.as<SAaTraceMonInd>();
    if (aaBig(head.type) != typeToAggregate)
        return print.err("%s: Received AaTraceMonIndMsg with type=%d (not EMonitorType_Raw)", step,
                         aaBig(head.type));
    const u32 client = u8(aaBig(head.direction) >> clientShift);
    if (client >= remoteClients)
        return print.err("%s: Received AaTraceMonIndMsg with clientId=%u", step, client);
    Buffer& buffer = buffers_[client];
    if (!buffer.capacity)
        return print.wrn("%s: Aggregated buffer for client %u not initialized. Dropping message", step,
                         client);
    head.type = aaBig<u32>(EMonitorType_Raw);
    head.direction = aaBig(aaBig(head.direction) & directionMask);
    aaStore(indication.payload(), head);

    if (size > buffer.capacity - buffer.bytes.size())
        flush(buffer); // also before a message that is sent alone, to keep the order
    if (size > buffer.capacity) {
        print.dbg("%s: Aggregated buffer size=%u less than message size=%u. Sending as separate message",
                  step, buffer.capacity, size);
        AaSysComMsgSetReceiver(indication.handle(), buffer.target);
        return sendTraceMessage(std::move(indication));
    }
    buffer.bytes.insert(buffer.bytes.end(), indication.payload(), indication.payload() + size);
    ++buffer.count;
    if (buffer.bytes.size() + AATRACE_MON_MSG_LEN_MIN > buffer.capacity)
        flush(buffer);
}

void Aggregator::onTick()
{
    const u64 now = AaTraceGetTime();
    for (Buffer& buffer : buffers_)
        if (buffer.count && (now - aaLoadBig<u64>(&buffer.bytes[offsetof(SAaTraceMonInd, time)])) / usPerMs >
                                timeoutMs_ - periodMs_)
            flush(buffer);
}

// Sends the buffer. If there is no room for the message, the indications are lost.
void Aggregator::flush(Buffer& buffer)
{
    if (buffer.count && aaSysComPoolHasRoomFor(nullptr, buffer.bytes.size(), AATRACE_CONTROLLER_CPID)) {
        const std::array head{aaBig(buffer.count), aaBig(u32(buffer.bytes.size()))};
        if (AaMessage all{AaSysComMsgCreate(AATRACE_AGG_MON_IND_MSG, u32(sizeof head + buffer.bytes.size()),
                                            buffer.target)}) {
            aaStore(all.payload(), head);
            std::ranges::copy(buffer.bytes, all.payload() + sizeof head);
            sendTraceMessage(std::move(all));
        } else {
            reportNoMessage("AaTraceAggMonGenIndMsg");
        }
    }
    buffer.bytes.clear();
    buffer.count = 0;
}

void Aggregator::startTimer()
{
    const u32 periodMs = std::min(timeoutMs_ / 2, longestPeriodMs);
    const TAaSysComSicad controller = ownNodeAddress(AATRACE_CONTROLLER_CPID);
    AaMessage tick = AaMessage::create(AATRACE_AGG_TIMER_MSG, 0, controller);
    if (!tick)
        return print.wrn("Failed to start aggregation message: Could not create timer message!");
    AaSysComMsgSetSender(tick.get(), controller);
    if (const u32 error = AaSysTimermCreate(&timer_, periodMs * usPerMs, periodMs * usPerMs, tick.get()))
        return print.wrn("Failed to start aggregation message timer: errno %d!", error);
    tick.release();
    periodMs_ = periodMs;
    print.dbg("Started aggregation timer: period = %d ms, id = %d", periodMs, timer_);
}

void Aggregator::stopTimer()
{
    if (!std::exchange(periodMs_, 0))
        return;
    const AaCancelGuard cancel;
    print.dbg("Stop aggregation timer id:%d", timer_);
    if (const u32 error = AaSysTimerDelete(timer_))
        print.wrn("Failed to stop agg timer %u, errno: %d", timer_, error);
}

} // namespace aaTrace
