// How full a storage is, and what it takes then. The level rises with puts at the middle and high watermarks
// and at the last kilobyte; it falls with removals, each step some percent below the point where it rose.
#include "AaSeverity.h"
#include "CBipBuffer.h"
#include "ProcessState.h"
#include "SelfPrint.h"
#include "StorageLock.h"

namespace {

// Per domain: the last attempt to lower the level changed it.
u32 lowered[AASYSLOG_DOMAIN_COUNT];

// Without a filter this gives the lowest level, so the notices below are sent as if debug prints
// were let in.
u32 generalInputLevel()
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    return filter ? u32(filter->inputLevel) : u32(Dbg);
}

} // namespace

// Call this after the unlock. The bits are tested one by one, so several reports can come from one
// call.
void aaTellStorageReports(u32 reports, const char* caller)
{
    if (reports & STORAGE_REPORT_PUT_CORRUPTED)
        AaSysLogPrintInternal(Wrn, SYSLOG_OWN_FEATURE, "%s(): EBipoPutCommitRetVal_Corrupted", caller);
    if (reports & STORAGE_REPORT_GET_CORRUPTED)
        AaSysLogPrintInternal(Wrn, SYSLOG_OWN_FEATURE, "%s(): EBipoGetCommitRetVal_Corrupted", caller);
    if (reports & STORAGE_REPORT_INPUT_NOT_CHANGED)
        AaSysLogPrintInternal(Dbg, SYSLOG_OWN_FEATURE, "%s(): Input level hasn't been changed", caller);
}

u32 CSyslogStorage::held() const
{
    return CBipBuffer_HowMuchData(ring + 13);
}
// The ring's bookkeeping starts 13 elements into ring; held() must use the same offset.
u32 CSyslogStorage::capacity() const
{
    return reinterpret_cast<const CBipBuffer*>(ring + 13)->dataSize;
}

// The lock is taken again when lowerLevel() is called under it, which the recursive mutex allows.
// Multiplying in 64 bits matters from about 43 MB held, where a u32 would wrap. An unset ring of
// size 0 gives 0 instead of a division by zero.
u32 CSyslogStorage::fullnessPercent()
{
    StorageLock lock(*this);
    u32 size = capacity();
    return size ? u32(u64(held()) * 100 / size) : 0;
}

// Counts a skipped print as a side effect if the storage is full, so an extra call makes the
// reported count too high.
bool CSyslogStorage::isFull()
{
    if (isFull_ == 0)
        return false;
    skippedPrints += 1;
    return true;
}

// Refuses 5 and above and keeps the old level then. The levels used here are 1 (takes all), 2
// (from Info), 3 (Error and Vip) and 4 (nothing).
bool CSyslogStorage::setLoadLevel(u32 level)
{
    if (level >= 5) {
        selfPrint(Wrn, "%s invalid bufferLoadLevel=%d", "CSyslogStorage_SetBufferLoadLevel", level);
        return false;
    }
    loadLevel = level;
    return true;
}

// The level climbs 1, 2, 3, 4 without leaving out a step, since each case asks for the level just
// below. The fullness follows the crossings whatever the level is.
u32 CSyslogStorage::levelAfterPut(u32 commitResult)
{
    switch (commitResult) {
    case 0:
        // Checked at puts that cross no watermark, and only at level 3. With 100000 bytes of
        // capacity, 98977 held leave 1023 and raise the level, while 98976 leave 1024 and do not.
        if (loadLevel == 3 && capacity() - held() < 1024) {
            loadLevel = 4;
            notice(Vip, "QOX/AaSysLog, AaSyslog buffer %d (%s) is full, all prints will be dropped.",
                   domainId, domainName);
        }
        break;
    case 1:
        fullness = SYSLOG_FULLNESS_HIGH;
        if (loadLevel == 1) {
            loadLevel = 2;
            // Level 2 refuses only debug prints, so the notice matters only while the input level
            // lets these in.
            if (generalInputLevel() == 1)
                notice(Wrn,
                       "QOX/AaSysLog, AaSyslog buffer %d (%s) reached LoadLevel2, Info, Warning, Error and "
                       "Vip logs "
                       "will be accepted.",
                       domainId, domainName);
        }
        break;
    case 2:
        fullness = SYSLOG_FULLNESS_MIDDLE;
        break;
    case 3:
        return STORAGE_REPORT_PUT_CORRUPTED;
    case 4:
        if (loadLevel == 2) {
            loadLevel = 3;
            if (generalInputLevel() < 4)
                notice(Wrn,
                       "QOX/AaSysLog, AaSyslog buffer %d (%s) reached LoadLevel3, Error and Vip logs will be "
                       "accepted.",
                       domainId, domainName);
        }
        break;
    }
    return 0;
}

