#include "EuMap.h"
#include "AaAtFork.h"
#include "AaGuards.h"
#include <mutex>

constinit thread_local EuEntry* ownEuEntry = nullptr;

namespace {
constinit std::mutex lock; // no function is called while it is held
constinit EuEntry* head = nullptr;
[[maybe_unused]] const int atFork = aaAtFork([] { lock.lock(); }, [] { lock.unlock(); },
                                             [] { lock.unlock(); });

EuEntry* find(TAaProEuId id)
{
    EuEntry* entry = head;
    while (entry && entry->id != id)
        entry = entry->next;
    return entry;
}

void unlink(EuEntry* entry)
{
    (entry->previous ? entry->previous->next : head) = entry->next;
    if (entry->next)
        entry->next->previous = entry->previous;
}
} // namespace

void euMapAdd(EuEntry* entry)
{
    AaMutexLock held(lock);
    entry->next = head;
    if (head)
        head->previous = entry;
    head = entry;
}

void euMapRemove(EuEntry* entry)
{
    {
        AaMutexLock held(lock);
        unlink(entry);
    }
    delete entry;
}

bool euMapFind(TAaProEuId id, EuEntry& copy)
{
    AaMutexLock held(lock);
    const EuEntry* entry = find(id);
    if (entry)
        copy = *entry;
    return entry;
}

EuEntry* euMapClaimJoin(TAaProEuId id)
{
    AaMutexLock held(lock);
    EuEntry* entry = head;
    while (entry && !(entry->id == id && entry->externallyJoinable && !entry->beingJoined))
        entry = entry->next;
    if (entry)
        entry->beingJoined = true;
    return entry;
}

void euMapReleaseJoin(EuEntry* entry)
{
    AaMutexLock held(lock);
    entry->beingJoined = false;
}
