/*
 * Connects the allocation hooks with the records, the quarantine and the log file. The heap
 * wrapper enters through the two Handle functions at the end, pools through pooledBlockAllocated
 * and pooledBlockFreed; tracingMode decides what happens there. startTracePool must come before
 * beginTracing, which prepares the shared state and publishes the mode; endTracing takes both
 * back. Shared state is used through LockedState, and printing, error reports and the return of
 * blocks wait until that lock is released.
 */
#include "Trace/Tracing.h"
#include "AaAtFork.h"
#include "AaGuards.h"
#include "AaReport.h"
#include "AaTagValues.h"
#include "Trace/HeapLog.h"

#include <unistd.h>

namespace aamemadapter {
namespace {

constexpr u32 defaultPoolSize = 1200320;

// These need no constructor, because the wrapper calls before any constructor has run.
constinit std::atomic<Mode> tracingMode{Mode::Off}; // changed with the lock held; Off: no records
constinit std::atomic<bool> running{false};
constinit std::mutex traceLock; // no cancellation point while it is held
// Created by the first startTracePool and kept when tracing stops, so later starts use the same
// memory.
constinit TraceState* state = nullptr;
// Thread-local, because the child has just the thread that called fork. There it still contains
// the parent's process ID until endInChild runs, which is how activeMode recognizes a new child.
constinit thread_local pid_t forkingProcess = 0;

// Takes no lock, because a thread that the child doesn't have may hold it.
void endInChild()
{
    tracingMode = Mode::Off;
    running = false;
    forkingProcess = 0;
}

u32 getSlabPoolSizeConfiguration()
{
    static constexpr char tag[] = "qox.service.aamemadapter.trace.slab.pool.init.size";
    const u32 byParameter = AaConfigRadGetValue(aaRadKey("AaMemAdapterHeapTracingPoolSize"));
    const u32 byTag = aaTagU32(tag).value_or(0);
    // A value of 0 counts as not set, both for the parameter and for the tag.
    const u32 size = byParameter ? byParameter : byTag ? byTag : defaultPoolSize;
    print.dbg("%s: Trace Pool size = %u (%s)", __func__, size,
              byParameter ? "ERadQox_AaMemAdapterHeapTracingPoolSize"
              : byTag     ? tag
                          : "default value");
    return size;
}

void tellExtension(size_t size, u32 count, u32 recordSize)
{
    static constexpr char step[] = "extendTracePool";
    static constinit std::atomic<bool> hasFailed{false};
    if (size == 0) {
        // Once the memory has run out, each further allocation can fail in the same way, so the
        // error is printed once per process.
        if (!hasFailed.exchange(true))
            print.err("%s: No more space to alloc extension to Block info pool", step);
        return;
    }
    print.dbg("%s: Block info pool extended now %u times (%u %u)", step, count,
              u32(sizeof(SAaMemBlockHeader)), recordSize);
    print.dbg("%s: Used new malloc size: %zu", step, size);
    print.dbg("%s: New room for %zu block infos", step, size / recordSize);
}

const char* baseName(const char* file)
{
    // Without a separator, npos + 1 is 0 and the whole name is returned. The result points into
    // the given string, so that string must live as long as the record.
    return file ? file + (std::string_view(file).find_last_of("\\/") + 1) : nullptr;
}

// Returns whether the block stays in the quarantine. Inline: see keepFrame.
[[gnu::always_inline]] inline bool freeTraced(Block block)
{
    const Untraced untraced;
    Aftermath aftermath;
    // Takes the backtrace without the lock, and only if it is needed; then it starts again.
    for (std::optional<Origin> origin;; origin = captureOrigin()) {
        // Released at the end of each pass, before the loop captures the origin. Another thread
        // may change the record in between, so the second pass looks it up and asks the quarantine
        // again.
        const LockedState locked;
        Record* record = tracingMode == block.mode ? locked->records.of(block.start) : nullptr;
        if (!record)
            return false;
        // The block goes back to its owner, so its record must go first. Otherwise the reference
        // would still be in the block when its memory is reused.
        if (!locked->quarantine.takes(record->size)) {
            locked->records.release(*record);
            return false;
        }
        if (origin) {
            locked->records.setOrigin(*record, *origin);
            locked->quarantine.put(locked->records, *record, aftermath);
            break;
        }
    }
    aftermath.carryOut();
    return true;
}

// If there is no free record, the oldest block loses its record.
[[gnu::noinline]] void heapBlockAllocated(void* block, size_t size)
{
    // Adding a record can enlarge the EU table. Without this guard, that allocation would come
    // back here and wait for the lock that this thread already holds.
    const Untraced untraced;
    const Origin origin = captureOrigin();
    Aftermath aftermath;
    if (const LockedState locked; tracingMode == Mode::Malloc && locked->heapDumps == 0) {
        Records& records = locked->records;
        // Without trace memory there is no oldest record either, and the block stays untraced.
        if (records.isFull() && records.oldest()) {
            // This is the last chance to find damage in that block, because a check needs the
            // record. If the block is in quarantine, it stays in its ring.
            locked->quarantine.check(records, *records.oldest(), aftermath);
            records.release(*records.oldest());
        }
        if (!records.isFull())
            records.add(block, size, origin);
    }
    aftermath.carryOut();
}

[[gnu::noinline]] void heapBlockFreed(void* start)
{
    const Block block{start, Mode::Malloc};
    // HandleMalloc clears the field of each block, so 0 means that there is no record and the lock
    // can be avoided.
    if (block.traceField() != 0 && freeTraced(block))
        return;
    Aftermath aftermath;
    // One block fits in Aftermath without an allocation, so this free works even when memory has
    // run out.
    aftermath.handBack(block);
    aftermath.carryOut();
}

void releaseRecords(const LockedState& locked, i32 poolId, Aftermath& aftermath)
{
    Records& records = locked->records;
    locked->quarantine.empty(records.mode(), poolId, aftermath);
    for (Record* next = records.newest(); Record* record = next;) {
        // Read this first, because release overwrites the link.
        next = record->older;
        if (poolId == AAMEMADAPTER_ALL_POOLS || record->poolId == poolId)
            records.release(*record);
    }
}

} // namespace

LockedState::LockedState()
{
    traceLock.lock();
}

LockedState::~LockedState()
{
    traceLock.unlock();
}

TraceState* LockedState::operator->() const
{
    return state;
}

Mode activeMode()
{
    // In a child, traceLock may be held by a thread that doesn't exist there. So the mode must be
    // off before anything asks for the lock, even if a handler that runs earlier allocates memory.
    if (forkingProcess != 0 && forkingProcess != getpid()) // other fork handlers run before ours
        endInChild();
    return tracingMode;
}

bool isRunning()
{
    return running;
}

void startTracePool()
{
    static constexpr char step[] = "allocateTracePool";
    // The size is read and the fork handlers are registered on the first start alone. If the
    // memory can't be allocated, tracing still runs, but without records, and a later start
    // doesn't try again.
    if (!state) {
        state = new TraceState;
        aaAtFork([] { forkingProcess = getpid(); }, [] { forkingProcess = 0; }, endInChild);
        const u32 size = getSlabPoolSizeConfiguration();
        if (u8* memory = new (std::nothrow) u8[size]) {
            state->memory = {memory, size};
            print.inf("%s: pre-allocated %u bytes memory space for Trace Pool", step, size);
        } else {
            print.err("%s: pre-allocation of Trace Pool memory failed!", step);
        }
    }
    running = true;
}

void stopTracePool()
{
    running = false;
}

void beginTracing(Mode mode)
{
    const u32 depth = AaMemAdapter_TracePool_InitBacktrace();
    if (mode == Mode::MallocToFile) {
        // The file is opened before the mode is published, so that the first event already finds
        // it.
        AaMemAdapter_TracePool_mallocToFile_EntryHook();
        tracingMode = mode;
        return;
    }
    // Built before the lock is taken, because this reads settings, prints and allocates. After the
    // swap, the old quarantine is destroyed when the function ends, also without the lock.
    Quarantine quarantine = Quarantine::fromSettings();
    u32 recordSize, recordCount;
    {
        const LockedState locked;
        locked->records.setUp(mode, locked->memory, depth);
        std::swap(locked->quarantine, quarantine);
        for (auto& [id, pool] : locked->pools)
            pool.activeBlocks = 0; // frees were not seen while tracing was off
        recordSize = locked->records.recordSize();
        recordCount = locked->records.recordCount();
        // Must stay the last step. setUp allocates memory, and if the mode were already Malloc,
        // the wrapper would ask for the lock that is held here.
        tracingMode = mode;
    }
    print.dbg("%s: Trace Record size = %u", "AaMemAdapter_TracePool_InitSlabPool", recordSize);
    print.dbg("%s: Trace Record number = %u", "AaMemAdapter_TracePool_InitSlabPool", recordCount);
}

void endTracing()
{
    Aftermath aftermath;
    Quarantine none;
    {
        const LockedState locked;
        // Clears the reference in each recorded block before setUp forgets the records.
        releaseRecords(locked, AAMEMADAPTER_ALL_POOLS, aftermath);
        locked->records.setUp(Mode::Off, {}, 0);
        std::swap(locked->quarantine, none);
        tracingMode = Mode::Off;
    }
    aftermath.carryOut();
    // Does nothing if no file is open, so it can be called after any mode.
    AaMemAdapter_TracePool_mallocToFile_ExitHook();
}

void renewQuarantine()
{
    if (activeMode() != Mode::AaMem && activeMode() != Mode::Malloc)
        return;
    Aftermath aftermath;
    Quarantine quarantine = Quarantine::fromSettings();
    {
        const LockedState locked;
        Records& records = locked->records;
        for (Record* next = records.newest(); Record* record = next;) {
            next = record->older;
            // Check before the states are tested, because a damaged block may become permanent
            // here. Then it keeps its record and isn't in the temporary ring any more, so the call
            // of empty below doesn't return it.
            locked->quarantine.check(records, *record, aftermath);
            if (record->isQuarantined() && !record->isPermanent())
                records.release(*record);
        }
        locked->quarantine.empty(records.mode(), AAMEMADAPTER_ALL_POOLS, aftermath);
        // The new rings start empty. Blocks that were already permanent keep their records and
        // stay allocated, but are in no ring.
        std::swap(locked->quarantine, quarantine);
    }
    aftermath.carryOut();
}

void AaMemAdapter_TracePool_aamem_CleanupPool(i32 poolId)
{
    Aftermath aftermath;
    if (const LockedState locked; tracingMode == Mode::AaMem)
        releaseRecords(locked, poolId, aftermath);
    aftermath.carryOut();
}

[[gnu::noinline]] void pooledBlockAllocated(const SAaMemEvent& event)
{
    if (Untraced::holds())
        return;
    const Untraced untraced;
    // Blocks of a pool without a handler kind are counted but get no record, so they don't need an
    // origin either.
    const bool isTraced = event.pool->handler.kind != 0;
    const Origin origin = isTraced ? captureOrigin() : Origin{};
    std::optional<size_t> extension;
    u32 extensionCount, recordSize;
    {
        const LockedState locked;
        const auto pool = locked->pools.find(i32(event.pool->poolId));
        if (tracingMode != Mode::AaMem || pool == locked->pools.end() || !pool->second.isAttached)
            return;
        ++pool->second.activeBlocks;
        Records& records = locked->records;
        // An empty extension means that none was needed, 0 that it failed. This is printed after
        // the lock is released.
        if (isTraced && records.isFull())
            extension = records.extend();
        // Test again, because the extension may have failed. The block is then counted, but has no
        // record.
        if (isTraced && !records.isFull()) {
            Record& record = records.add(event.header, event.header->size, origin);
            record.poolId = pool->first;
            record.file = baseName(event.file);
            // Without the top bit the line can't be negative and so can't look like a quarantine
            // state. 0xFFFFD8F4, which is -9996 as an i32, becomes 0x7FFFD8F4.
            record.lineOrState = i32(event.line & INT32_MAX);
        }
        extensionCount = records.extensionCount();
        recordSize = records.recordSize();
    }
    if (extension)
        tellExtension(*extension, extensionCount, recordSize);
}

// Returns true if the block stays in quarantine, so the pool must not free it. It updates the
// count of active blocks first, in a separate locked section, because freeTraced takes the lock
// itself.
[[gnu::noinline]] bool pooledBlockFreed(const SAaMemEvent& event)
{
    const Block block{event.header, Mode::AaMem};
    const bool isTraced = block.traceField() != 0;
    // A block that comes from the quarantine was counted at its first free and must now really go.
    // Inside untraced code, a block with a record is still handled, so that the record doesn't
    // outlive it.
    if (Aftermath::isHandingBack(event.header) || (Untraced::holds() && !isTraced))
        return false;
    if (const LockedState locked; tracingMode == Mode::AaMem) {
        const Record* record = locked->records.of(event.header);
        const auto pool = locked->pools.find(i32(event.pool->poolId));
        // In a traced pool, a block without a record was allocated before the count started.
        const bool wasCounted = record ? !record->isQuarantined() : event.pool->handler.kind == 0;
        // The count restarts at 0 with tracing, so frees of older blocks could otherwise make it
        // wrap.
        if (wasCounted && pool != locked->pools.end() && pool->second.activeBlocks != 0)
            --pool->second.activeBlocks;
    }
    return isTraced && freeTraced(block);
}

} // namespace aamemadapter

using namespace aamemadapter;

void AaMemAdapter_AllocTracing_HandleMalloc(void** traceSlot, size_t size)
{
    // The slot is cleared even when tracing is off. Otherwise a later free could take leftover
    // bytes for a reference to a record.
    if (!traceSlot)
        return;
    *traceSlot = nullptr;
    const Mode mode = activeMode();
    if (mode == Mode::Malloc && !Untraced::holds())
        heapBlockAllocated(traceSlot, size);
    else if (mode == Mode::MallocToFile)
        logHeapEvent({traceSlot, mode}, size);
    keepFrame();
}

// Returns the block that the caller must still free, or NULL if it was freed or put into
// quarantine here.
void* AaMemAdapter_AllocTracing_HandleFree(void* blockStart)
{
    const Mode mode = blockStart ? activeMode() : Mode::Off;
    // Logged before the caller frees the block. Afterwards another thread could get the same
    // address and log its allocation first.
    if (mode == Mode::MallocToFile)
        logHeapEvent({blockStart, mode}, {});
    if (mode != Mode::Malloc)
        return blockStart;
    heapBlockFreed(blockStart);
    return nullptr;
}
