// The exported functions for instances and messages: they serve a client through the queue of its EU.
#include "AaSysComMsg.h"
#include "AaSysComPoolRoom.h"
#include "Task.h"
#include "UdpcpPrint.h"

namespace AaSysComGw::Udpcp {

namespace {

constexpr TAaProEuId noTask = TAaProEuId(-1);
constexpr i32 zeroed = 1; // a mode of IPC_msgBufAlloc

// A task leaves this map before it gets the order to terminate. So it executes all orders that are posted
// while the lock is held.
std::mutex tasksMutex;
// Allocated and never deleted, so that threads which still run while the process exits do not meet
// a destroyed map.
auto& tasks = *new std::map<TAaProEuId, std::shared_ptr<Task>>;

// The action runs with the lock held, so it should be short and must not call a function that
// takes tasksMutex again. The result only says whether the task was found, not whether the action
// achieved anything.
template <class Action>
bool withTask(TAaProEuId id, Action action)
{
    const AaMutexLock lock(tasksMutex);
    const auto found = tasks.find(id);
    if (found != tasks.end())
        action(found->second);
    return found != tasks.end();
}

// A message refers to its data by an offset in the pool. The invalid offset marks a message
// without data and becomes a null pointer here.
void* dataOf(const UDPCP_Message& message)
{
    return message.dataOffset == IPC_getInvalidOffsetInPool() ? nullptr
                                                              : IPC_getMsgEeAddress(message.dataOffset);
}

// The data of the message. Returns nothing if the buffer is too short for it.
std::optional<std::span<const u8>> bytesOf(const UDPCP_Message& message)
{
    const auto* buffer = static_cast<const u8*>(dataOf(message));
    // In a message from UDPCP_allocMsg the data starts at the beginning of the buffer; otherwise a
    // SysCom header comes first and is skipped. The header counts in the length check too: 100
    // bytes of data need a buffer of at least 100 plus aaSysComHeaderSize bytes.
    const u32 start = message.wholeBuffer ? 0 : aaSysComHeaderSize;
    if (buffer && start + message.dataLength <= IPC_getRealMessageSize(buffer))
        return std::span(buffer + start, message.dataLength);
    txPrint.err("bulk parameter is NULL in UDPCP_TX_disassemble_msg_disassembleMessage");
    return std::nullopt;
}

// An application's peer may not be a node, so the account is chosen by the peer's address.
TAaSysComNid accountNumber(const Common::Endpoint& peer)
{
    // The address is hashed byte by byte, which gives equal results for equal addresses only if
    // the type has no padding. A new field that brings padding fails to compile here instead of
    // spreading one peer over several accounts.
    static_assert(std::has_unique_object_representations_v<Common::Endpoint>);
    const std::string_view bytes(reinterpret_cast<const char*>(&peer), sizeof peer);
    return TAaSysComNid(std::hash<std::string_view>()(bytes));
}

// A message consists of two pool buffers, a zeroed record and the data, which the record names by
// its offset. Until both exist, the record belongs to a guard that frees it if the second
// allocation fails. Afterwards the caller owns both.
UDPCP_Message* UDPCP_allocMsg_internal(u32 size, u16 id)
{
    Buffer record(IPC_msgBufAlloc(sizeof(UDPCP_Message), id, zeroed));
    if (!record) {
        print.err("UDPCP %s: could not allocate buffer of size %d for message indication.", __func__,
                  int(sizeof(UDPCP_Message)));
        return nullptr;
    }
    void* data = IPC_msgBufAlloc(size, id, 0);
    if (!data) {
        print.err("UDPCP %s: could not allocate buffer of size %d for message.", __func__, size);
        return nullptr;
    }
    print.dbg("UDPCP %s: wrapped message of size %d split into %d (%p) and %d (%p) for message.", __func__,
              int(size + sizeof(UDPCP_Message)), int(sizeof(UDPCP_Message)), record.get(), size, data);
    auto* message = static_cast<UDPCP_Message*>(record.release());
    aaStoreBig<u32>(message->idWord, id);
    message->dataLength = u16(size);
    message->wholeBuffer = true;
    message->dataOffset = IPC_getMsgOffsetInPool(data);
    return message;
}

// The base class stores the EU that is running when the object is constructed, and all messages go
// to that EU. So the object must be created in the EU of the user, not in the task.
class QueueClient : public Client {
public:
    explicit QueueClient(u16 deliveryId) : deliveryId_(deliveryId) {}

