// Marks that this thread is working on a storage. If a signal handler interrupts the thread and prints, it
// finds this mark and gives up: the mutex is recursive, and would let it into a half-changed ring.
#pragma once
#include "CSyslogStorage.h"

class StorageBusy {
public:
    StorageBusy() : first_(!busy) { busy = true; }
    ~StorageBusy()
    {
        if (first_)
            busy = false;
    }
    StorageBusy(const StorageBusy&) = delete;
    StorageBusy& operator=(const StorageBusy&) = delete;
    bool first() const { return first_; }

private:
    static constinit thread_local bool busy;
    bool first_;
};

class StorageLock {
public:
    explicit StorageLock(CSyslogStorage& storage, i32 timeoutMs = -1)
        : lock_(
              &storage.domainMutex, [&] { storage.repair(); }, timeoutMs)
    {
    }
    bool held() const { return lock_.held(); }
    void unlock() { lock_.unlock(); }

private:
    AaSharedLock lock_;
};

// Failures under a lock, which are reported after the unlock.
enum StorageReport : u32 {
    storageReportPutCorrupted = 1,
    storageReportGetCorrupted = 2,
    storageReportInputNotChanged = 4,
};
void aaPrintStorageReports(u32 reports, const char* caller);
