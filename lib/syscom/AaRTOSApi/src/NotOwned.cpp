/*
 * Runs the cleanup functions that applications register for message payloads. There are two sets:
 * rtos_msg_cleanup uses the records in a thread's slot, which lie in shared memory, while
 * NotOwnedMsgC keeps a list of its own that RTOS_RegisterEECallbacks fills. Functions run in the
 * order of registration.
 */
#include "AaRTOSApi.h"
#include "Buffers.h"
#include "Print.h"

namespace AaRtos {

constinit CNotOwnedMsgCleaner NotOwnedMsgC;

// The records hold plain function addresses, so call this in a process where they are valid. A
// record without the magic number is skipped with a warning, and the remaining ones still run.
void rtos_msg_cleanup(u32 rtosId, Message* message)
{
    print.in(__func__).dbg("called, rtosId=%u", rtosId);
    const Slot& slot = rtos_core->eus[rtosId];
    for (u32 i = 0; i < slot.callbackCount; ++i) {
        const CleanupCallback& record = slot.callbacks[i];
        if (record.magic != cleanupMagic) {
            print.wrn("%s: invalid memory references at callback structure start address %p and offset %zu",
                      __func__, static_cast<const void*>(slot.callbacks), size_t(i * sizeof record));
        } else if (record.callback == nullptr) {
            print.in(__func__).dbg("NULL message cleanup callback #%u pointers: %p, %p", i,
                                   static_cast<const void*>(&record), payloadOf(message));
        } else {
            record.callback(payloadOf(message));
            print.in(__func__).dbg("rtosId=%u, message cleanup callback #%u was called at address: %p, %p",
                                   rtosId, i, reinterpret_cast<void*>(record.callback), payloadOf(message));
        }
    }
}

void CNotOwnedMsgCleaner::AddCleanupCallback(TIpcMsgCleanup callback)
{
    std::unique_lock lock(msgListsLock);
    if (count_ < std::size(callbacks_)) {
        callbacks_[count_] = {callback, cleanupMagic, 0};
        ++count_;
        // Tells all processes of the node, through shared memory, that payloads may need cleaning
        // before they are released.
        rtos_core->payloadsNeedCleaning = 1;
        return;
    }
    // Unlocked first, so that the list's lock is not held while printing.
    lock.unlock();
    print.wrn("%s: unable to set more than %zu callbacks", "RTOS_RegisterEECallbacks", std::size(callbacks_));
}

void CNotOwnedMsgCleaner::CleanPayload(Message* message) const
{
    // AddCleanupCallback accepts null pointers, and they use up a place, so they are skipped here.
    for (u32 i = 0; i < count_; ++i)
        if (callbacks_[i].callback != nullptr)
            callbacks_[i].callback(payloadOf(message));
}

} // namespace AaRtos

void RTOS_RegisterEECallbacks(const TIpcMsgCleanup* cleanups, u32 count)
{
    using namespace AaRtos;
    print.in(__func__).dbg("called. Callbacks start address: %p", reinterpret_cast<const void*>(cleanups));
    if (cleanups == nullptr || !attached())
        return;
    for (u32 i = 0; i < count; ++i)
        NotOwnedMsgC.AddCleanupCallback(cleanups[i]);
    print.in(__func__).dbg("registered %u callbacks", count);
}
