/*
 * Writes trace records as text to a file and lets the program xz compress it. Lines collect in a
 * heap buffer that is flushed when the next line might not fit. finish() must come before
 * compress(), because it writes the rest and closes the file. isSound_ carries a failure through
 * all steps: once it is false, further records are dropped and finish() deletes the file.
 */
#include "RawFile.h"
#include "Config.h"

#include <charconv>
#include <cstring>
#include <fcntl.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/wait.h>

namespace aaallocationtrace {
namespace {

constexpr char xzSuffix[] = ".xz";
constexpr u64 usualCompression = 16;
// The 4 stands for two times, the address and the size. A 64-bit number has up to 20 decimal
// digits plus the separator; an address takes up to 2 + 16 + 1 = 19 characters.
constexpr size_t longestNumber = 24, longestLine = (4 + maxCallStackDepth) * longestNumber;

// Uses posix_spawn, because fork would run all fork handlers of the process inside malloc.
void runXz(const char* path)
{
    const char* const arguments[] = {"xz", "-0", path, nullptr};
    pid_t child;
    if (posix_spawnp(&child, arguments[0], nullptr, nullptr, const_cast<char* const*>(arguments), environ) !=
        0)
        return;
    // A signal can interrupt the wait. Without another try, compress() would look for the result
    // before xz is done.
    while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
    }
}

} // namespace

void RawFolder::resetAndCheck()
{
    print.dbg("%s(): quota: %u, usage %lu", __func__, quota, usage.load());
    if (lostBytes())
        print.wrn("%s(): Because of compressedPoolQuota limit %lu bytes are lost.", __func__, lostBytes());
    if (const u32 count = uncompressed.exchange(0))
        print.wrn("%s(): xz did not compress %u trace files.", __func__, count);
    usage = 0;
}

RawFile::RawFile(RawFolder& folder, EPoolType type, u32 poolId)
    : folder_(folder), room_(new (std::nothrow) Room)
{
    if (!room_)
        return;
    timeval now{};
    gettimeofday(&now, nullptr);
    // Leaves room for the suffix that compress() appends in place.
    const size_t limit = sizeof room_->path - strlen(xzSuffix);
    const int length =
        snprintf(room_->path, limit, "%s/%s%s_%u_%lu_%ld_%d.log", folder.nativePath.c_str(), rawPrefix(type),
                 program_invocation_short_name, poolId, now.tv_sec, now.tv_usec, getpid());
    // A negative length turns into a huge size_t, so it fails this test just as a truncated path
    // does.
    if (size_t(length) < limit) // without volumes, files go to /tmp, where another user may have put a link
        file_.reset(open(room_->path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644));
    isSound_ = bool(file_);
}

void RawFile::add(SSingleTraceTimeInfo times, void* pointer, size_t size, std::span<void* const> frames)
{
    if (!isSound_)
        return;
    if (filled_ + longestLine > sizeof room_->lines)
        flush();
    char* end = room_->lines + filled_;
    const auto number = [&](u64 value, int base = 10) {
        end = std::to_chars(end, end + longestNumber, value, base).ptr;
        *end++ = ';';
    };
    const auto address = [&](void* value) {
        end = stpcpy(end, "0x");
        number(uintptr_t(value), 16);
    };
    number(times.allocationTime);
    number(times.deallocationTime);
    address(pointer);
    number(size);
    for (void* frame : frames)
        address(frame);
    // The last field has also written a separator, which now becomes the line end.
    end[-1] = '\n';
    filled_ = size_t(end - room_->lines);
}

void RawFile::flush()
{
    // The write stands first, so filled_ is reset even after an earlier failure, while isSound_
    // can't become true again.
    isSound_ = aaWriteAll(file_.get(), room_->lines, std::exchange(filled_, 0)) && isSound_;
}

bool RawFile::finish()
{
    if (!file_)
        return false;
    flush();
    isSound_ = isSound_ && fsync(file_.get()) == 0 && file_.close();
    if (!isSound_)
        unlink(room_->path);
    return isSound_;
}

void RawFile::compress()
{
    if (!isSound_)
        return;
    runXz(room_->path);
    char* const end = strchr(room_->path, '\0');
    strcpy(end, xzSuffix);
    struct stat status {};
    u64 share = 1;
    // xz replaces the file by one with the suffix. If that is missing, the suffix is cut off again
    // and the original is counted: 160 blocks of 512 bytes count as 81920 / 16 = 5120.
    if (stat(room_->path, &status) != 0) {
        // Without a limit, uncompressed files would fill the RAM disk. Count the size that xz would usually
        // reach.
        share = usualCompression;
        ++folder_.uncompressed;
        *end = '\0';
        stat(room_->path, &status);
    }
    // The size of a deleted file stays in usage, from which lostBytes() gets the loss. Until the
    // next reset, later files are therefore deleted too.
    if ((folder_.usage += u64(status.st_blocks) * S_BLKSIZE / share) > folder_.quota)
        unlink(room_->path);
}

} // namespace aaallocationtrace
