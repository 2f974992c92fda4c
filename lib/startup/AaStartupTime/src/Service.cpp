// The daemon's EU that keeps the checkpoints. No other thread uses them, so they need no lock.
#include "Service.h"
#include "AaConfigReadiness.h"
#include "AaConfigTag.h"
#include "AaPEXO.h"
#include "AaSysComServer.h"
#include "AaSysMb.h"

namespace AaStartupTime {
namespace {

constexpr char noPlatformTag[] = "qox.service.aastartuptime.fetch.vyr.checkpoints.disabled";

// Publishes the service's address under the given message id. Returns true only if the publication
// succeeded; the callers decide what a failure means.
bool publishMessage(u16 id, u32 mode)
{
    const TAaSysComSicad address = serviceAddress();
    print.inf("%s: msgId=0x%X, publishMode = %u", __func__, id, mode);
    void* publication = AaSysMbPrepare(sizeof address, id, address, mode, EAaSysMbZone_Global);
    if (!publication) {
        print.err("%s: AaSysMbPrepare for msgId=0x%X failed", __func__, id);
        return false;
    }
    aaStore(publication, address);
    const u32 result = AaSysMbPublish(&publication);
    if (result) {
        print.err("%s: AaSysMbPublish for msgId=0x%X failed, result = %u", __func__, id, result);
        AaSysMbRecall(&publication);
    }
    return result == 0;
}

// Ends the service's availability. It first flushes what was published as KeptPerPublisher, the
// mode that AaStartupTimeServiceThread uses for the availability message, and then announces the
// end with a message that is not kept. A failure of the first step does not prevent the second.
void withdraw()
{
    if (const u32 result =
            AaSysMbFlush(serviceAddress(), EAaSysMbPublMode_KeptPerPublisher, EAaSysMbZone_Global))
        print.err("%s: AaSysMbFlush for sicAddress_ = 0x%X failed, result = %u", "flushMessages",
                  serviceAddress(), result);
    if (!publishMessage(AASTARTUPTIME_SERVICE_UNAVAILABLE_IND_MSG, EAaSysMbPublMode_NotKept))
        print.err("%s: Notification about service unavailability failure", __func__);
}

// Fills storage with the platform's checkpoints under this node's id. It stops at the first
// failure and leaves the earlier ones in storage, so the caller must look at the result before it
// uses them.
EAaStartupTimeRet fetchAndStoreVYRCheckpoints(Storage& storage)
{
    print.inf("%s: Fetch checkpoints from VYR", __func__);
    std::vector<SAaPEXOCheckpoint> checkpoints;
    SAaPEXOSystemInfo info;
    if (const u32 result = AaPEXO_system_checkpoints_time_get(checkpoints, info)) {
        print.wrn("%s: AaPEXO_system_checkpoints_time_get failed, result = %u, info = '%s'", __func__, result,
                  info.text.c_str());
        return EAaStartupTimeRet_Error;
    }
    if (checkpoints.empty())
        print.inf("%s: No checkpoints from VYR received", __func__);
    for (const std::string& line : info.lines)
        print.inf("%s: %s", "printVyrRawCheckpointsData", line.c_str());
    for (const SAaPEXOCheckpoint& given : checkpoints) {
        const auto checkpoint =
            makeCheckpoint(given.id, given.timestamp, AaSysComGetOwnNid(), given.attributes);
        // Ok is 0, so the branch is entered for every other result. A checkpoint that could not be
        // made counts as InvalidParameter and does not reach the storage.
        if (const auto result =
                checkpoint ? storage.storeCheckpoint(*checkpoint) : EAaStartupTimeRet_InvalidParameter) {
            print.wrn("%s: Store VYR checkpoint failed with result = %u, breaking !", __func__, result);
            return result;
        }
    }
    return EAaStartupTimeRet_Ok;
}

// Sends the answers to one request.
class Report {
public:
    // Keeps a reference: the request must outlive the report, because each reply is made from it.
    explicit Report(const AaMessage& request)
        : request_(request), transactionId_(request.as<SAaStartupTimeGetCheckpointsReq>().transactionId)
    {
    }

