// The dispatcher's EU: registers the CPIDs, calls the handlers, carries out control indications.
#pragma once
#include "AaAssert.h"
#include "AaMessage.h"
#include "AaRTOSApi.h"
#include "AaFeaturePrint.h"
#include "AaMem.h"
#include "AaSemLock.h"
#include "AaSysCom.h"
#include "AaWire.h"
#include "Instance.h"
#include <algorithm>

constexpr AaFeaturePrint print{0x10095}; // this feature has no R&D parameter

// Works on one instance from within the EU. Call start() first, and run() only if it returned
// true. V supplies the entry type, the id of control indications and the way to call a handler.
template <class V>
class DispatcherEu {
public:
    using Instance = typename V::Instance;
    using Entry = typename V::Entry;
    using Slot = DispatcherSlot<Entry>;
    using ControlInd = DispatcherControlInd<Entry>;

    explicit DispatcherEu(Instance& instance) : instance_(instance) {}

    // Returns false if the start failed. The instance then belongs to its creator again.
    bool start()
    {
        // Declared first, so that the creator is woken on each return path, and only after the
        // state has been set.
        const AaSemPostAtEnd settled(instance_.startSemaphore);
        if (!registerCpids()) {
            instance_.state = DispatcherState::Ended;
            return false;
        }
        // The CPIDs are already registered here, but the creator still waits for the semaphore. So
        // the init function must not wait for the creating thread.
        if (instance_.initFunction)
            instance_.initFunction(instance_.initArgument);
        instance_.state = DispatcherState::Running;
        return true;
    }

    // Returns false if the transport ended first. The creator may then still use the instance.
    bool run()
    {
        // The state changes only in terminate(), which runs inside this loop. So the loop ends
        // right after the terminate order.
        while (instance_.state == DispatcherState::Running) {
            AaMessage message = AaMessage::receive(AASYSCOM_WAIT_FOREVER);
            // An empty result alone does not end the loop, only one after which the EU can no
            // longer receive.
            if (!message && !AaRtos::canReceive())
                return false;
            // Control indications are taken out before the handlers are searched. A handler bound
            // to this id is thus never called, and a rejected indication does not reach the error
            // handler either.
            if (message.id() == V::controlId)
                control(message.get());
            else if (message)
                AaMessage(dispatch(message.handle())).send();
        }
        return true;
    }

private:
    // Registers all CPIDs or none.
    bool registerCpids()
    {
        for (u32 i = 0; i < instance_.cpidCount; ++i) {
            Slot& slot = instance_.slots[i];
            slot.registeredCpid = AaSysComEuUserRegister(slot.cpid);
            // A nonzero result other than the requested CPID is a registration too, and must be
            // given back.
            if (slot.registeredCpid != slot.cpid) {
                if (slot.registeredCpid)
                    AaSysComUserDeregister(slot.registeredCpid);
                // Gives back the earlier ones in reverse. If the third of three fails, i is 2, and
                // slots 1 and 0 are deregistered.
                while (i-- > 0)
                    AaSysComUserDeregister(instance_.slots[i].cpid);
                return false;
            }
        }
        return true;
    }

    // The CPID in the receiver address selects the table. The first entry with the id wins, so
    // among duplicates the one bound earliest is called.
    void* dispatch(void** message)
    {
        const u16 id = AaSysComMsgGetId(*message);
        if (const Slot* slot =
                dispatcherSlot(instance_, AaSysComSicadGetCpid(AaSysComMsgGetReceiver(*message))))
            for (u32 i = 0; i < slot->handlerCount; ++i)
                if (slot->handlers[i].messageId == id)
                    return V::call(slot->handlers[i], message);
        return V::callError(instance_, message);
    }

    // Drops an indication silently unless its size, instance, key and entry count all hold. The
    // size comes first, because the other checks read the payload.
    void control(void* message)
    {
        const u32 size = AaSysComMsgGetPayloadSize(message);
        if (size < sizeof(ControlInd))
            return;
        const auto* ind = static_cast<const ControlInd*>(AaSysComMsgGetPayload(message));
        if (ind->instance != &instance_ || ind->key != instance_.key ||
            !aaFits(size, sizeof(ControlInd), sizeof(Entry), ind->count))
            return;
        // May be NULL although the sender checked the CPID: an order queued in between may have
        // removed it.
        Slot* slot = dispatcherSlot(instance_, ind->cpid);
        switch (ind->command) {
        case DispatcherCommand::Terminate:
            return terminate(*ind);
        case DispatcherCommand::SicBind:
            return slot ? bind(*slot, *ind) : void();
        case DispatcherCommand::SicUnbind:
            return slot ? unbind(*slot, *ind) : void();
        case DispatcherCommand::CpidBind:
            return bindCpid(ind->cpid);
        case DispatcherCommand::CpidUnbind:
            // Earlier orders in the queue may have removed the other CPIDs. Keep the last one: without a
            // CPID, the dispatcher gets no more orders.
            return slot && instance_.cpidCount > 1 ? unbindCpid(*slot) : void();
        }
    }

