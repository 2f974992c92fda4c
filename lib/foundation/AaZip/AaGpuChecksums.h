/* Checksums calculated step by step, behind one table of operations. A record belongs to one thread. */
#ifndef AA_GPU_CHECKSUMS_H
#define AA_GPU_CHECKSUMS_H

#include "AaBase.h"

typedef struct AaGpuChecksums {
    u32 (*uninit)(u32** state);
    u32 (*update)(u32** state, const void* data, u32 length);
    u32 (*valueGet)(u32** state);
    u32* state;
} AaGpuChecksums;

/* Results: 0 done, 1 NULL record, 3 no memory. */
AA_API u32 AaGpuAdler32Init(AaGpuChecksums* record);
AA_API u32 AaGpuCrc32Init(AaGpuChecksums* record);
AA_API u32 AaGpuChecksumsUpdate(AaGpuChecksums* record, const void* data, u32 length);
AA_API u32 AaGpuChecksumsValueGet(AaGpuChecksums* record);
AA_API u32 AaGpuChecksumsUninit(AaGpuChecksums* record);

/* The functions in the table. */
AA_API u32 AaGpuAdler32Update(u32** state, const void* data, u32 length);
AA_API u32 AaGpuAdler32ValueGet(u32** state);
AA_API u32 AaGpuAdler32Uninit(u32** state);
AA_API u32 AaGpuCrc32Update(u32** state, const void* data, u32 length);
AA_API u32 AaGpuCrc32ValueGet(u32** state);
AA_API u32 AaGpuCrc32Uninit(u32** state);

#endif
