// Emits the exported functions of the 32-bit atomics, which are inlined elsewhere.
#define AA_CPU_INLINE __attribute__((visibility("default")))
#include "AaCpu.h"
