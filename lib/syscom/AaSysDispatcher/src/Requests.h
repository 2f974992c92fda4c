// The functions for callers, which create a dispatcher and send orders to its EU.
#pragma once
#include "DispatcherEu.h"
#include "IPC.h"
#include <cstring>
#include <random>

// Runs in the caller's thread and keeps no state outside the instance. A result of 0 means that
// the order was queued; if the EU then fails to carry it out, for example for lack of memory, the
// caller is not told.
template <class V>
class DispatcherRequests {
public:
    using Instance = typename V::Instance;
    using Entry = typename V::Entry;
    using Handler = typename V::Handler;
    using ControlInd = DispatcherControlInd<Entry>;

    static Instance* create(u32 cpidCount, const u16* cpids, const char* name, u32 stackSize, u32 priority,
                            TAaSysDispatcherFunction initFunction, void* initArgument, Handler errorHandler,
                            void* errorParameter, TAaProEuEntryPoint entry)
    {
        // The instance has a fixed array of 8 slots, so a ninth CPID would be written past its
        // end.
        if (!cpids || !name || cpidCount == 0 || cpidCount > AASYSDISPATCHER_MAX_CPIDS)
            return nullptr;
        auto* instance =
            static_cast<Instance*>(AaMemAllocSafeId(AAMEM_POOL_BDM, sizeof(Instance), V::instanceMemory));
        if (!instance) {
            print.err("%s: AaMemAllocSafeId returned NULL.", V::create);
            return nullptr;
        }
        *instance = {};
        instance->priority = priority;
        instance->state = DispatcherState::Starting;
        instance->key = std::random_device()();
        instance->initFunction = initFunction;
        instance->initArgument = initArgument;
        instance->errorHandler = errorHandler;
        instance->errorParameter = errorParameter;
        instance->cpidCount = cpidCount;
        for (u32 i = 0; i < cpidCount; ++i)
            instance->slots[i].cpid = cpids[i];
        // The count starts at 0, so the creator blocks until the EU has posted.
        AaSemCreateC(&instance->startSemaphore, 0);
        if (start(instance, name, stackSize, entry))
            return instance;
        // Either no EU was created, or it has posted its failure and no longer touches the
        // instance. No handler table can exist yet.
        AaMemUnRef(&instance);
        return nullptr;
    }

    // Clears the caller's pointer only if the order was queued. After a refusal, the caller still
    // has the instance and can try again.
    static u32 destroy(Instance** instance, TAaSysDispatcherFunction exitFunction, void* exitArgument)
    {
        if (!instance)
            return 1;
        ControlInd ind{};
        ind.command = DispatcherCommand::Terminate;
        ind.exitFunction = exitFunction;
        ind.exitArgument = exitArgument;
        if (order(*instance, ind))
            return 1;
        *instance = nullptr;
        return 0;
    }

    // The entries are copied into the message, so the caller's array need not outlive the call.
    // What the parameters point to is not copied.
    static u32 bind(Instance* instance, u16 cpid, u32 count, const Entry* handlers)
    {
        if (!count || !handlers)
            return 1;
        return order(
            instance, command(DispatcherCommand::SicBind, cpid, count),
            [&] { return dispatcherSlot(*instance, cpid) != nullptr; },
            [&](Entry* entries) { std::copy_n(handlers, count, entries); });
    }

    // Refuses the whole list if one id is not bound. The check sees only what the EU has already
    // carried out, so an unbind sent straight after the bind of the same ids can be refused.
    static u32 unbind(Instance* instance, u16 cpid, u32 count, const u16* messageIds)
    {
        if (!count || !messageIds)
            return 1;
        const auto allAreBound = [&] {
            const auto* slot = dispatcherSlot(*instance, cpid);
            return slot && slot->handlerCount >= count &&
                   std::all_of(messageIds, messageIds + count, [&](u16 id) {
                       return std::any_of(slot->handlers, slot->handlers + slot->handlerCount,
                                          [=](const Entry& entry) { return entry.messageId == id; });
                   });
        };
        return order(instance, command(DispatcherCommand::SicUnbind, cpid, count), allAreBound,
                     [&](Entry* entries) {
                         // Only the ids are filled in, as the EU compares nothing else when it
                         // unbinds.
                         for (u32 i = 0; i < count; ++i)
                             entries[i].messageId = messageIds[i];
                     });
    }

