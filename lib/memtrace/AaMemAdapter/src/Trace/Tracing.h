// The adapter's state in this process, and the trace lock that guards it. Every traced allocation takes that
// lock under whatever its caller holds, so nothing is printed, written or reported under it.
#pragma once
#include "Trace/Quarantine.h"

namespace aamemadapter {

struct PoolInfo {
    bool isAttached = false;
    u64 activeBlocks = 0; // as far as tracing has seen them
    u64 highWaterMark = 0;
};

struct TraceState {
    std::span<u8> memory; // set aside for records
    Records records;
    Quarantine quarantine;
    std::map<i32, PoolInfo> pools;
    u32 heapDumps = 0; // under way; heap blocks are not traced meanwhile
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

// From the EE's start to its stop, and never in a forked child. The state outlives the stop.
bool isRunning();
void startTracePool();
void stopTracePool();

Mode activeMode();
// One at a time, and in turn.
void beginTracing(Mode mode);
void endTracing();
// As its settings are now. What waits in the old one goes back.
void renewQuarantine();
// The blocks of a pool that is going away are traced no longer.
void cleanupPool(i32 poolId);

// The events of pooled memory. True: the block is kept out of its pool.
void pooledBlockAllocated(const SAaMemEvent& event);
bool pooledBlockFreed(const SAaMemEvent& event);

} // namespace aamemadapter
