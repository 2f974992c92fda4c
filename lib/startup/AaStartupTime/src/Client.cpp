// Reports a checkpoint and fetches all checkpoints, in the caller's thread.
#include "AaPEXO.h"
#include "AaSysComAsk.h"
#include "Service.h"

using namespace AaStartupTime;

namespace {

constexpr u32 storePatienceUs = 1'000'000;
constexpr u32 reportPatienceUs = 1'000'000; // for each message of the answer

// Turns the daemon's answer into the caller's result. A status above ShutdownMode (5) has no
// enumerator: 9 becomes Error, while 4 stays NoSpace.
EAaStartupTimeRet AaStartupTimeGetStoreResult(const AaMessage& response, u32 checkpointId)
{
    // A timeout gives an empty message, which is also too short, so both errors are printed for
    // it.
    if (response.size() < sizeof(SAaStartupTimeStoreCheckpointResp)) {
        if (!response)
            print.err("%s: Timeout, no message received, expected ID = 0x%x", __func__,
                      AASTARTUPTIME_CHECKPOINT_STORE_RESP_MSG);
        print.err("%s: Invalid message received, ID = 0x%x (expected ID: 0x%x)", __func__, response.id(),
                  AASTARTUPTIME_CHECKPOINT_STORE_RESP_MSG);
        return EAaStartupTimeRet_Error;
    }
    print.dbg("%s: Message received, ID = 0x%x, sender = 0x%x", __func__, response.id(), response.sender());
    const u32 status = response.as<SAaStartupTimeStoreCheckpointResp>().status;
    if (status != EAaStartupTimeRet_Ok)
        print.err("%s: Failed to store checkpointId = %u, result = %u", __func__, checkpointId, status);
    return status <= EAaStartupTimeRet_ShutdownMode ? EAaStartupTimeRet(status) : EAaStartupTimeRet_Error;
}

// Different ids mean an answer to another request, such as one that came after its caller had
// given up.
bool isOfTransaction(u32 expected, u32 received, const char* function)
{
    if (expected != received)
        print.err("%s: transationId mismatch expected=%d, received=%d", function, expected, received);
    return expected == received;
}

// Appends the records of one indication. takeCheckpoint cuts each record off the front of records.
// If head.count says 3 and only 2 can be read, the list grows by 2. The count in the final
// response then does not match, and the fetch fails.
void handleCheckpointsListGetIndMsg(const AaMessage& message, u32 transactionId,
                                    std::vector<Checkpoint>& checkpoints)
{
    const auto head = message.as<SAaStartupTimeGetCheckpointsInd>();
    if (message.size() < sizeof head)
        return print.err("%s: SAaStartupTimeGetCheckpointsInd payload is empty", __func__);
    if (!isOfTransaction(transactionId, head.transactionId, __func__))
        return;
    std::span<const u8> records = message.bytes().subspan(sizeof head);
    for (u32 i = 0; i < head.count; ++i)
        if (const auto checkpoint = takeCheckpoint(records))
            checkpoints.push_back(*checkpoint);
}

// Decides whether the collected list is complete. The service sends its count as u16, so the
// received number is cut to 16 bits as well: 65537 records match a count of 1.
bool handleCheckpointsListGetRespMsg(const AaMessage& message, u32 receivedCount)
{
    const auto response = message.as<SAaStartupTimeGetCheckpointsResp>();
    if (message.size() < sizeof response)
        print.err("%s: SAaStartupTimeGetCheckpointsResp payload is empty", __func__);
    else if (response.status != EAaStartupTimeRet_Ok)
        print.err("%s: GetCheckpointsRespMsg return not Ok return code = %d", __func__, response.status);
    else if (response.count != u16(receivedCount))
        print.err("%s: Checkpoints number from response message count mismatch. Expected %d, actual %d",
                  __func__, response.count, receivedCount);
    else
        return true;
    return false;
}

} // namespace

