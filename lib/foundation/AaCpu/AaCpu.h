/* CPU primitives: atomic words, spin lock, byte order, clock ticks, affinity, kernel trace marks. */
#ifndef AA_CPU_H
#define AA_CPU_H

#include "AaBase.h"
#include <stdio.h>

/* The 32-bit atomics are inlined and also exported as functions, which Cpu32.cpp emits. */
#ifndef AA_CPU_INLINE
#define AA_CPU_INLINE extern inline __attribute__((gnu_inline, always_inline))
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* Atomic words: aligned 32-bit integers, also in memory shared between processes. All operations are
   sequentially consistent; additions wrap around. */

AA_CPU_INLINE void AaCpuAtomicSet32(i32* p, i32 value)
{
    __atomic_store_n(p, value, __ATOMIC_SEQ_CST);
}

AA_CPU_INLINE i32 AaCpuAtomicRead32(const i32* p)
{
    return __atomic_load_n(p, __ATOMIC_SEQ_CST);
}

/* Returns the new value. */
AA_CPU_INLINE i32 AaCpuAtomicAdd32(i32* p, i32 delta)
{
    return __atomic_add_fetch(p, delta, __ATOMIC_SEQ_CST);
}

AA_CPU_INLINE i32 AaCpuAtomicSub32(i32* p, i32 delta)
{
    return __atomic_sub_fetch(p, delta, __ATOMIC_SEQ_CST);
}

AA_CPU_INLINE i32 AaCpuAtomicInc32(i32* p)
{
    return __atomic_add_fetch(p, 1, __ATOMIC_SEQ_CST);
}

AA_CPU_INLINE i32 AaCpuAtomicDec32(i32* p)
{
    return __atomic_sub_fetch(p, 1, __ATOMIC_SEQ_CST);
}

/* Stores value if the word equals expected. Returns the value found. */
AA_CPU_INLINE i32 AaCpuAtomicCmpSwap32(i32* p, i32 expected, i32 value)
{
    __atomic_compare_exchange_n(p, &expected, value, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    return expected;
}

/* Adds if the word equals expected. Returns the new value, or expected if the word differed. */
AA_CPU_INLINE i32 AaCpuAtomicAddIf32(i32* p, i32 expected, i32 delta)
{
    i32 sum = (i32)((u32)expected + (u32)delta);
    i32 found = expected;
    return __atomic_compare_exchange_n(p, &found, sum, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST) ? sum
                                                                                              : expected;
}

/* Adds unless the word equals unless. Returns the previous value. */
AA_CPU_INLINE i32 AaCpuAtomicAddUnless32(i32* p, i32 unless, i32 delta)
{
    i32 found = __atomic_load_n(p, __ATOMIC_SEQ_CST);
    while (found != unless && !__atomic_compare_exchange_n(p, &found, (i32)((u32)found + (u32)delta), 1,
                                                           __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST)) {
    }
    return found;
}

/* Returns the previous value; 0 means unchanged. */
AA_CPU_INLINE i32 AaCpuAtomicIncNotZero32(i32* p)
{
    return AaCpuAtomicAddUnless32(p, 0, 1);
}

AA_CPU_INLINE i32 AaCpuAtomicDecNotZero32(i32* p)
{
    return AaCpuAtomicAddUnless32(p, 0, -1);
}

/* Adds if the word is greater than floor. Returns the previous value, or floor if nothing was added. */
AA_CPU_INLINE i32 AaCpuAtomicAddGreater32(i32* p, i32 floor, i32 delta)
{
    i32 found = __atomic_load_n(p, __ATOMIC_SEQ_CST);
    while (found > floor) {
        if (__atomic_compare_exchange_n(p, &found, (i32)((u32)found + (u32)delta), 1, __ATOMIC_SEQ_CST,
                                        __ATOMIC_SEQ_CST))
            return found;
    }
    return floor;
}

AA_CPU_INLINE i32 AaCpuAtomicDecGreater32(i32* p, i32 floor, i32 delta)
{
    return AaCpuAtomicAddGreater32(p, floor, (i32)(0u - (u32)delta));
}

#ifdef __cplusplus
}
#endif

