/*
 * Keeps the entries in a doubly linked list under one mutex. New entries go to the head, so a
 * search meets the newest entry of a reused id first. A lookup hands out a copy, but a claim hands
 * out the entry itself, which the claimant must later remove or release.
 */
#include "EuMap.h"
#include "AaAtFork.h"
#include "AaGuards.h"
#include <mutex>

constinit thread_local SAaProTidMapEntry* myTidMapEntry = nullptr;

namespace {
constinit std::mutex lock; // no function is called while it is held
constinit SAaProTidMapEntry* head = nullptr;
// The lock is taken before fork() and released in parent and child. Otherwise the child could
// inherit it locked by a thread that does not exist there.
[[maybe_unused]] const int atFork = aaAtFork([] { lock.lock(); }, [] { lock.unlock(); },
                                             [] { lock.unlock(); });

SAaProTidMapEntry* find(TAaProEuId id)
{
    SAaProTidMapEntry* entry = head;
    while (entry && entry->id != id)
        entry = entry->next;
    return entry;
}

void unlink(SAaProTidMapEntry* entry)
{
    (entry->previous ? entry->previous->next : head) = entry->next;
    if (entry->next)
        entry->next->previous = entry->previous;
}
} // namespace

void euMapAdd(SAaProTidMapEntry* entry)
{
    AaMutexLock held(lock);
    entry->next = head;
    if (head)
        head->previous = entry;
    head = entry;
}

void euMapRemove(SAaProTidMapEntry* entry)
{
    {
        AaMutexLock held(lock);
        unlink(entry);
    }
    delete entry;
}

bool euMapFind(TAaProEuId id, SAaProTidMapEntry& copy)
{
    AaMutexLock held(lock);
    const SAaProTidMapEntry* entry = find(id);
    if (entry)
        copy = *entry;
    return entry;
}

SAaProTidMapEntry* euMapClaimJoin(TAaProEuId id)
{
    AaMutexLock held(lock);
    SAaProTidMapEntry* entry = head;
    // Goes on past an entry of the same id that cannot be claimed, since an older one may be the
    // joinable EU.
    while (entry && !(entry->id == id && entry->externallyJoinable && !entry->beingJoined))
        entry = entry->next;
    if (entry)
        entry->beingJoined = true;
    return entry;
}

void euMapReleaseJoin(SAaProTidMapEntry* entry)
{
    AaMutexLock held(lock);
    entry->beingJoined = false;
}
