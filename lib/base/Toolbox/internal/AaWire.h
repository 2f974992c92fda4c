// Reads and writes data exchanged with the outside: big-endian fields, and lengths that must be checked.
#pragma once
#include "AaBase.h"
#include <bit>
#include <cstring>

constexpr bool aaHostIsBigEndian = std::endian::native == std::endian::big;

constexpr u16 aaSwap(u16 v)
{
    return __builtin_bswap16(v);
}
constexpr u32 aaSwap(u32 v)
{
    return __builtin_bswap32(v);
}
constexpr u64 aaSwap(u64 v)
{
    return __builtin_bswap64(v);
}

// Converts between host order and big-endian.
template <class T>
constexpr T aaBig(T v)
{
    return aaHostIsBigEndian ? v : aaSwap(v);
}
template <class T>
constexpr T aaLittle(T v)
{
    return aaHostIsBigEndian ? aaSwap(v) : v;
}

// Load and store unaligned fields, in host order or big-endian.
template <class T>
T aaLoad(const void* p)
{
    T v;
    std::memcpy(&v, p, sizeof v);
    return v;
}
template <class T>
void aaStore(void* p, T v)
{
    std::memcpy(p, &v, sizeof v);
}
template <class T>
T aaLoadBig(const void* p)
{
    return aaBig(aaLoad<T>(p));
}
template <class T>
void aaStoreBig(void* p, T v)
{
    aaStore(p, aaBig(v));
}

// True when head bytes and count records of recordSize bytes lie within length.
constexpr bool aaFits(u64 length, u64 head, u64 recordSize = 0, u64 count = 0)
{
    return head <= length && (recordSize == 0 || count <= (length - head) / recordSize);
}

// Length of a text in a field of size bytes that may lack its NUL.
inline size_t aaTextLength(const void* field, size_t size)
{
    return strnlen(static_cast<const char*>(field), size);
}
// Copies as much of the text as fits, and always terminates it.
inline void aaCopyText(char* field, size_t size, const char* text)
{
    const size_t length = strnlen(text, size - 1);
    std::memcpy(field, text, length);
    field[length] = '\0';
}
template <size_t N>
void aaCopyText(char (&field)[N], const char* text)
{
    aaCopyText(field, N, text);
}
inline bool aaTextEnds(const void* field, size_t size)
{
    return aaTextLength(field, size) < size;
}
