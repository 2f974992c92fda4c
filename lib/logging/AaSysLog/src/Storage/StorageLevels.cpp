// How full a storage is, and which prints it then takes. The load level rises when puts cross the middle and
// high watermarks and when they reach the last kilobyte. It falls when prints are removed, each step some
// percent below the point where it rose.
#include "AaSeverity.h"
#include "CBipBuffer.h"
#include "Node/ProcessState.h"
#include "SelfPrint.h"
#include "StorageLock.h"

namespace {

// Per domain: 1 if the last attempt to lower the level changed it.
u32 lowered[AASYSLOG_DOMAIN_COUNT];

} // namespace

// Each report is one bit, so a single call can print several of them, and 0 prints nothing.
void aaPrintStorageReports(u32 reports, const char* caller)
{
    if (reports & storageReportPutCorrupted)
        AaSysLogPrintInternal(Wrn, ownFeature, "%s(): EBipoPutCommitRetVal_Corrupted", caller);
    if (reports & storageReportGetCorrupted)
        AaSysLogPrintInternal(Wrn, ownFeature, "%s(): EBipoGetCommitRetVal_Corrupted", caller);
    if (reports & storageReportInputNotChanged)
        AaSysLogPrintInternal(Dbg, ownFeature, "%s(): Input level hasn't been changed", caller);
}

u32 CSyslogStorage::held() const
{
    return CBipBuffer_HowMuchData(&RingHead::of(ring).bytes);
}
u32 CSyslogStorage::capacity() const
{
    return RingHead::of(ring).bytes.dataSize;
}

// Takes the lock itself, although lowerLevel() may run with it held already; this works because
// the mutex is recursive. The product needs 64 bits: 50,000,000 bytes held times 100 is
// 5,000,000,000, more than a u32 can hold. A ring of size 0 counts as empty.
u32 CSyslogStorage::fullnessPercent()
{
    StorageLock lock(*this);
    u32 size = capacity();
    return size ? u32(u64(held()) * 100 / size) : 0;
}

// Not a plain query: a call on a full storage counts one skipped print, so ask once per print.
// reportSkipped() tells the count and clears it.
bool CSyslogStorage::isFull()
{
    if (isFull_ == 0)
        return false;
    skippedPrints += 1;
    return true;
}

// Puts the notice into this same storage, so the caller must hold the lock. The result of that put
// is dropped, so a notice cannot move the load level in turn.
void CSyslogStorage::tellLevel(u32 severity, const char* what)
{
    logInternalUnsafe(severity, "QOX/AaSysLog, AaSyslog buffer %d (%s) %s", domainId, domainName, what);
}

// Raises the level one step at a time, and only from the level just below. A result without a case
// here, such as ringHasNoRoom, changes nothing.
u32 CSyslogStorage::levelAfterPut(u32 commitResult)
{
    switch (commitResult) {
    case ringCrossedNone:
        // With a capacity of 65536 and 64600 bytes held, 936 are free, so the storage stops taking
        // prints.
        if (loadLevel == loadTakesErrors && capacity() - held() < 1024) {
            loadLevel = loadTakesNothing;
            tellLevel(Vip, "is full, all prints will be dropped.");
        }
        break;
    case ringCrossedMiddle:
        if (loadLevel == loadTakesAll) {
            loadLevel = loadTakesInfo;
            // This step shuts out debug prints only, so it is not worth a notice if the input
            // level already keeps them out.
            if (AaSysLogGetInputLevel() == Dbg)
                tellLevel(Wrn, "reached LoadLevel2, Info, Warning, Error and Vip logs will be accepted.");
        }
        break;
    case ringDamaged:
        return storageReportPutCorrupted;
    case ringCrossedHigh:
        if (loadLevel == loadTakesInfo) {
            loadLevel = loadTakesErrors;
            if (AaSysLogGetInputLevel() < Err)
                tellLevel(Wrn, "reached LoadLevel3, Error and Vip logs will be accepted.");
        }
        break;
    }
    return 0;
}