    bool deliver(const Letter& letter) override
    {
        UDPCP_Message* message = UDPCP_allocMsg_internal(u32(letter.data.size()), deliveryId_);
        if (!message)
            return false;
        // These copies are needed because the call below takes the addresses of both pointers.
        void *record = message, *data = dataOf(*message);
        fill(*message, letter, data);
        IPC_sendAndGrant(&record, &data, euId);
        return true;
    }

    void reportUndelivered(const Letter& letter) override
    {
        const u32 size = u32(sizeof(UDPCP_DeliveryErrorInd) + letter.data.size());
        // The room in the pool is checked first, so that reports about many lost messages do not
        // use up the pool that is needed to deliver others. Record and data share one buffer here,
        // with the data directly behind the record.
        void* record =
            aaSysComPoolHasRoom(size) ? IPC_msgBufAlloc(size, UDPCP_DELIVERY_ERROR_IND, 0) : nullptr;
        if (!record)
            return txPrint.err("delivery error ind msg allocation failed");
        auto* indication = static_cast<UDPCP_DeliveryErrorInd*>(record);
        fill(*indication, letter, indication + 1);
        IPC_send(&record, euId);
    }

private:
    template <class Record>
    static void fill(Record& record, const Letter& letter, void* data)
    {
        // An IPv4 address fills only a part of this field. Clearing it first keeps old pool
        // content out of the rest, since the buffer of a delivery error is not allocated as
        // zeroed.
        record.peer.v6 = {};
        std::memcpy(&record.peer, &letter.peer, Common::lengthOf(letter.peer));
        record.socket = letter.socket;
        record.dataLength = u16(letter.data.size());
        record.flags = letter.flags;
        std::ranges::copy(letter.data, static_cast<u8*>(data));
    }

    const u16 deliveryId_;
};

// Reading and clearing both go through this list, so a new counter must be added here, or it is
// neither reported nor reset.
constexpr u32 UDPCP_Statistics::*counters[] = {&UDPCP_Statistics::messagesSent,
                                               &UDPCP_Statistics::messagesDelivered,
                                               &UDPCP_Statistics::txNodeQueuesCreated,
                                               &UDPCP_Statistics::rxNodeQueuesCreated,
                                               &UDPCP_Statistics::messagesUndelivered,
                                               &UDPCP_Statistics::discardTimerExpiries,
                                               &UDPCP_Statistics::resends,
                                               &UDPCP_Statistics::invalidPackets,
                                               &UDPCP_Statistics::checksumErrors};

} // namespace

} // namespace AaSysComGw::Udpcp

using namespace AaSysComGw::Udpcp;

TAaProEuId UDPCP_createTask(u32 taskPriority, u32 rxPriority, const UDPCP_StartParameters* params)
{
    const auto task = Task::create(taskPriority, rxPriority, params);
    if (!task)
        return noTask;
    // The task is entered only after it was created successfully, and from then on the other
    // functions find it by its EU id.
    const AaMutexLock lock(tasksMutex);
    tasks[task->euId()] = task;
    return task->euId();
}

void UDPCP_terminateTask(TAaProEuId id)
{
    // Taking the task out under the lock ensures that no later call can post to it through the
    // map. The lock is released before terminate, so that calls for other tasks do not wait for
    // it.
    std::unique_lock lock(tasksMutex);
    const auto task = tasks.extract(id);
    lock.unlock();
    if (task)
        task.mapped()->terminate();
    else
        print.err("UDPCP_interface: Invalid PID for udpcpTask given to terminate!");
}

u32 UDPCP_addListeningSocket(TAaProEuId id, int socket, u16 family, u16 deliveryMsgId)
{
    // The client is created inside the action, which runs in the caller's EU, so the messages of
    // this socket go to the caller. A negative socket, another address family or an unknown task
    // gives 0.
    return socket >= 0 && (family == AF_INET || family == AF_INET6) && withTask(id, [&](const auto& task) {
               task->addSocket(socket, family, std::make_shared<QueueClient>(deliveryMsgId));
           });
}

