// AddressSanitizer does not know the blocks of the pool. So a build with it marks the bytes after a received
// payload as invalid in the receiving process, and then finds reads beyond the end as on the heap.
#pragma once
#include "Layout.h"
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/asan_interface.h>
#define AA_RTOS_READS_BEHIND_PAYLOAD __attribute__((no_sanitize_address))
#else
#define AA_RTOS_READS_BEHIND_PAYLOAD
#endif

namespace AaRtos {

// Makes the whole block valid again, before it is sent, freed or used again.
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
