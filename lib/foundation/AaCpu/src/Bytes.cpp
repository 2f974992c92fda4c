/*
 * Changes the byte order of integers, in place or into a second array, and tells the byte order of
 * the host. The in-place functions share one template loop, where the pointer type selects the
 * width and a single value is an array of one.
 */
#include "AaCpu.h"
#include "AaWire.h"

template <class T>
static void swapAll(T* values, u32 count)
{
    for (u32 i = 0; i < count; ++i)
        values[i] = aaSwap(values[i]);
}

i32 AaCpuBitGetByteOrder(void)
{
    return aaHostIsBigEndian ? 1 : -1;
}

void AaCpuBitSwapByteOrder16(u16* value)
{
    swapAll(value, 1);
}
void AaCpuBitSwapByteOrder32(u32* value)
{
    swapAll(value, 1);
}
void AaCpuBitSwapByteOrder64(u64* value)
{
    swapAll(value, 1);
}
void AaCpuBitSwapMultiByteOrder16(u16* values, u32 count)
{
    swapAll(values, count);
}
void AaCpuBitSwapMultiByteOrder32(u32* values, u32 count)
{
    swapAll(values, count);
}
void AaCpuBitSwapMultiByteOrder64(u64* values, u32 count)
{
    swapAll(values, count);
}

u32 AaCpuBitCopySwapByteOrder32(const u32* value)
{
    return aaSwap(*value);
}

// Does nothing if a pointer is null. Source and target may be the same array, since each element
// is read before its own slot is written.
void AaCpuBitCopySwapMultiByteOrder32(const u32* source, u32* target, u32 count)
{
    if (source == nullptr || target == nullptr)
        return;
    for (u32 i = 0; i < count; ++i)
        target[i] = aaSwap(source[i]);
}
