#include "Trace/Walks.h"
#include "AaFormat.h"
#include "AaMemSys.h"
#include "AaReport.h"
#include "AaSysTimeZone.h"
#include "Eu/Eus.h"
#include "Pools.h"
#include "Trace/Tracing.h"

namespace aamemadapter {
namespace {

constexpr u32 dumpStep = 64, defaultValidationStep = 5000;

// Walks from the newest record to the oldest, without those added meanwhile. Ends if tracing is switched off.
class Walk {
public:
    explicit Walk(i32 poolId) : poolId_(poolId) { LockedState()->records.attach(cursor_); }
    ~Walk() { LockedState()->records.detach(cursor_); }
    Walk(const Walk&) = delete;

    // Checks the quarantine for the next records and calls visit for them, under the lock. False at the end.
    template <class Visit>
    bool step(u32 count, Visit visit)
    {
        Aftermath aftermath;
        bool hasMore;
        {
            const LockedState locked;
            for (; count != 0 && cursor_.record; --count) {
                Record& record = *std::exchange(cursor_.record, cursor_.record->older);
                if (poolId_ != AAMEMADAPTER_ALL_POOLS && record.poolId != poolId_)
                    continue;
                locked->quarantine.check(locked->records, record, aftermath);
                visit(locked->records, record);
            }
            hasMore = cursor_.record != nullptr;
        }
        aftermath.carryOut();
        return hasMore;
    }

private:
    i32 poolId_;
    Records::Cursor cursor_;
};

std::string makeInfoString(const Record& record)
{
    switch (record.lineOrState) {
    case EAaMemAdapterQuarantineState_Temporary:
        return "(in quarantine)";
    case EAaMemAdapterQuarantineState_TemporaryCorrupted:
        return "(in quarantine: CORRUPTED!)";
    case EAaMemAdapterQuarantineState_Permanent:
        return "(in perm. quar.)";
    case EAaMemAdapterQuarantineState_PermanentCorrupted:
        return "(in perm. quar.: CORRUPTED!)";
    }
    return record.file ? aaFormat("%s:%i", record.file, record.lineOrState).substr(0, 127) : "";
}

void writeRecord(Sink& sink, Mode mode, const RecordCopy& copy)
{
    const auto& [record, origin] = copy;
    char frames[mostFrames * 20 + 1];
    AaMemAdapter_Helpers_MakeBacktraceString(frames, origin);
    sink.write(
        &sink, mode == Mode::AaMem ? "%-9X, %-20s, %7lu, %s, %-32s, %-s" : "%-9X, %-14s, %7lu, %s, %-s %-s",
        origin.eu.id, origin.eu.name.data(), record.size,
        timeText(origin.time, AaSysTimeTimezoneGetOffset()).data(), makeInfoString(record).c_str(), frames);
}

// Returns the number of records.
int writeRecords(Sink& sink, Mode mode, i32 poolId)
{
    std::vector<RecordCopy> copies;
    copies.reserve(dumpStep);
    int count = 0;
    Walk walk(poolId);
    for (bool hasMore = true; hasMore; copies.clear()) {
        hasMore = walk.step(dumpStep, [&](const Records& records, const Record& record) {
            copies.push_back(records.copy(record));
        });
        for (const RecordCopy& copy : copies)
            writeRecord(sink, mode, copy);
        count += int(copies.size());
    }
    return count;
}

void dumpPool(Sink& sink, i32 poolId)
{
    if (!LockedState()->records.newest())
        return;
    const u32 depth = LockedState()->records.depth();
    sink.write(&sink, "Allocation dump, AD:");
    sink.write(&sink,
               "EU Id      EU Name                  Size  TimeStamp       CallTrace (file:line)             "
               "BackTrace (depth=%u, use offline PC tool for parsing)",
               depth);
    const int count = writeRecords(sink, Mode::AaMem, poolId);
    sink.write(&sink, "Number of traced allocations of pool %d: %d", poolId, count);
    sink.write(&sink, "%s", "");
}

void dumpPools(Sink& sink, i32 poolId)
{
    AaMemAdapter_Helpers_DumpDynLibInfo(sink);
    for (const i32 id : attachedPools()) {
        SAaMemPoolInfo info;
        if (poolId != AAMEMADAPTER_ALL_POOLS && id != poolId)
            continue;
        AaMemPoolInfoGet(u32(id), &info);
        sink.write(&sink, "Dumping traced allocs of pool %i (%s):", id, info.name);
        dumpPool(sink, id);
    }
}

void dumpHeap(Sink& sink)
{
    const struct UnderWay {
        UnderWay() { ++LockedState()->heapDumps; }
        ~UnderWay() { --LockedState()->heapDumps; }
    } underWay;
    const u32 depth = LockedState()->records.depth();
    AaMemAdapter_Helpers_DumpDynLibInfo(sink);
    sink.write(&sink, "Allocation dump, AD:");
    sink.write(&sink,
               "EU Id      EU Name            Size  TimeStamp       "
               "BackTrace (depth=%u, use offline PC tool for parsing)",
               depth);
    const int count = writeRecords(sink, Mode::Malloc, AAMEMADAPTER_ALL_POOLS);
    sink.write(&sink, "Number of traced allocations of heap: %d", count);
    sink.write(&sink, "%s", "");
}

struct InvalidBlock {
    bool hasPool;
    RecordCopy record;
    std::vector<u8> bytes;
};

std::optional<InvalidBlock> checkIfBlockIsCorrupted(const Records& records, const Record& record)
{
    SAaMemBlockHeader* header = records.blockOf(record).header();
    SAaMemPrivPoolHndlr* pool;
    if (AaMemSysGetPrivPoolHndlr(header->poolId, &pool) != EAaMemRet_Ok)
        return InvalidBlock{false, {}, copyOfMemory(header, sizeof *header)};
    const SAaMemPoolHandler& handler = pool->handler;
    // Compare the size first, because the pool's own check trusts it.
    if (header->endMark == AAMEM_BLOCK_END_MARK && header->size == record.size &&
        (!handler.validityCheck || handler.validityCheck(handler.opaque, header) == EAaMemRet_Ok))
        return {};
    return InvalidBlock{true, records.copy(record), copyOfMemory(header, sizeof *header + record.size)};
}

[[noreturn]] void failFor(Sink& sink, const InvalidBlock& block)
{
    if (block.hasPool) {
        AaMemAdapter_RtTrace_PrintTimestampOfLastValidationCycle();
        sink.write(&sink, "Invalid memory block detected. Dump follows ...");
        writeRecord(sink, Mode::AaMem, block.record);
        printCallers("allocated by", block.record.origin);
    }
    AaErrorFatalExceptionRaise(
        block.hasPool ? aaCodeMemCorrupted : aaCodeMemAdapter, block.bytes.data(), u32(block.bytes.size()),
        block.hasPool ? "Block trace - Memory block seems to be invalid" : "Block trace - Invalid pool id",
        __FILE_NAME__, __LINE__);
}

// Returns false at the end.
bool validateStep(Sink& sink, Walk& walk, u32 count)
{
    std::optional<InvalidBlock> invalid;
    const bool hasMore = walk.step(count, [&](const Records& records, const Record& record) {
        if (!invalid && records.mode() == Mode::AaMem)
            invalid = checkIfBlockIsCorrupted(records, record);
    });
    if (invalid)
        failFor(sink, *invalid);
    return hasMore;
}

} // namespace

bool hasDump()
{
    const Mode mode = activeMode();
    return mode == Mode::AaMem || mode == Mode::Malloc;
}

void dumpTraces(Sink& sink, i32 poolId)
{
    if (activeMode() == Mode::Malloc)
        dumpHeap(sink);
    else
        dumpPools(sink, poolId);
}

void AaMemAdapter_TracePool_Validate(Sink& sink, bool (*isOver)())
{
    if (activeMode() == Mode::MallocToFile)
        print.dbg("%s: no validation implemented for current allocation tracing mode '%s'!", __func__,
                  nameOf(Mode::MallocToFile));
    if (!hasDump())
        return;
    const u32 configured = AaConfigRadGetValue(aaRadKey("AaMemAdapterValidateAllocMaxBlockCount"));
    const u32 count = configured ? configured : defaultValidationStep;
    Walk walk(AAMEMADAPTER_ALL_POOLS);
    for (u32 start = 0; !isOver(); start += count) {
        print.dbg("%s: validation (start block=%i, max blocks=%i)", __func__, start, count);
        if (!validateStep(sink, walk, count))
            break;
    }
}

void AaMemAdapter_TracePool_aamem_CheckPool(Sink& sink, i32 poolId)
{
    if (const u64 active = LockedState()->pools[poolId].activeBlocks) {
        sink.write(&sink, "Current EE is leaking memory - active allocs: %i - dump follows", int(active));
        AaMemAdapter_Helpers_DumpDynLibInfo(sink);
        dumpPool(sink, poolId);
    }
    for (Walk walk(poolId); validateStep(sink, walk, dumpStep);) {
    }
}

} // namespace aamemadapter
