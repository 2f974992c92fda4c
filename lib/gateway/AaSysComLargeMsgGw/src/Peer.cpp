/*
 * Keeps the state of one peer and builds the steps that both directions share. Inbound and
 * outbound code changes states through the two change methods, which log the transition, and takes
 * a direction offline through a method that also drops its messages and resets its number and
 * timers. Requests, responses and compact messages all leave through send, which sets the sender
 * and charges the message to the peer's node. Requests count with the outbound number, while
 * responses repeat the inbound one.
 */
#include "Peer.h"
#include "AaFormat.h"
#include "AaRTOSAccounts.h"
#include "AaReport.h"
#include "AaSysComInternal.h"

namespace AaLargeMsgGw {

namespace {

// Serves both enums and relies on their order: SyncAcked and the states after it belong to a
// working connection. So HeaderSent to ChunkSent is routine, but SyncSent to SyncAcked is printed.
template <class State>
void changeStatus(const Peer& peer, const char* direction, State& state, State next, const char* function,
                  const char* reason)
{
    // The three steps of a normal transfer are only printed if debug prints are on.
    const bool isRoutine = state == next || (state >= State::SyncAcked && next >= State::SyncAcked);
    // The state is set before the early return, so it changes even if nothing is printed.
    const State former = std::exchange(state, next);
    if (isRoutine && !print.isOn())
        return;
    if (former == next)
        print.in(function).dbg("Large message peer 0x%08X, %s status remains %s %s", peer.address, direction,
                               nameOf(next), reason);
    else
        print.in(function).inf("Large message peer 0x%08X, %s status change from %s to %s %s", peer.address,
                               direction, nameOf(former), nameOf(next), reason);
}

} // namespace

const char* nameOf(Out state)
{
    // The state is the index, so the names must keep the order of the enum. The same holds for the
    // inbound names below.
    constexpr const char* names[] = {"offline", "syncSent", "syncAcked", "headerSent", "chunkSent"};
    return names[int(state)];
}

const char* nameOf(In state)
{
    constexpr const char* names[] = {"offline", "resyncCompact", "resyncChunk", "syncAcked", "headerAcked"};
    return names[int(state)];
}

bool isInline(const AaMessage& message)
{
    // Reads the descriptor at the start of the message and does not call message.payload(), which
    // would map the payload. canBeSent has checked the descriptor before the message is queued.
    return aaLoad<u32>(aaMsg::payload(message.get()) + offsetof(SAaSysComLargeMsgDescriptor, location)) ==
           AaSysComLargeLocation_Inline;
}

void Peer::change(Out state, const char* function, const char* reason)
{
    changeStatus(*this, "outbound", out.state, state, function, reason);
}

void Peer::change(In state, const char* function, const char* reason)
{
    changeStatus(*this, "inbound", in.state, state, function, reason);
}

AaMessage Peer::takeFirst()
{
    // The queue must not be empty.
    AaMessage message = std::move(out.queue.front());
    out.queue.pop_front();
    return message;
}

void Peer::outboundPeerOffline(const char* function, const char* reason, Drop major)
{
    out.deadline = out.nextLook = never;
    for (const AaMessage& message : out.queue) {
        // Not every loss is logged, but each one is recorded.
        if (aaSysComShouldLogLoss(message.get()))
            logMessage(Wrn, message, "%s%s%s: large message dropped", prefix, function, reason);
        recordDrop(message, major);
    }
    out.queue.clear();
    out.seqNo = 0;
    change(Out::Offline, function, reason);
}

void Peer::inboundPeerOffline(const char* function, const char* reason)
{
    in.deadline = never;
    // Logs the carried header, because the local message only gets it in deliverMessage.
    if (in.message)
        logMessageHeader(
            Wrn, &in.carried, in.message.size(),
            aaFormat("%s%s%s: message dropped, peer 0x%08X", prefix, function, reason, address).c_str());
    in.message.reset();
    in.seqNo = 0;
    change(In::Offline, function, reason);
}

bool Peer::send(AaMessage message) const
{
    // Lets callers pass the result of createMessage directly: a failed creation is reported like a
    // failed sending.
    if (!message)
        return false;
    aaMsg::setSender(message.get(), gatewayOf(AaSysComGetOwnNid()));
    AaRtos::Account& node = AaRtos::accountOf(aaSysComNid(address));
    if (message.id() == AASYSCOM_LMSGW_REQ_MSG) {
        logMessage(Dbg, message, "%s(): sending request", "sendRequest");
        node.listen();
    } else if (message.id() == AASYSCOM_LMSGW_RESP_MSG) {
        logMessage(Dbg, message, "sending response");
    }
    // Sent even if much already waits for the peer, because this gateway sends only one message at a time.
    AaRtos::charge(message.get(), node);
    return message.send();
}

bool Peer::sendControl(TLargeMsgGwCtrlAction control)
{
    print.in(__func__).dbg("target=0x%08X sender=0x%08X ctrlAction=%u", address,
                           gatewayOf(AaSysComGetOwnNid()), control);
    // Has no chunk, so the outbound queue may be empty.
    return sendRequest(ControlRequest{{Action_Control}, control});
}

void Peer::sendResponse(Action action, Code code) const
{
    // A failure is only reported. The peer then gets no answer and has to rely on its own
    // deadline.
    if (!send(createMessage(AASYSCOM_LMSGW_RESP_MSG, address,
                            SLargeMsgGwHeader{action, in.seqNo, {.code = code}})))
        AaSysComRaiseNonFatal(
            aaCodeSysComInvalid,
            "Failed to create response to peer, action=%u, status=%u, seqNo=%u, peer=0x%08X", action,
            u32(code), in.seqNo, address);
}

} // namespace AaLargeMsgGw
