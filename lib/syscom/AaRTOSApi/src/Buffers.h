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

// A message that this thread carries: it is on no list, and this process answers for it.
inline void carry(Message* message)
{
    openBlock(message);
    message->owner = inQueue;
    message->process = thisProcess.word;
    orderStores();
}

// Takes a message out of its owner's hands. The caller need not be the owner.
enum class Take { Done, Gone, OwnerClosed };
Take takeFromOwner(Message* message, u32 owner);

// Gives a message that is on no list to this thread.
void own(Message* message);

void releaseCarried(Message* message);
void dropCarried(Message* message); // nobody has read it: its payload may refer to something
enum class Unread { No, Yes };
void rtos_destroy_message(Message* message, Unread unread = Unread::No);

// A message with a wrong guard word was either released before, or the pool is damaged: then the report is
// written and the process ends.
bool wasReleased(Message* message, const char* operation);
void rtos_report_corrupted_message(const void* address, const char* operation);

// Releases messages whose payload may refer to something: the callbacks run first, without a lock.
void rtos_msg_cleanup(u32 rtosId, Message* message);

// Frees the messages that fits() chooses, in every part of the pool: first it hands them to this process,
// then their payloads are cleaned without a lock. fits(message) runs under shmIpcMutex.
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

// Messages that threads without a queue hold, and what to do with them when the process ends.
class CNotOwnedMsgCleaner {
public:
    void AddCleanupCallback(TIpcMsgCleanup callback);
    void Clean();
    // For messages that nobody received, or of a process that is gone and its own callbacks with it. A
    // process that cannot clean what others can leaves such messages to them.
    bool CanCleanPayloads() const { return count_ != 0 || rtos_core->payloadsNeedCleaning == 0; }
    void CleanPayload(Message* message) const;

private:
    std::mutex msgListsLock;
    CleanupCallback callbacks_[16] = {};
    std::atomic<u32> count_ = 0;
};
extern constinit CNotOwnedMsgCleaner NotOwnedMsgC;

// The ring of recent operations. They are recorded without a lock, while the acting thread has the message.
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