    // Returns true if all records were sent.
    bool reportCheckpoints(std::span<const u8> records, u32 total)
    {
        // Each pass cuts the records it has packed off the front. Suppose the largest payload is
        // 1000 bytes and 100 records of 24 bytes wait: 988 bytes remain after the head and hold 41
        // records, so the messages carry 41, 41 and 18. Without records the loop is skipped and
        // the response goes out alone.
        for (u32 number = 1; !records.empty(); ++number) {
            const size_t whole = sizeof(SAaStartupTimeGetCheckpointsInd) + records.size();
            const u32 most = AaSysComMsgGetMaxPayload();
            if (whole > most)
                print.inf("%s: Checkpoints size to be sent ( %zu) bigger than max message size ( %u )",
                          __func__, records.size(), most);
            const size_t planned = std::min<size_t>(whole, most);
            print.inf("%s: Prepare message nr = %u, remains = %zu bytes, payload = %zu, total count = %u, "
                      "already sent count = %u",
                      __func__, number, records.size(), planned, total, sent_);
            if (!prepareAndSendReportIndMessage(records, planned)) {
                print.err("%s: Failed to send message nr %u, interrupting report", __func__, number);
                print.wrn("%s: Still remaining data to be sent - %zu bytes", __func__, records.size());
                print.wrn("%s: Not all checkpoints sent, reported = %u, expected = %u", __func__, sent_,
                          total);
                // The requester still gets a response and need not run into a timeout. The result
                // is false, as the status is not Ok.
                return prepareAndSendGetResponseMessage(EAaStartupTimeRet_Error);
            }
        }
        return prepareAndSendGetResponseMessage(EAaStartupTimeRet_Ok);
    }

    // Returns true if the response was sent and its status is Ok.
    bool prepareAndSendGetResponseMessage(EAaStartupTimeRet status) const
    {
        SAaStartupTimeGetCheckpointsResp response{transactionId_, status, u16(sent_), AaSysComGetOwnNid()};
        // The clock is read only for Ok; for another status the 0 skips this branch and the time
        // stamp stays zero.
        if (const u32 result =
                status == EAaStartupTimeRet_Ok ? AaPEXO_get_cpums_bcn(response.timestamp) : 0) {
            print.wrn("%s: AaPEXO_get_cpums_bcn failed, result = %u", __func__, result);
            // Without a time the answer cannot be Ok. The count becomes 0 even if records were
            // sent, and the false result keeps collect from deleting them.
            response = {transactionId_, EAaStartupTimeRet_Error, 0, response.nodeId};
        }
        if (status == EAaStartupTimeRet_ShutdownMode)
            print.inf("%s: Send response in shutdown mode, transactionId = %u, status = %u", __func__,
                      transactionId_, status);
        else
            print.inf("%s: Send response, total count = %u, transactionId = %u, status = %u, bcn = 0x%llx, "
                      "msCounter = %llu",
                      __func__, response.count, transactionId_, response.status,
                      (unsigned long long)response.timestamp.bcn,
                      (unsigned long long)response.timestamp.cpuMs);
        if (inOrder(request_.replyWith(AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG, response)).send())
            return response.status == EAaStartupTimeRet_Ok;
        print.err("%s: Failed to create AASTARTUPTIME_CHECKPOINTS_LIST_GET_RESP_MSG message", __func__);
        return false;
    }

private:
    // Sends as many records as fit, and removes them from records.
    bool prepareAndSendReportIndMessage(std::span<const u8>& records, size_t planned)
    {
        AaMessage message = request_.createReply(AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG, u32(planned));
        if (!message) {
            print.err("%s: Failed to create AASTARTUPTIME_CHECKPOINTS_LIST_GET_IND_MSG message", __func__);
            return false;
        }
        SAaStartupTimeGetCheckpointsInd head{.transactionId = transactionId_, .nodeId = AaSysComGetOwnNid()};
        // A window over the bytes that fit. takeCheckpoint moves its start forward by whole
        // records and returns nothing at the end or when the last record is cut off. That record
        // then opens the next message.
        std::span<const u8> rest = records.first(planned - sizeof head);
        for (; const auto checkpoint = takeCheckpoint(rest); ++head.count) {
            print.dbg("%s: Packed, checkpointId = %u, nodeId = 0x%x, attributesCount = %u", __func__,
                      checkpoint->id, checkpoint->nodeId, checkpoint->attributesCount);
            checkpoint->printAttributes(Dbg);
        }
        // rest began at the same address as records, so the distance is the size of the records
        // taken.
        const size_t packed = size_t(rest.data() - records.data());
        if (packed < records.size())
            print.dbg("%s: Message filled, breaking", __func__);
        // The head is written after the loop, as its count is known only now.
        aaStore(message.payload(), head);
        std::memcpy(message.payload() + sizeof head, records.data(), packed);
        records = records.subspan(packed);
        sent_ += head.count;
        print.inf("%s: Send message, count = %u, size = %zu, transaction Id = %u", __func__, head.count,
                  sizeof head + packed, transactionId_);
        return inOrder(std::move(message)).send();
    }

