/* The types and marks that all headers of the library use. Usable from C and C++. */
#ifndef AA_BASE_H
#define AA_BASE_H

#include <stddef.h>
#include <stdint.h>

typedef uint8_t u8;
typedef uint16_t u16;
typedef uint32_t u32;
typedef uint64_t u64;
typedef int8_t i8;
typedef int16_t i16;
typedef int32_t i32;
typedef int64_t i64;

#define GLO_NULL 0
#define GLO_FALSE 0
#define GLO_TRUE 1

/* AA_API marks an exported function or variable, AA_CLASS an exported class, AA_DEFAULT a default argument
   that C callers have to write out. Functions take enumeration values as u32, so that C++ callers can pass a
   received number without a cast. */
#ifdef __cplusplus
#define AA_API extern "C" __attribute__((visibility("default")))
#define AA_DEFAULT(value) = value
#else
#define AA_API extern __attribute__((visibility("default")))
#define AA_DEFAULT(value)
#endif
#define AA_CLASS __attribute__((visibility("default")))
#define AA_PRINTF(text, first) __attribute__((format(printf, text, first)))

#endif
