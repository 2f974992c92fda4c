#include "AaDescriptor.h"
#include "AaStartupMode.h"
#include "AaSysTimeCdma.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include "AaSysTimeState.h"
#include <fcntl.h>
#include <sys/mman.h>

namespace {

constexpr char modeFile[] = "/run/AaCdmaTimeMode";
constexpr int modeFileSize = sizeof(u32);
constexpr u32 modeCount = 2;
constexpr u32 done = EAaSysTimeRetVal_NoError, failed = EAaSysTimeRetVal_Error;

std::mutex AaCDMATimeFileMutex; // guards the next two
std::atomic<u32>* shmptr;
bool isWritable;

SAaSysTimeSyncBlock* syncBlock(const char* function)
{
    if (!aaSysTimeShared.sync)
        print.inf("%s: AaSysTime not initialized", function);
    return aaSysTimeShared.sync;
}

u32 fileFailed(const char* function, const char* call)
{
    print.err("%s OUT FAILED in %s errno=%d fileName=%s fileSize=%d", function, call, errno, modeFile,
              modeFileSize);
    return failed;
}

u32 unmap(const char* function)
{
    if (shmptr && munmap(shmptr, modeFileSize) != 0)
        return fileFailed(function, "munmap");
    shmptr = nullptr;
    return done;
}

u32 map(bool readOnly)
{
    constexpr auto* function = "AaCdmaTimeFileMap_paramReadOnly";
    AaDescriptor file(open(modeFile, (readOnly ? O_RDONLY : O_RDWR) | O_CLOEXEC));
    if (!file)
        return fileFailed(function, "open");
    void* mapping = MAP_FAILED;
    // Another process may still be creating the file. Reading a mapping beyond its end would kill the
    // process.
    if (lseek(file.get(), 0, SEEK_END) < modeFileSize)
        errno = ENODATA;
    else
        mapping =
            mmap(nullptr, modeFileSize, PROT_READ | (readOnly ? 0 : PROT_WRITE), MAP_SHARED, file.get(), 0);
    if (mapping == MAP_FAILED) {
        print.err("%s OUT FAILED in mmap errno=%d fileSize=%d fd=%d", function, errno, modeFileSize,
                  file.get());
        return failed;
    }
    unmap(function);
    shmptr = static_cast<std::atomic<u32>*>(mapping);
    isWritable = !readOnly;
    if (file.close())
        return done;
    fileFailed(function, "close");
    unmap(function);
    return failed;
}

bool isTooLate(const char* function)
{
    if (shmptr || !aaSysTimeIsStopping())
        return false;
    print.wrn("%s: shm not mapped, shutdown in progress", function);
    return true;
}

} // namespace

u32 AaCdmaTimeOffset(const SAaTime* utc, u64 utcValidAtBcn)
{
    using Long = unsigned long long;
    SAaSysTimeSyncBlock* sync = syncBlock(__func__);
    if (!sync)
        return failed;
    if (!utc) {
        print.wrn("%s: NULL Pointer as utcPtr!", __func__);
        return EAaSysTimeRetVal_InvalidParameter;
    }
    print.inf("%s: utc=%d.%d.%d %02d:%02d:%02d.%03d, utcValidAtBcn=0x%llx", __func__, utc->day, utc->month,
              utc->year, utc->hour, utc->minute, utc->second, utc->millisecond, Long(utcValidAtBcn));
    const i64 seconds = aaUnixSeconds(*utc);
    if (seconds <= 0) {
        print.wrn("%s: timegm returned ERROR!", __func__);
        return failed;
    }
    print.inf("%s: seconds since UNIX Epoch: %d", __func__, int(seconds));
    const u32 gpsSeconds = u32(seconds - aaGpsEpoch);
    print.inf("%s: seconds since GPS Epoch: %ld", __func__, long(gpsSeconds));
    const u64 cdmaTime = u64(gpsSeconds) * 100 + utc->millisecond / 10;
    print.inf("%s: CDMA Time (frames since GPS Epoch): 0x%llx", __func__, Long(cdmaTime));
    const u64 offset = cdmaTime - (utcValidAtBcn >> 24);
    sync->cdmaTimeOffset = offset;
    print.inf("%s: cdmaTimeOffset (offset cdmaTime - utcValidAtBcn): 0x%llx", __func__, Long(offset));
    sync->cdmaTimeInvalid = 0;
    print.inf("%s: cdmaTimeInvalid = %s", __func__, "FALSE");
    return done;
}

u32 AaCdmaTimeInvalid(void)
{
    print.inf("%s: function called", __func__);
    SAaSysTimeSyncBlock* sync = syncBlock(__func__);
    if (!sync)
        return failed;
    sync->cdmaTimeInvalid = 1;
    print.inf("%s: cdmaTimeInvalid = TRUE", __func__);
    return done;
}

u32 AaCdmaTimePpsTimingOffset(u32 offset)
{
    SAaSysTimeSyncBlock* sync = syncBlock(__func__);
    if (!sync)
        return failed;
    sync->ppsTimingOffset = offset;
    return done;
}

u32 AaCdmaSyncModeSet(u32 mode)
{
    if (mode >= modeCount) {
        print.wrn("%s: parameter out of range", __func__);
        return failed;
    }
    SAaSysTimeSyncBlock* sync = syncBlock(__func__);
    if (!sync)
        return failed;
    if (!AaStartupRatModeEnabled()) {
        const AaMutexLock lock(AaCDMATimeFileMutex);
        if (isTooLate(__func__))
            return done;
        if (!(shmptr && isWritable) && map(false) != done)
            return failed;
        *shmptr = mode;
    }
    sync->cdmaSyncMode = mode;
    return done;
}

u32 AaCdmaSyncModeGet(void)
{
    if (!AaStartupRatModeEnabled()) {
        const SAaSysTimeSyncBlock* sync = syncBlock(__func__);
        return sync ? sync->cdmaSyncMode.load() : 0;
    }
    const AaMutexLock lock(AaCDMATimeFileMutex);
    if (isTooLate(__func__))
        return 0;
    if (!shmptr && map(true) != done) {
        print.err("%s: shm not mapped", __func__);
        return 0;
    }
    if (const u32 mode = *shmptr; mode < modeCount)
        return mode;
    print.err("%s: invalid value in shm", __func__);
    return 0;
}

u32 AaCdmaTimeFileCreate(void)
{
    AaDescriptor file(open(modeFile, O_RDWR | O_CREAT | O_CLOEXEC, 0770));
    if (!file)
        return fileFailed(__func__, "open");
    if (const int status = posix_fallocate(file.get(), 0, modeFileSize)) {
        print.err("%s OUT FAILED in posix_fallocate status=%d fileName=%s fileSize=%d", __func__, status,
                  modeFile, modeFileSize);
        if (unlink(modeFile) != 0)
            print.err("%s: removing file=%s failed, errno=%d", __func__, modeFile, errno);
        return failed;
    }
    return file.close() ? done : fileFailed(__func__, "close");
}

u32 AaCdmaTimeFileMap_paramReadOnly(u32 readOnly)
{
    const AaMutexLock lock(AaCDMATimeFileMutex);
    return map(readOnly == 1);
}

u32 AaCdmaTimeFileUnmap(void)
{
    const AaMutexLock lock(AaCDMATimeFileMutex);
    return unmap(__func__);
}