    const AaMessage& request_;
    const u32 transactionId_;
    u32 sent_ = 0;
};

// Handles the requests one after the other. Shutdown mode is a state without return: store and
// list requests are then answered with ShutdownMode, and the shell's request is only logged, while
// the loop runs on until the stop order.
class ServiceManager {
public:
    explicit ServiceManager(size_t quota) : storage_(quota), withPlatform_(!AaConfigTagIsSet(noPlatformTag))
    {
    }

    void serviceMessages()
    {
        constexpr u32 requestSize = sizeof(SAaStartupTimeGetCheckpointsReq);
        // Each entry holds a message id, the least payload size and the handler. The store request
        // has 0, so that store itself answers a short one with its own type of response. A short
        // list request gets a list response from onShort.
        AaServer server(
            print, "AaStartupTimeServiceThread",
            {{AASTARTUPTIME_CHECKPOINT_STORE_REQ_MSG, 0, [&](AaMessage& request) { store(request); }},
             {AASTARTUPTIME_CHECKPOINTS_LIST_GET_REQ_MSG, requestSize,
              [&](AaMessage& request) { collect(request); }},
             {AASTARTUPTIME_CHECKPOINTS_SHELL_GET_REQ_MSG, requestSize,
              [&](AaMessage& request) { show(request); }},
             {AASTARTUPTIME_PREPARE_SHUTDOWN_REQ_MSG, 0,
              [&](AaMessage& order) {
                  // The message alone is not enough: prepareOrder must also hold an order to take.
                  // Otherwise the message is treated like an unknown one.
                  if (!prepareOrder.take())
                      return noHandler(order);
                  print.inf("%s: Prepare shutdown message received - 0x%04X, set service into shutdown mode",
                            "serviceMessages", order.id());
                  setServiceIntoShutdownMode();
              }},
             {AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, [&](AaMessage& order) {
                  if (!stopOrder.take())
                      return noHandler(order);
                  print.inf("%s: Shutdown message received - 0x%04X, close AaStartupTime service",
                            "serviceMessages", order.id());
                  // The stop may come without a preparation; after one, this call does nothing.
                  setServiceIntoShutdownMode();
                  server.stop();
              }}});
        server.onUnknown = noHandler;
        server.onShort = [](AaMessage& request) {
            Report(request).prepareAndSendGetResponseMessage(EAaStartupTimeRet_InvalidParameter);
        };
        server.run();
    }

private:
    static void noHandler(const AaMessage& message)
    {
        print.wrn("%s: No handler for message 0x%X", "dispatchMessage", message.id());
    }

    void setServiceIntoShutdownMode()
    {
        // The exchange returns the old value, so the withdrawal happens once even if both orders
        // come.
        if (!std::exchange(isShuttingDown_, true))
            withdraw();
    }

