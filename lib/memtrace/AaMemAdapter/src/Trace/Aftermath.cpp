/*
 * Does the slow part of a finding, such as raising an error or freeing a block, once the trace
 * lock is free. The tracing code fills an instance under the lock with report and handBack,
 * releases the lock and then calls carryOut, which raises the errors first and returns the blocks
 * second. The block may change in between, so a report works from bytes and a record copied under
 * the lock.
 */
#include "Trace/Aftermath.h"
#include "AaGuards.h"
#include "AaReport.h"
#include "Eu/Eus.h"

#include <cstring>
#include <sys/uio.h>
#include <unistd.h>

AA_API void __libc_free(void*) noexcept;

namespace aamemadapter {
namespace {

constexpr u32 widestMargin = 4096;
constexpr size_t largestCopy = 1 << 20;
// Set while this thread returns a pooled block, so that pooledBlockFreed can tell this release
// from a free by the owner.
constinit thread_local const SAaMemBlockHeader* handedBack = nullptr;

void giveBack(Block block)
{
    if (!block.isPooled())
        return __libc_free(block.start);
    void* payload = block.user();
    handedBack = block.header();
    AaMemUnRef(&payload);
    handedBack = nullptr;
}

} // namespace

// Reads its own process through process_vm_readv, which fails on an unmapped address instead of
// raising a signal. It goes page by page, so a missing page costs just its own part. With
// 4096-byte pages, 48 bytes from 0x1FF0 are read as 16 and then 32.
std::vector<u8> copyOfMemory(const void* start, size_t size)
{
    std::vector<u8> bytes(std::min(size, largestCopy));
    const size_t page = size_t(getpagesize());
    for (size_t done = 0, piece; done < bytes.size(); done += piece) {
        const uintptr_t address = uintptr_t(start) + done;
        piece = std::min(page - address % page, bytes.size() - done);
        const iovec to{&bytes[done], piece}, from{reinterpret_cast<void*>(address), piece};
        process_vm_readv(getpid(), &to, 1, &from, 1, 0);
    }
    return bytes;
}

void Aftermath::report(const char* headline, bool isWrite, Block block, const RecordCopy& record)
{
    // Allowed here, because these two calls take no lock.
    const u32 before = std::min(AaConfigRadGetValue(aaRadKey("AaMemAdapterBlockDumpPreBytes")), widestMargin);
    const u32 after = std::min(AaConfigRadGetValue(aaRadKey("AaMemAdapterBlockDumpPostBytes")), widestMargin);
    // The dump of a pooled block starts ahead of its header, that of a heap block ahead of its
    // user bytes.
    const size_t front = before + (block.isPooled() ? sizeof(SAaMemBlockHeader) : 0);
    try {
        damages_.push_back({headline, isWrite, block.user(), record, before, after,
                            copyOfMemory(block.user() - front, front + record.record.size + after)});
    } catch (const std::bad_alloc&) { // a dump still shows it through the record's state
    }
}

void Aftermath::handBack(Block block)
{
    try {
        if (first_.start)
            others_.push_back(block);
        else
            first_ = block;
    } catch (const std::bad_alloc&) { // the block stays allocated
    }
}

bool Aftermath::isHandingBack(const SAaMemBlockHeader* header)
{
    return header == handedBack;
}

void Aftermath::raise(const Damage& damage)
{
    const AaCancelGuard cancel;
    if (damage.isWrite && AaMemAdapter_RtTrace_IsEnabled())
        AaMemAdapter_RtTrace_PrintTimestampOfLastValidationCycle();
    const Origin& origin = damage.record.origin;
    char text[255];
    const int length = snprintf(
        text, sizeof text, "%s (user block=%lX, size=%lu, freed by: EU=%X (%s), stack=", damage.headline,
        uintptr_t(damage.user), damage.record.record.size, origin.eu.id, origin.eu.name.data());
    // The last byte of text is held back, so that the closing bracket still fits when the frames
    // use up the room.
    AaMemAdapter_Helpers_MakeBacktraceString(std::span(text).first(sizeof text - 1).subspan(size_t(length)),
                                             origin);
    strcat(text, ")");
    printCallers("freed by", origin);
    print.inf("below dump contains %d bytes before and %d bytes after damaged block", damage.before,
              damage.after);
    AaErrorExceptionRaise(EAaErrorFatality_NonFatal, aaCodeMemCorrupted, damage.bytes.data(),
                          u32(damage.bytes.size()), text, __FILE_NAME__, __LINE__);
}

void Aftermath::carryOut()
{
    // The lists are not cleared, so call this once for an instance. A second call would free the
    // blocks again.
    for (const Damage& damage : damages_)
        raise(damage);
    if (first_.start)
        giveBack(first_);
    for (const Block& block : others_)
        giveBack(block);
}

} // namespace aamemadapter