u32 UDPCP_addListeningSocketWithRetain(TAaProEuId id, int socket, u16 family, u16 deliveryMsgId,
                                       ERetainMsgHeader)
{
    return UDPCP_addListeningSocket(id, socket, family, deliveryMsgId);
}

u32 UDPCP_removeListeningSocket(TAaProEuId id, int socket)
{
    std::shared_ptr<Task> held; // so that the lock is not held while waiting
    // The copy also keeps the Task object alive if another EU terminates the task during the wait.
    return socket >= 0 && withTask(id, [&](const auto& task) { held = task; }) && held->removeSocket(socket);
}

UDPCP_Message* UDPCP_allocMsg(u32 size)
{
    return UDPCP_allocMsg_internal(size, UDPCP_MSG);
}

u32 UDPCP_sendMessage(TAaProEuId id, UDPCP_Message* message, u32 transferMode)
{
    // The record is taken over at once and is freed on every return before release(), so the
    // caller must not use the message after this call, whatever the result is.
    Buffer record(message);
    if (!message || message->socket == -1 || message->dataLength > UDPCP_MAX_DATA_LENGTH)
        return false;
    if (transferMode > UDPCP_TransferMode_Unacknowledged) {
        print.err("UDPCP_interface: transferMode parameter is invalid!");
        return false;
    }
    const auto bytes = bytesOf(*message);
    void* data = dataOf(*message);
    const sockaddr_storage peer = toStorage(&message->peer.any);
    // The order matters: a missing buffer ends the evaluation before anything is asked of the
    // pool, and the task is looked up last because its action gives the buffers away.
    return bytes && aaSysComMayWait(data, accountNumber(peer)) && withTask(id, [&](const auto& task) {
               const u16 flags =
                   Flag::data | (transferMode == UDPCP_TransferMode_Unacknowledged ? Flag::noAck : 0);
               // The span points into the buffer that the same request owns, so both must move
               // together and the data lives as long as the request.
               Request request{{message->socket, peer, flags, *bytes}, Buffer(data)};
               // If the caller ends before the task runs, its buffers must not end with it.
               aaStoreBig<u32>(message->idWord, UDPCP_MSG);
               void* carrier = record.release();
               IPC_sendAndGrant(&carrier, &data, id);
               task->send(std::move(request));
           });
}

void UDPCP_cleanupAsyncMsgResources(UDPCP_Message* message)
{
    // The guard frees the data at the end of the function. A null message or one without data
    // returns early.
    const Buffer data(message ? dataOf(*message) : nullptr);
    if (!data)
        return;
    IPC_restore(data.get());
    print.dbg("UDPCP cleanupAsyncMsgResources ind=%p bulk=%p", static_cast<void*>(message), data.get());
    // Marks the data as gone, so that a second call for the same message, also through
    // UDPCP_freeMsg, does not free it again.
    message->dataOffset = IPC_getInvalidOffsetInPool();
}

u32 UDPCP_freeMsg(UDPCP_Message** message)
{
    if (!message || !*message) {
        print.err("%smsg parameter is NULL in UDPCP_freeMsg", message ? "*" : "");
        return false;
    }
    // The data must go first, because only the record knows where it is. The caller's pointer is
    // then set to null before the record is freed.
    UDPCP_cleanupAsyncMsgResources(*message);
    FreeBuffer()(std::exchange(*message, nullptr));
    return true;
}

u32 UDPCP_unSubLinkEvents(TAaProEuId id, u32 kind, const sockaddr* peer, u32 routeId,
                          TAaSysComSicad subscriber)
{
    return withTask(id, [&](const auto& task) {
        task->changeSubscribers({kind, toStorage(peer), {routeId, subscriber}});
    });
}

u32 UDPCP_getStatistics(TAaProEuId, UDPCP_Statistics* out)
{
    if (!out) {
        print.err("stats param is NULL in UDPCP_getStatistics");
        return false;
    }
    // Each counter is read atomically, but not all at one moment, so related numbers may differ
    // slightly while messages flow. The counters are shared by all tasks, which is why the id is
    // not used.
    for (const auto counter : counters)
        out->*counter = std::atomic_ref(statistics.*counter);
    return true;
}

u32 UDPCP_clearStatistics()
{
    for (const auto counter : counters)
        std::atomic_ref(statistics.*counter).store(0);
    return true;
}