    // Each path ends in a response, because the reporting thread waits for one. The status
    // InvalidParameter stands unless a branch replaces it.
    void store(const AaMessage& request)
    {
        const auto head = request.as<SAaStartupTimeStoreCheckpointReq>();
        std::span<const u8> bytes = request.bytes();
        SAaStartupTimeStoreCheckpointResp response{EAaStartupTimeRet_InvalidParameter};
        if (isShuttingDown_) {
            print.inf("%s: Store request for checkpoint(ID = %u) received in service shutdown mode, "
                      "rejecting request",
                      __func__, head.id);
            response.status = EAaStartupTimeRet_ShutdownMode;
        } else if (const auto checkpoint = takeCheckpoint(bytes)) {
            response.status = storage_.storeCheckpoint(*checkpoint);
        } else {
            print.wrn("%s: Invalid number of attributes = %u", __func__, head.attributesCount);
        }
        if (!inOrder(request.replyWith(AASTARTUPTIME_CHECKPOINT_STORE_RESP_MSG, response)).send())
            print.err("%s: Failed to create AASTARTUPTIME_CHECKPOINT_STORE_RESP_MSG message", __func__);
    }

    // Sends the stored checkpoints and the platform's, which do not count towards the quota. Stored
    // checkpoints are deleted only after they were sent.
    void collect(const AaMessage& request)
    {
        Report report(request);
        // Lives for this one answer only and is filled anew for each request.
        Storage platform(SIZE_MAX);
        // Shutdown comes first: the platform is not even asked then.
        const EAaStartupTimeRet status = isShuttingDown_ ? EAaStartupTimeRet_ShutdownMode
                                         : withPlatform_ ? fetchAndStoreVYRCheckpoints(platform)
                                                         : EAaStartupTimeRet_Ok;
        if (status != EAaStartupTimeRet_Ok) {
            report.prepareAndSendGetResponseMessage(status);
            return;
        }
        // Joined into one run of bytes, so that a message may hold the last stored records and the
        // first of the platform's. storage_ itself stays unchanged until the answer is out.
        std::vector<u8> all(storage_.bytes().begin(), storage_.bytes().end());
        all.insert(all.end(), platform.bytes().begin(), platform.bytes().end());
        // After a failure the stored records remain, and the next list request gets them again.
        if (report.reportCheckpoints(all, storage_.getCount() + platform.getCount()))
            storage_.clear();
    }

    // Sends the stored records without deleting them. In shutdown mode there is no answer, so
    // fetchCheckpoints ends with its timeout.
    void show(const AaMessage& request) const
    {
        if (isShuttingDown_)
            return noHandler(request);
        Report(request).reportCheckpoints(storage_.bytes(), storage_.getCount());
    }

    Storage storage_;
    const bool withPlatform_;
    bool isShuttingDown_ = false;
};

} // namespace

// Registers, publishes the address, serves until the stop order and deregisters. If the
// registration or the publication fails, no request is served; the return value is 0 in every
// case. quotaBytes must point to a u64, which is read once when the manager is made.
u32 AaStartupTimeServiceThread(void* quotaBytes)
{
    if (const TAaSysComCpid cpid = AaSysComEuUserRegister(AASTARTUPTIME_CPID); cpid != AASTARTUPTIME_CPID) {
        print.err("%s: Registering to SysCom failed, received cpId = %u", __func__, cpid);
        return 0;
    }
    ServiceManager manager(aaLoad<u64>(quotaBytes));
    aaConfigAwait(AaConfigOwnNidSem); // the published address contains the node's id
    if (publishMessage(AASTARTUPTIME_SERVICE_AVAILABLE_IND_MSG, EAaSysMbPublMode_KeptPerPublisher))
        manager.serviceMessages();
    else
        print.err("%s: Service initialization failed", __func__);
    // Reached after a failed publication too, since the thread is registered in either case.
    if (AaSysComUserDeregister(AASTARTUPTIME_CPID) != AASTARTUPTIME_CPID)
        print.wrn("%s: Failed to deregister cpid = %u", __func__, AASTARTUPTIME_CPID);
    return 0;
}

} // namespace AaStartupTime
