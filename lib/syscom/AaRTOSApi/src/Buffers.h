// Allocating, releasing and checking message buffers.
#pragma once
#include "AaWire.h"
#include "Lists.h"

namespace AaRtos {

inline u16 messageIdOf(const Message* message)
{
    return aaLoadBig<u16>(reinterpret_cast<const u8*>(message + 1) + 2);
}
inline void setMessageId(Message* message, u16 id)
{
    aaStoreBig(reinterpret_cast<u8*>(message + 1) + 2, id);
}
inline u64 paddedSize(u64 size)
{
    return (size + 3) & ~u64(3);
}

// Marks a message as carried: it is about to leave its list, and this process is responsible for it until it
// is on another list.
inline void carry(Message* message)
{
    openBlock(message);
    message->owner = inQueue;
    message->process = thisProcess.word;
    orderStores();
}

// Removes a message from its owner's list and marks it as carried. The caller need not be the owner.
enum class Take { Done, Gone, OwnerClosed };
Take takeFromOwner(Message* message, u32 owner);

// Adds a message that is on no list to this thread's owned list.
void own(Message* message);

// Makes all messages of a thread's owned list messages of a thread without a queue.
void disown(u32 rtosId);

void releaseCarried(Message* message);
void dropCarried(Message* message); // for unread messages: runs the cleanup functions first
enum class Unread { No, Yes };
void rtos_destroy_message(Message* message, Unread unread = Unread::No);

// Call this for a message with a wrong guard word. Returns true if the message was released before.
// Otherwise, the pool is damaged: this writes a report and ends the process.
bool wasReleased(Message* message, const char* operation);
void rtos_report_corrupted_message(const void* address, const char* operation);

// Runs the slot's cleanup functions for a message. Call it without a lock.
void rtos_msg_cleanup(u32 rtosId, Message* message);

// Frees all messages for which fits(message) returns true. fits() is called with shmIpcMutex held, the
// cleanup functions without it.
template <class Fits>
void dropWhere(Fits fits)
{
    Message* found = nullptr;
    auto takeOne = [&](Message& message) {
        if (found != nullptr || !fits(message))
            return;
        found = &message;
        if (message.owner == 0) {
            --rtos_core->notOwnedCount;
            rtos_core->notOwnedBytes -= message.size;
        }
        carry(found);
    };
    for (u32 part = 0;; part += found == nullptr ? 1 : 0) {
        found = nullptr;
        {
            PoolLock lock;
            if (!visitPart(part, takeOne))
                return;
        }
        if (found != nullptr)
            dropCarried(found);
    }
}

// The cleanup functions of this process.
class CNotOwnedMsgCleaner {
public:
    void AddCleanupCallback(TIpcMsgCleanup callback);
    // True if this process may free unread messages and those of dead processes. If only other processes have
    // cleanup functions, it leaves these messages to them.
    bool CanCleanPayloads() const { return count_ != 0 || rtos_core->payloadsNeedCleaning == 0; }
    void CleanPayload(Message* message) const;

private:
    std::mutex msgListsLock;
    CleanupCallback callbacks_[16] = {};
    std::atomic<u32> count_ = 0;
};
extern constinit CNotOwnedMsgCleaner NotOwnedMsgC;

// The ring of recent operations. A thread records them without a lock, while it has the message.
enum class Operation : u32 { Create, Send, Receive, Destroy, Restore, Cache, GetCached };
bool decideHistory();
void rtos_msg_history_add(const Message* message, Operation operation, u32 addressee);
void rtos_msg_history_dump(u32 mode); // 0 log, 1 shell
inline void record(const Message* message, Operation operation, u32 addressee)
{
    u32 state = rtos_core->historyState.load(std::memory_order_relaxed);
    if (__builtin_expect(state != 1, 0) && (state == 2 || decideHistory()))
        rtos_msg_history_add(message, operation, addressee);
}
inline void record(const Message* message, Operation operation)
{
    record(message, operation, message->addressee);
}

} // namespace AaRtos