// Sends one request and collects indications until the matching response comes. Returns nothing
// after a timeout, an error status or a wrong count, so the caller never gets a partial list. An
// empty list is a valid result.
std::optional<std::vector<Checkpoint>> AaStartupTime::fetchCheckpoints()
{
    // Atomic, because callers in several threads each need their own id.
    static std::atomic<u32> transactions = 0;
    const SAaStartupTimeGetCheckpointsReq request{++transactions};
    const AaAsker asker;
    if (!asker.send(
            AaMessage::with(AASTARTUPTIME_CHECKPOINTS_SHELL_GET_REQ_MSG, request, serviceAddress()))) {
        print.err("%s: Creating message SAaStartupTimeGetCheckpointsReq failed", __func__);
        return {};
    }
    std::vector<Checkpoint> checkpoints;
    // The patience starts anew with each message, so a long report may take more than a second
    // altogether. An empty message means that none came in time.
    while (const AaMessage message = asker.await(
               {AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG, AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG},
               reportPatienceUs)) {
        if (message.id() == AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG) {
            print.inf("%s: Received AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG from sender=0x%x", __func__,
                      message.sender());
            // Skip the late answer to an earlier request. Otherwise the next call would get this call's
            // answer.
            if (!isOfTransaction(request.transactionId, message.as<u32>(), "handleCheckpointsListGetRespMsg"))
                continue;
            if (handleCheckpointsListGetRespMsg(message, u32(checkpoints.size())))
                return checkpoints;
            return {};
        }
        print.inf("%s: Received AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG from sender=0x%x", __func__,
                  message.sender());
        // An indication of another transaction is dropped inside, and the wait goes on.
        handleCheckpointsListGetIndMsg(message, request.transactionId, checkpoints);
    }
    print.wrn("%s: Received not expected timeout", __func__);
    return {};
}

// Checks the arguments, stamps the time, sends the record and waits for the status. Nothing is
// sent if a check fails.
EAaStartupTimeRet AaStartupTimeReportCheckpointForNode(u32 checkpointId, u16 attributesCount,
                                                       const u32* attributes, u16 nodeId)
{
    if (!isAvailable) {
        print.inf("%s: Service disabled, please check '%s' tag value", __func__, quotaTag);
        return EAaStartupTimeRet_ServiceDisabled;
    }
    if (nodeId == 0) {
        print.err("%s: Invalid node ID given as input parameter", __func__);
        return EAaStartupTimeRet_InvalidParameter;
    }
    // attributes may be null only if the count is 0.
    if (attributesCount > AASTARTUPTIME_MAX_ATTRIBUTES || (attributesCount && !attributes)) {
        print.err("%s: Invalid parameter, attributesCount = %u, attributes = %p", __func__, attributesCount,
                  attributes);
        return EAaStartupTimeRet_InvalidParameter;
    }
    // Taken here and not in the daemon, so the record tells when the checkpoint was reached,
    // however long the message travels.
    SAaStartupTimeTimestamp now{};
    if (const u32 result = AaPEXO_get_cpums_bcn(now)) {
        print.wrn("%s: AaPEXO_get_cpums_bcn failed, result = %u", __func__, result);
        return EAaStartupTimeRet_Error;
    }
    const AaAsker asker;
    if (!asker) {
        print.wrn("%s: AaSysComComunicationInit failed", __func__);
        return EAaStartupTimeRet_Error;
    }
    // makeCheckpoint can return nothing. The result is used without a test because the count was
    // checked above.
    const Checkpoint checkpoint = *makeCheckpoint(checkpointId, now, nodeId, {attributes, attributesCount});
    // The record has 24 bytes and 4 more for each attribute: 3 attributes make 36.
    AaMessage request =
        AaMessage::create(AASTARTUPTIME_CHECKPOINT_STORE_REQ_MSG, u32(checkpoint.size()), serviceAddress());
    if (!request) {
        print.err("%s: Null message, returning", __func__);
        return EAaStartupTimeRet_Error;
    }
    std::ranges::copy(checkpoint.bytes(), request.payload());
    print.inf("%s: size = %zu, ID = %u, nodeId = 0x%x, bcn = 0x%llx, msCounter = %llu", __func__,
              checkpoint.size(), checkpointId, nodeId, (unsigned long long)now.bcn,
              (unsigned long long)now.cpuMs);
    checkpoint.printAttributes(Inf);
    return AaStartupTimeGetStoreResult(asker.ask(inOrder(std::move(request)), storePatienceUs), checkpointId);
}

EAaStartupTimeRet AaStartupTimeReportCheckpoint(u32 checkpointId, u16 attributesCount, const u32* attributes)
{
    return AaStartupTimeReportCheckpointForNode(checkpointId, attributesCount, attributes,
                                                AaSysComGetOwnNid());
}