    // The exit function runs while the CPIDs are still registered and the handlers still bound.
    // The state changes last and ends run().
    void terminate(const ControlInd& ind)
    {
        if (ind.exitFunction)
            ind.exitFunction(ind.exitArgument);
        for (Slot& slot : instance_.slots)
            if (slot.cpid)
                unbindCpid(slot);
        instance_.state = DispatcherState::Ended;
    }

    // If this returns NULL, the caller keeps the old table. The order is then lost with only a
    // print, as its sender has already got 0.
    static Entry* newTable(u32 count, const char* function)
    {
        auto* table =
            static_cast<Entry*>(AaMemAllocSafeId(AAMEM_POOL_BDM, u32(count * sizeof(Entry)), V::tableMemory));
        if (!table)
            print.err("%s: AaMemAllocSafeId returned NULL.", function);
        return table;
    }

    // Pointer and count change together under the lock, so that a caller never pairs the new count
    // with the old table. The old table is released after the swap, when no caller can reach it
    // any more.
    static void replaceTable(Slot& slot, Entry* table, u32 count)
    {
        Entry* old = slot.handlers;
        {
            std::lock_guard held(V::lock);
            slot.handlers = table;
            slot.handlerCount = count;
        }
        if (old)
            AaMemUnRef(&old);
    }

    // Appends the new entries without looking for duplicates. With 3 entries bound and 2 ordered,
    // the new table has 5, and the new ones are at 3 and 4.
    void bind(Slot& slot, const ControlInd& ind)
    {
        if (!ind.count)
            return;
        const u32 count = slot.handlerCount + ind.count;
        if (Entry* table = newTable(count, V::bind)) {
            std::copy_n(ind.entries, ind.count, std::copy_n(slot.handlers, slot.handlerCount, table));
            replaceTable(slot, table, count);
        }
    }

    // Removes every entry with a listed id, duplicates included. From 0x2005, 0x2005, 0x2006, the
    // list 0x2005 leaves a table of one entry.
    void unbind(Slot& slot, const ControlInd& ind)
    {
        const auto stays = [&](const Entry& entry) {
            return std::none_of(ind.entries, ind.entries + ind.count,
                                [&](const Entry& listed) { return listed.messageId == entry.messageId; });
        };
        const u32 count = u32(std::count_if(slot.handlers, slot.handlers + slot.handlerCount, stays));
        if (count == slot.handlerCount)
            return;
        // An empty result needs no table, so this case cannot fail for lack of memory.
        if (!count)
            return replaceTable(slot, nullptr, 0);
        if (Entry* table = newTable(count, V::unbind)) {
            std::copy_if(slot.handlers, slot.handlers + slot.handlerCount, table, stays);
            replaceTable(slot, table, count);
        }
    }

    void bindCpid(u16 cpid)
    {
        // Takes the highest free slot, for example slot 7 after a start with 3 CPIDs. The
        // registration is tried last, so that nothing is registered without a slot to hold it.
        const auto free = std::find_if(std::rbegin(instance_.slots), std::rend(instance_.slots),
                                       [](const Slot& slot) { return !slot.cpid; });
        if (!cpid || free == std::rend(instance_.slots) || !AaSysComEuUserRegister(cpid))
            return;
        // The new slot has no handlers, so its messages go to the error handler until a bind order
        // arrives.
        std::lock_guard held(V::lock);
        *free = {cpid, cpid, 0, nullptr};
        ++instance_.cpidCount;
    }

    // Frees the slot before it deregisters the CPID, so that callers stop choosing it as an
    // address. The CPID is copied first because the slot is cleared.
    void unbindCpid(Slot& slot)
    {
        const u16 cpid = slot.cpid;
        replaceTable(slot, nullptr, 0);
        {
            std::lock_guard held(V::lock);
            slot.cpid = 0;
            --instance_.cpidCount;
        }
        if (AaSysComUserQueryEuid(cpid) == AaProEuCurrent()) // otherwise, another EU has taken it over
            AaSysComUserDeregister(cpid);
    }

    // Not owned. It must outlive run(); runDispatcher() releases it afterwards.
    Instance& instance_;
};