    // Refuses 0, which marks a free slot, and a CPID that the dispatcher already serves.
    static u32 bindCpid(Instance* instance, u16 cpid)
    {
        return order(instance, command(DispatcherCommand::CpidBind, cpid),
                     [&] { return cpid && !dispatcherSlot(*instance, cpid); });
    }

    // The EU repeats this check. With 2 CPIDs, two quick orders can both see a count of 2 and pass
    // here; the EU then carries out the first and ignores the second.
    static u32 unbindCpid(Instance* instance, u16 cpid)
    {
        return order(instance, command(DispatcherCommand::CpidUnbind, cpid),
                     [&] { return instance->cpidCount > 1 && dispatcherSlot(*instance, cpid); });
    }

private:
    // Passes the address of a local pointer. The EU reads it before it posts the semaphore, so the
    // wait keeps it valid for long enough.
    static bool start(Instance* instance, const char* name, u32 stackSize, TAaProEuEntryPoint entry)
    {
        SAaSem* started = instance->startSemaphore;
        bool running = false;
        if (AaSysComEuCreateAndStart(&instance->euId, name, entry, stackSize, instance->priority, &instance,
                                     sizeof instance) == 0) {
            AaSemWait(started);
            // The EU sets the state before it posts, so it is final here: Running, or Ended if a
            // CPID could not be registered.
            running = instance->state == DispatcherState::Running;
        }
        AaSemDestroy(started);
        // Set last, because order() accepts an instance only once this is set.
        if (running)
            instance->self = instance;
        return running;
    }

    // Leaves key and instance zero; order() fills them in.
    static ControlInd command(DispatcherCommand command, u16 cpid, u32 count = 0)
    {
        ControlInd ind{};
        ind.command = command;
        ind.cpid = cpid;
        ind.count = count;
        return ind;
    }

    // Sends an order if the check, made with the lock held, returns true. Returns 0 if it was sent.
    template <class Check, class Fill>
    static u32 order(Instance* instance, ControlInd ind, Check&& check, Fill&& fill)
    {
        // For three plain entries this is 56 + 3 * 16 = 104 bytes. A list too long for one message
        // is refused, not split.
        const size_t size = ControlInd::size(ind.count);
        if (!instance || instance->self != instance || size > AaSysComMsgGetMaxPayload())
            return 1;
        u32 address = 0;
        {
            // Check and address choice share one lock, so they see the same slots. It is released
            // before the message is created and sent.
            std::lock_guard held(V::lock);
            if (!check())
                return 1;
            // Takes the first slot in use. If there is none, the address stays 0 and the order is
            // refused.
            for (const auto& slot : instance->slots)
                if (slot.cpid && !address)
                    address = AaSysComSicadGet(slot.cpid, AASYSCOM_NODE_LOCAL);
        }
        void* message = address ? AaSysComMsgCreateInitialized(V::controlId, u32(size), address) : nullptr;
        if (!message)
            return 1;
        ind.key = instance->key;
        ind.instance = instance;
        auto* sent = static_cast<ControlInd*>(AaSysComMsgGetPayload(message));
        *sent = ind;
        // Must follow the copy of the head, which also overwrites the first entry.
        fill(sent->entries);
        // Send to the EU, not to its address: an earlier order may be removing this address.
        AaSysComMsgSetSender(message, address);
        IPC_send(&message, instance->euId);
        return 0;
    }
    // For orders without entries.
    template <class Check>
    static u32 order(Instance* instance, const ControlInd& ind, Check&& check)
    {
        return order(instance, ind, check, [](Entry*) {});
    }
    static u32 order(Instance* instance, const ControlInd& ind)
    {
        return order(instance, ind, [] { return true; });
    }
};
