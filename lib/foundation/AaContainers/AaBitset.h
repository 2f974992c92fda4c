/* A bit set of fixed length and an array of small values, both on the process heap. */
#ifndef AA_BITSET_H
#define AA_BITSET_H

#include "AaBase.h"

AA_API const u64 AABITSET_ONEMASK64[64];
AA_API const u64 AABITSET_ZEROMASK64[64];
typedef struct AaBitset {
    u32 bits;
    u32 wordShift;
    u64 indexMask;
    const u64* oneMask;
    const u64* zeroMask;
    u64* words;
} AaBitset;
AA_API AaBitset* AaBitsetInit(u32 bits);
AA_API void AaBitsetUninit(AaBitset** set);
AA_API i32 AaBitsetSet(AaBitset* set, u32 bit); /* 0, or -1 if out of range */
AA_API i32 AaBitsetUnSet(AaBitset* set, u32 bit);
AA_API u64 AaBitsetGet(const AaBitset* set, u32 bit); /* non-zero if set; 0xFFFFFFFF if out of range */

/* An array of values from 0 to states - 1 (at most 127 states). Its items are numbered from 1. */
typedef struct AaPackedArray {
    u32 bitsPerItem;
    u32 items;
    u64 size;
    u8* bytes;
    u8 states;
    u8 layout;
} AaPackedArray;
AA_API AaPackedArray* AaPackedArrayInit(u32 states, u32 items);
AA_API i32 AaPackedArraySetState(AaPackedArray* array, u32 item, u8 state); /* 0 or -1 */
AA_API u8 AaPackedArrayGetState(const AaPackedArray* array, u32 item);      /* 255 if out of range */
AA_API void AaPackedArrayDestroy(AaPackedArray** array);
AA_API void MVaBitmapTest(void);

#endif