/* Returns the previous value. Use this function, the spin lock and the 64-bit values only among the threads
   of one process. */
AA_API i32 AaCpuAtomicSwap32(i32* p, i32 value);

/* Must be initialised, because a zeroed spin lock is locked. */
typedef struct SAaCpuSpinLock {
    u32 state; /* 1 free, 0 held */
    u32 spinLimit;
    u32 yieldLimit;
} SAaCpuSpinLock;
AA_API void AaCpuSpinLockInit(SAaCpuSpinLock* lock);
AA_API u32 AaCpuSpinLockTryLock(SAaCpuSpinLock* lock); /* 1 acquired, 0 busy */
AA_API void AaCpuSpinLockLock(SAaCpuSpinLock* lock);
AA_API u32 AaCpuSpinLockUnlock(SAaCpuSpinLock* lock);
AA_API u32 AaCpuSpinLockGet(const SAaCpuSpinLock* lock); /* 1 free, 0 held */

typedef struct SAaCpuAtomic64 {
    SAaCpuSpinLock lock; /* must be initialised */
    i64 value;
} SAaCpuAtomic64;
AA_API void AaCpuAtomicSet64(SAaCpuAtomic64* atomic, i64 value);
AA_API i64 AaCpuAtomicRead64(SAaCpuAtomic64* atomic);
AA_API i64 AaCpuAtomicAdd64(SAaCpuAtomic64* atomic, i64 delta);
AA_API i64 AaCpuAtomicSub64(SAaCpuAtomic64* atomic, i64 delta);
AA_API i64 AaCpuAtomicInc64(SAaCpuAtomic64* atomic);
AA_API i64 AaCpuAtomicDec64(SAaCpuAtomic64* atomic);
AA_API i64 AaCpuAtomicCmpSwap64(SAaCpuAtomic64* atomic, i64 expected, i64 value); /* the value found */

/* 1 on a big-endian machine, -1 on a little-endian one. */
AA_API i32 AaCpuBitGetByteOrder(void);
/* Reverse the bytes of one value, or of each of count values, in place. */
AA_API void AaCpuBitSwapByteOrder16(u16* value);
AA_API void AaCpuBitSwapByteOrder32(u32* value);
AA_API void AaCpuBitSwapByteOrder64(u64* value);
AA_API void AaCpuBitSwapMultiByteOrder16(u16* values, u32 count);
AA_API void AaCpuBitSwapMultiByteOrder32(u32* values, u32 count);
AA_API void AaCpuBitSwapMultiByteOrder64(u64* values, u32 count);
AA_API u32 AaCpuBitCopySwapByteOrder32(const u32* value);
AA_API void AaCpuBitCopySwapMultiByteOrder32(const u32* source, u32* target, u32 count);

/* Nanoseconds of the raw monotonic clock. */
AA_API u64 AaCpuTimeBaseGet(void);
AA_API i32 AaCpuYield(void);

/* CPU affinity of the thread or process with this id, or of the caller for 0. Bit i of a mask is CPU i. */
AA_API u32 AaCpuAffinityGetCoreMask(u32 id);
AA_API i32 AaCpuAffinitySetCoreMask(u32 id, u32 mask); /* 0 or -1 */
AA_API u32 AaCpuAffinityGetCoreCount(u32 id);
AA_API u32 AaCpuAffinityGetOwnEeCoreCount(void);
AA_API u32 AaCpuAffinityGetAvailableCoreCount(void);

/* Write marks into the kernel's trace buffer, and copy that buffer into files of a folder. */
AA_API i32 AaCpuKernelTraceMarkerOpen(void);
AA_API i32 AaCpuKernelTraceMark(const char* format, ...) AA_PRINTF(1, 2);
AA_API i32 AaCpuKernelTraceFlushCoreSpecificsToFiles(const char* folder);
AA_API i32 AaCpuCopyFile(const char* source, const char* target);
AA_API i32 AaCpuCopyData(FILE* source, FILE* target);

#endif
