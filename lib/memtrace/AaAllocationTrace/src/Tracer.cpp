/*
 * Creates the pools of a process and turns their records into a zip report. configure() must
 * succeed before anything is recorded or dumped, because it sizes the pools and sets the folder
 * and the report's path. A dump empties the pools into raw files on several threads, optionally
 * decodes them, adds a summary and the maps, and then creates the zip file. The pools share the
 * folder's usage counters, which are reset after the dump.
 */
#include "Tracer.h"
#include "AaNativePath.h"
#include "Dump/Report.h"

#include <thread>

namespace aaallocationtrace {

EAaAllocationTraceRet AllocationTracer::configure(const Config& config)
{
    // Comes first, because configurePools() and glibcPoolCount() read the copy.
    config_ = config;
    const u32 capacity = config.poolCapacity();
    // A capacity of 0 would also make Pool::chainOf() divide by zero.
    if (capacity == 0) {
        print.err("%s(): A quota of %u bytes is too small for %u pools.", __func__, config.poolMemoryQuota,
                  config.poolCount);
        return EAaAllocationTraceRet_ConfError;
    }
    print.dbg("%s(): Creating %s pools. ", "createPools",
              config.mode == modeHeapProfile ? "heap profile" : "leak detection");
    pools_.reset(new (std::nothrow) Pool[config.poolCount]);
    if (!pools_) {
        print.err("%s(): Failed to create tracing pools.", __func__);
        return EAaAllocationTraceRet_NoMem;
    }
    if (!configurePools(capacity)) {
        print.err("%s(): Failed to configure tracing pools.", __func__);
        return EAaAllocationTraceRet_NoMem;
    }
    folder_.quota = config.compressedPoolMemoryQuota;
    folder_.nativePath = aaNativePath(config.fileLocation);
    if (folder_.nativePath.empty())
        folder_.nativePath = "/tmp/";
    removeLeftovers(config);
    const std::string reportName = zipReport.nameFor(program_invocation_short_name);
    zipPath_ = config.fileLocation + reportName;
    print.dbg("%s(): Report name configured to \"%s\"", "configureReportName", reportName.c_str());
    return EAaAllocationTraceRet_Ok;
}

// Returns false at the first pool that gets no memory. The pools after it are not configured then,
// so the tracer must not be used.
bool AllocationTracer::configurePools(u32 capacity)
{
    print.dbg("%s(): Creating %u pools with %u elements, backtrace size is %u , dumpPath: %s", __func__,
              config_.poolCount, capacity, config_.callStackDepth, config_.fileLocation.c_str());
    for (u32 id = 0; id < config_.poolCount; ++id) {
        // poolOf() and removeElement() find pools by position, so they depend on this order. With
        // 8 pools, 2 of them extra, ids 0 to 5 are for heap blocks, 6 is for mappings and 7 for
        // unmatched frees.
        const EPoolType type = id < glibcPoolCount()    ? EPoolType_Glibc
                               : id == glibcPoolCount() ? EPoolType_Mmap
                                                        : EPoolType_UnmatchedFree;
        if (!pools_[id].configure(config_, capacity, type, id, folder_)) {
            print.dbg("%s(): Failed to allocate memory for traces", __func__);
            return false;
        }
    }
    print.dbg("%s(): Pools created successfully", __func__);
    return true;
}

void AllocationTracer::dumpRawPoolsToFile()
{
    constexpr u32 threadCount = 6; // including the caller's
    print.dbg("%s(): Processing trace files, compressed pool quota = %u ", __func__, folder_.quota);
    // Threads draw pool ids from this counter, so a pool is dumped by one thread, and a large pool
    // doesn't hold up the others. With 8 pools, a thread that draws 8 is done.
    std::atomic<u32> nextTask{0};
    const auto work = [&] {
        for (u32 id; (id = nextTask++) < config_.poolCount;)
            pools_[id].dump();
        print.dbg("%s(): No more tasks available. Exiting.", "taskThread");
    };
    {
        // The destructors join the helpers at the end of this block. So all pools are dumped
        // before the losses are read below, and the counter outlives the threads that use it.
        std::jthread helpers[threadCount - 1];
        try {
            for (std::jthread& helper : helpers)
                helper = std::jthread(work);
        } catch (const std::system_error&) { // fewer threads are enough
        }
        // The caller takes part, so the pools are dumped even if no helper could be started.
        work();
    }
    for (u32 id = 0; id < config_.poolCount; ++id)
        if (const u32 lost = pools_[id].getLostTraces())
            print.wrn("%s(): During tracing lost %u traces in pool %u", "taskThread", lost, id);
    print.dbg("%s(): Finished pool dumping.", __func__);
}

EAaAllocationTraceRet AllocationTracer::dumpTraces(bool decoded)
{
    // Checked before the pools are emptied, so that their records are not lost to a report that
    // can't be written.
    if (AaFileExists(zipPath_.c_str()))
        return EAaAllocationTraceRet_AlreadyDumped;
    // Stays false if an allocation fails in one of the steps, which then leads to the error result
    // below.
    bool isWritten = false;
    try {
        dumpRawPoolsToFile();
        if (decoded)
            dumpDecodedToFile(config_);
        generateSummaryFile(config_, folder_);
        writeMapsToFile(config_);
        isWritten = compressToZip(config_, zipPath_);
    } catch (const std::bad_alloc&) {
        print.err("%s(): Failed to allocate memory!", __func__);
    }
    if (decoded && !isWritten)
        print.err("%s(): Failed to create zipfile,retVal = %u", "dumpDecodedToFile",
                  EAaAllocationTraceRet_Error);
    // Runs after a failure too, so that the next dump starts with the full quota.
    folder_.resetAndCheck();
    return isWritten ? EAaAllocationTraceRet_Ok : EAaAllocationTraceRet_Error;
}

EAaAllocationTraceRet AllocationTracer::removeReport() const
{
    print.dbg("%s(): Removing report %s", __func__, zipPath_.c_str());
    if (AaFileRemove(zipPath_.c_str()) == EAaFileRet_Ok)
        return EAaAllocationTraceRet_Ok;
    print.err("%s(): Failed to remove report %s", __func__, zipPath_.c_str());
    return EAaAllocationTraceRet_Error;
}

} // namespace aaallocationtrace