u32 CSyslogStorage::levelAfterRemove(u32 releaseResult)
{
    u32& changed = lowered[domainId];
    switch (releaseResult) {
    case ringCrossedNone:
        // At the crossing itself the fill may not yet be far enough below the limit, so later
        // removals try again until an attempt succeeds. After that, the next attempt waits for a
        // crossing, unless the level is loadTakesNothing.
        if (!changed || loadLevel == loadTakesNothing)
            changed = lowerLevel();
        break;
    case ringCrossedMiddle:
        fullness = fullnessMiddle;
        changed = lowerLevel();
        break;
    case ringCrossedLow:
        fullness = fullnessLow;
        break;
    case ringDamaged:
        return storageReportGetCorrupted;
    case ringCrossedHigh:
        changed = lowerLevel();
        break;
    }
    return 0;
}

bool CSyslogStorage::lowerLevel()
{
    const ProcessState& limits = aaSyslogProcess;
    u32 percent = fullnessPercent();
    u32 level = loadLevel;
    // The margin keeps the level from swinging around the watermark. With a margin of 5 and a
    // watermark of 50, 44 percent lowers the level and 45 does not.
    if (percent + limits.thresholds[0] < limits.highWatermark) {
        if (level == loadTakesAll)
            return false;
        loadLevel = loadTakesAll;
        if (AaSysLogGetInputLevel() == Dbg)
            tellLevel(Inf,
                      "dropped to LoadLevel1, Debug, Info, Warning, Error and Vip logs will be accepted.");
        return true;
    }
    // Still near the top, where the one possible step is from loadTakesNothing to loadTakesErrors.
    // With a last margin of 3 it happens at 96 percent, but not at 97.
    if (percent + limits.thresholds[1] >= limits.extraHighWatermark) {
        if (level != loadTakesNothing || percent + limits.thresholds[2] >= 100)
            return false;
        loadLevel = loadTakesErrors;
        if (AaSysLogGetInputLevel() < EAaSysLogSeverityLevel_Off)
            tellLevel(Wrn, "dropped to LoadLevel3, Error and Vip logs will be accepted.");
        reportSkipped();
        return true;
    }
    if (level != loadTakesErrors && level != loadTakesNothing)
        return false;
    loadLevel = loadTakesInfo;
    if (AaSysLogGetInputLevel() < Err)
        tellLevel(Inf, "dropped to LoadLevel2, Info, Warning, Error and Vip logs will be accepted.");
    return true;
}

void CSyslogStorage::reportSkipped()
{
    if (isFull_ == 0)
        return;
    // Cleared before the notice is put: if that put finds no room, it sets the flag again, and
    // clearing it afterwards would lose this.
    isFull_ = 0;
    u32 skipped = skippedPrints;
    skippedPrints = 0;
    logInternalUnsafe(
        Vip, "QOX/AaSysLog, CSyslogStorage_RemoveNext() Buffer(%d) is full, Skipped prints count=%d !!!",
        domainId, skipped);
}

bool CSyslogStorage::reduceInput()
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    u32 level = AaSysLogGetInputLevel();
    // Saved even if nothing is reduced below; restoreInput() then writes this level back all the
    // same.
    savedInputLevel = level;
    if (!filter || level < Dbg || level > Wrn)
        return false;
    filter->inputLevel = Err;
    return true;
}

u32 CSyslogStorage::restoreInput()
{
    CSyslogFilter* filter = aaSyslogProcess.filter.load(std::memory_order_acquire);
    if (savedInputLevel == 0 || !filter)
        return storageReportInputNotChanged;
    if (filter->frozenInputLevel != 0) // otherwise the end of the freeze would restore the reduced level
        filter->frozenInputLevel = savedInputLevel;
    else
        filter->inputLevel = savedInputLevel;
    // Zero means that nothing is saved, so a second call leaves the filter alone and reports this.
    savedInputLevel = 0;
    return 0;
}
