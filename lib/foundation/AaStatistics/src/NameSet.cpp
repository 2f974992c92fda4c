/*
 * Builds queues of name copies, each with an object class whose callback clears the queue.
 */
#include "AaMem.h"
#include "NamedObjects.h"
#include <cstring>

static void clearSet(void* set, SAaMemBlockHeader*, SAaMemPrivPoolHndlr*)
{
    AaGpuLinkedQueueClear(static_cast<AaGpuLinkedQueue*>(set));
}

AaGpuLinkedQueue* nameSetCreate()
{
    AaGpuLinkedQueue* set = AaGpuLinkedQueueCreate(nullptr, nullptr);
    static const SAaMemObjectClass clearing{clearSet};
    if (set)
        AaMemObjectClassSet(set, &clearing);
    return set;
}

void nameSetAdd(AaGpuLinkedQueue* set, const std::string& name)
{
    void* copy = set ? AaMemMalloc(u32(name.size() + 1)) : nullptr;
    // A name that cannot be copied is left out, so a set may hold fewer names than names()
    // counted.
    if (!copy)
        return;
    std::memcpy(copy, name.c_str(), name.size() + 1);
    AaGpuLinkedQueuePushBack(set, copy);
}
