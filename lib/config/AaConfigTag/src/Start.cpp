// Start and stop of the tag service in a process, and the tag lock.
#include "AaAtFork.h"
#include "AaConfigTagLock.h"
#include "EarlyTagTable.h"
#include "Print.h"
#include "TagStore.h"
#include <algorithm>
#include <unistd.h>

SAaSemReMutex* AaConfigTagDBMutex = nullptr;

static SAaSemReMutex* tagLock()
{
    static SAaSemReMutex* const mutex = [] {
        AaSemReMutexCreate(&AaConfigTagDBMutex);
        return AaConfigTagDBMutex;
    }();
    return mutex;
}

static i32 forkingEu; // set while the store is locked

static void beforeFork()
{
    TagStore::instance().lock();
    forkingEu = gettid();
}

static void inParent()
{
    TagStore::instance().unlock();
}

// If another thread held the tag lock during the fork, the child has no thread that would release it, so it
// is released here. If the forking thread held it (in an observer), the child's thread becomes the owner.
static void inChild()
{
    TagStore::instance().unlock();
    SAaSemReMutex* mutex = AaConfigTagDBMutex;
    int isFree = 1;
    if (mutex)
        sem_getvalue(mutex->sem->sem, &isFree);
    if (isFree)
        return;
    if (mutex->ownerEu == forkingEu) {
        mutex->ownerEu = gettid();
    } else {
        mutex->ownerEu = -1;
        sem_post(mutex->sem->sem);
    }
}
[[maybe_unused]] static const int atFork = aaAtFork(beforeFork, inParent, inChild);

AaConfigTagLock::AaConfigTagLock()
{
    AaSemReMutexLock(tagLock());
}
AaConfigTagLock::~AaConfigTagLock()
{
    AaSemReMutexUnlock(tagLock());
}

EAaConfigRet AaConfig_TagDatabaseEarlyStartup(void)
{
    aaEarlyTagTable.clear();
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfigTagEarlyStartup(void)
{
    useEarlyTagTbl = true;
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfig_TagDatabaseCeStartup(void)
{
    return EAaConfigRet_Ok;
}

EAaConfigRet AaConfig_TagDatabaseEeStartup(void)
{
    tagLock();
    return EAaConfigRet_Ok;
}

void aaTagLeaveEarlyTable()
{
    useEarlyTagTbl = false;
    print.dbg("%s: started", "BuildRadixTree");
    u32 count = 0;
    u32 maxObservers = 0;
    TagStore& store = TagStore::instance();
    for (const EarlyTag& tag : aaEarlyTagTable.tags()) {
        if (!tag.name[0])
            continue;
        ++count;
        if (tag.length)
            store.set(tag.name, tag.value, tag.length, tag.type, tag.isPublic);
        u32 observers = 0;
        for (const EarlyTag::Observer& observer : tag.observers)
            if (observer.callback) {
                ++observers;
                store.observe(tag.name, observer.callback, observer.kind);
            }
        maxObservers = std::max(maxObservers, observers);
    }
    print.dbg("%s: finished. %u tags was registered during early phase, max number of observers was %u",
              "BuildRadixTree", count, maxObservers);
}

EAaConfigRet AaConfigTagCeShutdown(void)
{
    return EAaConfigRet_Ok;
}
