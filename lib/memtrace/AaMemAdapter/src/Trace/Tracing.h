// The adapter's state in this process, and the trace lock that guards it. Every traced allocation takes this
// lock, and its caller may hold any other. So print, write and report nothing with the lock held.
#pragma once
#include "Trace/Quarantine.h"

namespace aamemadapter {

struct PoolInfo {
    bool isAttached = false;
    u64 activeBlocks = 0; // only those that tracing has seen
    u64 highWaterMark = 0;
};

struct TraceState {
    std::span<u8> memory; // memory for records
    Records records;
    Quarantine quarantine;
    std::map<i32, PoolInfo> pools;
    u32 heapDumps = 0; // running dumps; heap blocks are not traced meanwhile
};

class LockedState {
public:
    LockedState();
    ~LockedState();
    LockedState(const LockedState&) = delete;
    TraceState* operator->() const;

private:
    Untraced untraced_;
};

// True from the EE's start to its stop, and never in a forked child. The state is kept after the stop.
bool isRunning();
void startTracePool();
void stopTracePool();

Mode activeMode();
// Call them alternately, and never at the same time.
void beginTracing(Mode mode);
void endTracing();
// Creates the quarantine again from its settings. Blocks in the old one are returned.
void renewQuarantine();
// Ends the tracing of a pool that is being deleted.
void AaMemAdapter_TracePool_aamem_CleanupPool(i32 poolId);

// Handle the events of pooled memory. pooledBlockFreed returns true if the block must not return to its pool.
void pooledBlockAllocated(const SAaMemEvent& event);
bool pooledBlockFreed(const SAaMemEvent& event);

} // namespace aamemadapter
