/* Compresses and decompresses memory in one call, behind one table of operations. A record belongs to one
   thread and is used for one direction only. */
#ifndef AA_GPU_COMPRESSIONS_H
#define AA_GPU_COMPRESSIONS_H

#include "AaBase.h"

typedef enum EAaGpuCompressionsLevel {
    EAaGpuCompressionsLevel_Store = 0,
    EAaGpuCompressionsLevel_Default = 1,
    EAaGpuCompressionsLevel_Best = 2,
    EAaGpuCompressionsLevel_Fastest = 3
} EAaGpuCompressionsLevel;

typedef void* (*TAaGpuCompressionsAllocator)(void* context, u32 size);
typedef void (*TAaGpuCompressionsUnallocator)(void* context, void* memory);
typedef u32 (*TAaGpuCompressionsSizeGet)(void* context, void* memory);

typedef struct AaGpuCompressionsState {
    u32 direction; /* 0 unused, 1 compresses, 2 decompresses */
    u32 level;     /* EAaGpuCompressionsLevel */
    u32 chunkSize; /* step by which the output buffer grows */
    u32 trim;      /* 1: cut the result block to its length */
    u32 phase;     /* 1 initialised, 2 used, 3 released */
    void* stream;
    TAaGpuCompressionsAllocator allocator;
    TAaGpuCompressionsUnallocator unallocator;
    TAaGpuCompressionsSizeGet sizeGet;
    void* context;
} AaGpuCompressionsState;

/* Results: 0 done, 1 failed or damaged input, 2 bad record or level, 3 wrong direction or phase, 4 no memory,
   5 other zlib version. Only result 0 gives an output, in a block of the record's allocator. */
typedef struct AaGpuCompressions {
    u32 (*uninit)(AaGpuCompressionsState* state);
    u32 (*compress)(AaGpuCompressionsState* state, const void* input, u32 length, void** output,
                    u32* outputLength);
    u32 (*decompress)(AaGpuCompressionsState* state, const void* input, u32 length, void** output,
                      u32* outputLength);
    AaGpuCompressionsState state;
} AaGpuCompressions;

/* If the operations are NULL, memory comes from pool 0. */
AA_API u32 AaGpuZlibInit(AaGpuCompressions* record, TAaGpuCompressionsAllocator allocator,
                         TAaGpuCompressionsUnallocator unallocator, TAaGpuCompressionsSizeGet sizeGet,
                         void* context);
AA_API u32 AaGpuCompressionsCompress(AaGpuCompressions* record, const void* input, u32 length, void** output,
                                     u32* outputLength);
AA_API u32 AaGpuCompressionsDecompress(AaGpuCompressions* record, const void* input, u32 length,
                                       void** output, u32* outputLength);
AA_API u32 AaGpuCompressionsUninit(AaGpuCompressions* record);

AA_API void* AaGpuCompressionsAllocator(void* context, u32 size);
AA_API void AaGpuCompressionsUnallocator(void* context, void* memory);
AA_API u32 AaGpuCompressionsSizeGet(void* context, void* memory);
AA_API u32 AaGpuZlibCompress(AaGpuCompressionsState* state, const void* input, u32 length, void** output,
                             u32* outputLength);
AA_API u32 AaGpuZlibDecompress(AaGpuCompressionsState* state, const void* input, u32 length, void** output,
                               u32* outputLength);
AA_API u32 AaGpuZlibUninit(AaGpuCompressionsState* state);

#endif