u32 CSyslogStorage::levelAfterRemove(u32 releaseResult)
{
    // Remembers the last attempt between calls, for each domain apart.
    u32& changed = lowered[domainId];
    switch (releaseResult) {
    case 0:
        // Repeats an attempt that changed nothing, because the data may have been too close to the
        // limit then. Once an attempt has worked, removals without a crossing skip the lock and
        // the calculation, except at level 4, where prints are being dropped.
        if (!changed || loadLevel == 4)
            changed = lowerLevel();
        break;
    case 1:
        fullness = SYSLOG_FULLNESS_MIDDLE;
        changed = lowerLevel();
        break;
    case 2:
        fullness = SYSLOG_FULLNESS_LOW;
        break;
    case 3:
        return STORAGE_REPORT_GET_CORRUPTED;
    case 4:
        changed = lowerLevel();
        break;
    }
    return 0;
}

// Sorts the fill into three bands and returns true only if the level changed. The caller keeps
// this result to decide whether to try again.
bool CSyslogStorage::lowerLevel()
{
    const ProcessState& limits = aaSyslogProcess;
    u32 percent = fullnessPercent();
    u32 level = loadLevel;
    // Adding the margin to the percentage avoids a subtraction that could fall below zero. With a
    // margin of 10 and a watermark of 50, 39 percent leads to level 1 and 40 does not.
    if (percent + limits.thresholds[0] < limits.highWatermark) {
        if (level == 1)
            return false;
        loadLevel = 1;
        if (generalInputLevel() == 1)
            notice(Inf,
                   "QOX/AaSysLog, AaSyslog buffer %d (%s) dropped to LoadLevel1, Debug, Info, Warning, Error "
                   "and Vip "
                   "logs will be accepted.",
                   domainId, domainName);
        return true;
    }
    // In the top band only level 4 can fall, and only to 3. If the last margin is 5, this happens
    // at 94 percent, while at 95 it stays.
    if (percent + limits.thresholds[1] >= limits.extraHighWatermark) {
        if (level != 4 || percent + limits.thresholds[2] >= 100)
            return false;
        loadLevel = 3;
        if (generalInputLevel() < 6)
            notice(Wrn,
                   "QOX/AaSysLog, AaSyslog buffer %d (%s) dropped to LoadLevel3, Error and Vip logs will be "
                   "accepted.",
                   domainId, domainName);
        reportSkipped();
        return true;
    }
    // In the middle band level 4 can fall straight to 2, passing over 3. Levels 1 and 2 stay, as a
    // removal must never raise the level.
    if (level != 3 && level != 4)
        return false;
    loadLevel = 2;
    if (generalInputLevel() < 4)
        notice(Inf,
               "QOX/AaSysLog, AaSyslog buffer %d (%s) dropped to LoadLevel2, Info, Warning, Error and Vip "
               "logs will "
               "be accepted.",
               domainId, domainName);
    return true;
}

void CSyslogStorage::reportSkipped()
{
    if (isFull_ == 0)
        return;
    isFull_ = 0;
    // Copied before the reset, so that the notice can still tell the number while the next count
    // starts at 0.
    u32 skipped = skippedPrints;
    skippedPrints = 0;
    notice(Vip, "QOX/AaSysLog, CSyslogStorage_RemoveNext() Buffer(%d) is full, Skipped prints count=%d !!!",
           domainId, skipped);
}

// Returns true only if the input level was changed. Levels outside 1 to 3 stay, because Err would
// not reduce them or they have no valid value to reduce.
bool CSyslogStorage::reduceInput()
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    u32 level = generalInputLevel();
    // Stored before the checks, so restoreInput() has a level to write back even if this returns
    // false.
    savedInputLevel = level;
    if (!filter || level < 1 || level > 3)
        return false;
    filter->inputLevel = Err;
    return true;
}

u32 CSyslogStorage::restoreInput()
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    // 0 stands for nothing saved. With no filter the saved level is kept, so a later call can
    // still restore it.
    if (savedInputLevel == 0 || !filter)
        return STORAGE_REPORT_INPUT_NOT_CHANGED;
    filter->inputLevel = savedInputLevel;
    savedInputLevel = 0;
    return 0;
}
