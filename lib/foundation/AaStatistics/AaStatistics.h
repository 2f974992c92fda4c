/* Named counters, durations and histograms of a process. Callers that allocate the same name share one
   object, each through its own handle; the object exists until its last handle is freed. A NULL name gives a
   private object. Results: 0 done, 1 bad argument, 2 read-only copy. Wrong use of a counter also makes a
   non-fatal error report. Listings return the names that begin with a prefix; release each name with
   AaMemUnRef. */
#ifndef AA_STATISTICS_H
#define AA_STATISTICS_H

#include "AaBase.h"
#include "AaGpuLinkedQueue.h"

/* A signed 32-bit counter; counting is one atomic addition. */
typedef struct AaGpuCount AaGpuCount;
AA_API AaGpuCount* AaGpuCountAlloc(const char* name);
AA_API void AaGpuCountFree(AaGpuCount* handle);
AA_API u32 AaGpuCountIncrease(AaGpuCount* handle);
AA_API u32 AaGpuCountReset(AaGpuCount* handle);
AA_API u32 AaGpuCountResetByName(const char* name);
AA_API i32 AaGpuCountGetValue(const AaGpuCount* handle);
AA_API const char* AaGpuCountGetName(const AaGpuCount* handle);
AA_API AaGpuCount* AaGpuCountGetCopy(const char* name);
AA_API void AaGpuCountCopyFree(AaGpuCount* handle);
AA_API u32 AaGpuCountAddAlias(AaGpuCount* handle, const char* alias);
AA_API u32 AaGpuCountGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set); /* returns how many */
AA_API char* AaGpuCountGetNextChildName(AaGpuLinkedQueue* set);                   /* NULL at the end */
AA_API void AaGpuCountFreeChildNameSet(AaGpuLinkedQueue* set);
AA_API void AaGpuCountDump(void); /* prints to the log */

/* Measured durations. Only one thread at a time may use a handle. */
typedef struct AaGpuDur AaGpuDur;
AA_API AaGpuDur* AaGpuDurAlloc(const char* name);
AA_API void AaGpuDurFree(AaGpuDur* handle);
AA_API void AaGpuDurStart(AaGpuDur* handle);
AA_API void AaGpuDurPause(AaGpuDur* handle);
AA_API void AaGpuDurResume(AaGpuDur* handle);
AA_API void AaGpuDurStop(AaGpuDur* handle);
AA_API u64 AaGpuDurGetLastMicros(const AaGpuDur* handle);
AA_API u64 AaGpuDurGetMinMicros(const AaGpuDur* handle);
AA_API u64 AaGpuDurGetMaxMicros(const AaGpuDur* handle);
/* Returns the average so far. From then on, it counts as one measurement. */
AA_API u64 AaGpuDurGetAvgMicros(AaGpuDur* handle);
AA_API u32 AaGpuDurReset(AaGpuDur* handle);
AA_API u32 AaGpuDurResetByName(const char* name);
AA_API const char* AaGpuDurGetName(const AaGpuDur* handle);
AA_API AaGpuDur* AaGpuDurGetCopy(const char* name);
AA_API void AaGpuDurCopyFree(AaGpuDur* handle);
AA_API u32 AaGpuDurGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set);
AA_API char* AaGpuDurGetNextName(AaGpuLinkedQueue* set);
AA_API void AaGpuDurFreeChildNameSet(AaGpuLinkedQueue* set);

/* Counts of values between ascending edges: bin i takes edge i up to but not including edge i + 1. A named
   histogram outlives its last handle. */
typedef struct AaGpuHistogram AaGpuHistogram;
AA_API AaGpuHistogram* AaGpuHistogramAlloc(const char* name, u32 bins);
AA_API void AaGpuHistogramFree(AaGpuHistogram* handle);
AA_API u32 AaGpuHistogramSetRanges(AaGpuHistogram* handle, const u32* edges, u32 count); /* bins + 1 edges */
AA_API u32 AaGpuHistogramSetRangesLinear(AaGpuHistogram* handle, u32 min, u32 max);
AA_API u32 AaGpuHistogramIncrement(AaGpuHistogram* handle, u32 value); /* 1 or 3 if no bin matches */
AA_API u32 AaGpuHistogramGetSize(AaGpuHistogram* handle, u32* bins);
AA_API u32 AaGpuHistogramGetBin(AaGpuHistogram* handle, u32 index, u32* count);
AA_API u32 AaGpuHistogramGetRange(AaGpuHistogram* handle, u32 index, u32* low, u32* high);
AA_API u32 AaGpuHistogramGetMaxVal(AaGpuHistogram* handle, u32* count);
AA_API u32 AaGpuHistogramGetMinVal(AaGpuHistogram* handle, u32* count);
AA_API u32 AaGpuHistogramGetMaxBin(AaGpuHistogram* handle, u32* index);
AA_API u32 AaGpuHistogramGetMinBin(AaGpuHistogram* handle, u32* index);
AA_API u32 AaGpuHistogramGetSum(AaGpuHistogram* handle, u32* sum);
AA_API u32 AaGpuHistogramReset(AaGpuHistogram* handle);
/* Prints to the log if fileName is NULL. In a file, each bin takes 30 bytes: a line of text, padded with
   NULs. */
AA_API void AaGpuHistogramDump(AaGpuHistogram* handle, const char* fileName);
AA_API AaGpuHistogram* AaGpuHistogramGetCopy(const char* name);
AA_API u32 AaGpuHistogramAddAlias(AaGpuHistogram* handle, const char* alias);
AA_API const char* AaGpuHistogramGetName(const AaGpuHistogram* handle);
AA_API u32 AaGpuHistogramGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set);
AA_API char* AaGpuHistogramGetNextChildName(AaGpuLinkedQueue* set);

/* Start and stop, called by the start-up service only. */
AA_API u32 AaGpuCountCeInit(void);
AA_API u32 AaGpuCountEeInit(void);
AA_API u32 AaGpuCountEuInit(void);
AA_API u32 AaGpuCountEuUnInit(void);
AA_API u32 AaGpuCountEeUnInit(void);
AA_API u32 AaGpuCountCeUnInit(void);
AA_API void AaGpuDurCeInit(void);
AA_API void AaGpuDurEeInit(void);
AA_API void AaGpuDurEeUnInit(void);
AA_API void AaGpuDurCeUnInit(void);
AA_API u32 AaGpuHistogramCeInit(void);
AA_API u32 AaGpuHistogramEeInit(void);
AA_API u32 AaGpuHistogramEeUnInit(void);
AA_API u32 AaGpuHistogramCeUnInit(void);
AA_API void AaStatisticsAddShellCommands(void);

#ifdef __cplusplus
#include "AaSysTime.h"
#include <vector>

/* A stopwatch that keeps every measured duration, in nanoseconds. Only one thread at a time may use it. */
class AA_CLASS AaGpuDurNano {
public:
    bool start();
    bool stop();
    u64 getMin() const;
    u64 getMax() const;
    u64 getAvg() const;
    void reset() { differences_.clear(); }
    u64 getTimeFromStart(EAaSysTimeScale scale) const;
    u64 getTime(EAaSysTimeScale scale) const; /* sum of all measurements */

private:
    bool storedAny(const char* caller) const;
    struct timespec start_ = {};
    struct timespec stop_ = {};
    std::vector<u64> differences_;
};
#endif

#endif
