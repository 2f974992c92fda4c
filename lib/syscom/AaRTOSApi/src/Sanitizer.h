// AddressSanitizer knows nothing of the pool's blocks. A build with it marks, in the receiving process, what lies
// behind a received payload, so that reading too far is noticed there as it is on the heap.
#pragma once
#include "Layout.h"
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#define AA_RTOS_READS_BEHIND_PAYLOAD __attribute__((no_sanitize_address))
#else
#define AA_RTOS_READS_BEHIND_PAYLOAD
#endif

namespace AaRtos {

// The whole block is the process's own again: it goes on to somebody else, or is used anew.
inline void openBlock([[maybe_unused]] const Message* message)
{
#ifdef __SANITIZE_ADDRESS__
    __asan_unpoison_memory_region(message, message->mask + 1u);
#endif
}

inline void closeBehindPayload([[maybe_unused]] const Message* message)
{
#ifdef __SANITIZE_ADDRESS__
    openBlock(message);
    const u8* end = reinterpret_cast<const u8*>(message + 1) + message->size;
    __asan_poison_memory_region(end, size_t(reinterpret_cast<const u8*>(message) + message->mask + 1 - end));
#endif
}

} // namespace AaRtos
