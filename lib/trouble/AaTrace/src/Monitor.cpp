// The listener that sends messages to the clients that trace them. It takes no lock for untraced messages.
#include "AaFormat.h"
#include "AaReport.h"
#include "AaSysComPoolRoom.h"
#include "AaSysLog.h"
#include "AaSysLogMsg.h"
#include "ControlData.h"
#include "Secrets.h"
#include "Trace.h"

namespace aaTrace {

namespace {
constexpr u8 unreachablePayload = 0xFF;
// These messages carry log lines, so a print about one would cause the next.
constexpr u16 logMessageIds[] = {AASYSLOG_PRINT_DUMP_IND_MSG, AASYSLOG_PRINT_LZ4_DUMP_IND_MSG};

struct Delivery {
    u32 client, format, target, sequence;
};
struct Verdict {
    Delivery deliveries[allClients];
    u32 count = 0;
    bool mark = false; // don't trace the message again
    u32 maxPacketDumpSize;
};

bool wants(const Client& client, u32 event, u16 id)
{
    const auto [mode, format, target] = client.settings;
    const bool isDirection =
        mode == EAaTraceMode_Both ||
        mode == (event == AaSysComMsgEvent_Sent ? EAaTraceMode_Sent : EAaTraceMode_Received);
    return isDirection && client.filter.matches(id) &&
           !(format == EAaTraceFormat_Log && std::ranges::count(logMessageIds, id));
}

Verdict judge(ControlData& data, u32 event, u16 id)
{
    Verdict verdict;
    const AaSharedLock lock(
        &data.monParamsLock, [] {}, listenerPatienceMs);
    if (!lock.held())
        return verdict;
    const u64 now = data.throttle.window ? AaTicks64Get() : 0;
    for (u32 number = 0; number < allClients; ++number) {
        Client& client = data.clients[number];
        if (!wants(client, event, id))
            continue;
        if (client.filter.takeTurn(id)) {
            if (data.throttle.window && !data.throttle.admit(now))
                continue;
            verdict.deliveries[verdict.count++] = {number, client.settings.format, client.settings.target,
                                                   ++client.sequence};
        }
        verdict.mark = data.tracingMode == 0;
    }
    verdict.maxPacketDumpSize = data.maxPacketDumpSize;
    return verdict;
}

void printMessage(u32 event, void* message, u32 sequence, u32 most)
{
    const u32 size = AaSysComMsgGetPayloadSizeExt(message), length = aaMsg::length(message);
    print.inf("%s Message Trace id:0x%x, rcv:0x%x, snd:0x%x, flags:0x%x, seqNumber:%d, len:%d",
              event == AaSysComMsgEvent_Sent ? "Outgoing" : "Incoming", aaMsg::id(message),
              aaMsg::receiver(message), aaMsg::sender(message), aaMsg::flags(message), sequence, size);
    if (!most)
        return;
    if (aaIsSecretMessage(aaMsg::id(message)))
        most = std::min<u32>(most, aaSysComHeaderSize);
    const bool isLarge = aaMsg::isLarge(message);
    AaSysLogPrintHD(EAaSysLogSeverityLevel_Inf, message, std::min(length, most),
                    "AaTrace %sBCN: %llu, HEX dump: ", isLarge ? "Large Message " : "",
                    static_cast<unsigned long long>(currentFrame()));
    if (!isLarge || !size || length >= most)
        return;
    const auto* const payload = static_cast<const u8*>(AaSysComMsgGetPayload(message));
    if (!payload)
        print.err("%s: Payload pointer is GLO_NULL", "AaTraceMonFunctionPtr");
    else if (uintptr_t(payload) - uintptr_t(message) >= length)
        AaSysLogPrintHD(EAaSysLogSeverityLevel_Inf, payload, std::min(size, most - length),
                        "AaTrace Large Message Payload HEX dump: ");
}

void indicate(u32 event, void* message, const Delivery& to, u64 time)
{
    const bool isAggregated = to.format == EAaTraceFormat_Aggregated;
    const u32 size = AaSysComMsgGetPayloadSizeExt(message);
    const u32 copied = std::min(size, aaSysComMaxPayload - AATRACE_MON_MSG_LEN_MIN);
    // Check for room, because indications fill the node's pool when a client is slower than the senders.
    if (!aaSysComPoolHasRoomFor(nullptr, copied, AATRACE_CONTROLLER_CPID))
        return;
    AaMessage indication(
        AaSysComMsgCreate(AATRACE_MON_IND_MSG, AATRACE_MON_MSG_LEN_MIN + copied,
                          isAggregated ? ownNodeAddress(AATRACE_CONTROLLER_CPID) : to.target));
    if (!indication)
        return reportNoMessage("AaTraceMonGenIndMsg");
    SAaTraceMonInd head{.type = aaBig<u32>(isAggregated ? typeToAggregate : u32(EMonitorType_Raw)),
                        .direction = aaBig(isAggregated ? (to.client << clientShift) + event : event),
                        .sequence = aaBig(to.sequence),
                        .frame = aaBig(u32(currentFrame())),
                        .length = aaBig(aaSysComHeaderSize + copied)};
    aaStoreBig(head.time, time);
    aaStore(indication.payload(), head);
    u8* const copy = indication.payload() + sizeof head;
    std::memcpy(copy, message, aaSysComHeaderSize);
    if (aaMsg::isLarge(message))
        aaMsg::setLength(copy, u16(std::min<u32>(size, UINT16_MAX)));
    if (aaIsSecretMessage(aaMsg::id(message)))
        std::memset(aaMsg::payload(copy), 0, copied);
    else if (const void* const payload = copied ? AaSysComMsgGetPayload(message) : nullptr)
        std::memcpy(aaMsg::payload(copy), payload, copied);
    else
        std::memset(aaMsg::payload(copy), unreachablePayload, copied);
    sendTraceMessage(std::move(indication));
}

void mark(void* message)
{
    aaMsg::setFlags(message, aaMsg::flags(message) | aaMsg::traceBit);
}
} // namespace

void reportNoMessage(const char* function)
{
    print.wrn("%s: Message pointer GLO_NULL", function);
    aaReport(aaCodeTrace, aaFormat("%s: Message pointer GLO_NULL", function).c_str());
}

void sendTraceMessage(AaMessage indication)
{
    AaSysComMsgSetMtm(indication.get(), 1);
    aaMsg::setApf(indication.get(), AaSysComApf_Big);
    mark(indication.get());
    indication.send(ownNodeAddress(monitorCpid));
}

void AaTraceMonFunctionPtr(u32 event, void* message)
{
    ControlData& data = *controlData;
    if (!data.traceActive.load(std::memory_order_relaxed) || !message ||
        (aaMsg::flags(message) & aaMsg::traceBit))
        return;
    const u16 id = aaMsg::id(message);
    if (std::ranges::none_of(data.clients, [&](const Client& client) { return client.filter.matches(id); }) ||
        aaSysComIsForeign(id))
        return;
    const Verdict verdict = judge(data, event, id);
    const u64 time = AaTraceGetTime();
    for (const Delivery& delivery : std::span(verdict.deliveries, verdict.count))
        if (delivery.format == EAaTraceFormat_Log)
            printMessage(event, message, delivery.sequence, verdict.maxPacketDumpSize);
        else
            indicate(event, message, delivery, time);
    if (verdict.mark)
        mark(message);
}

} // namespace aaTrace
