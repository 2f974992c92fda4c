// Pooled memory for the library's own services: the pools of this process.
#pragma once
#include "AaMem.h"

// The process's malloc and free, which pool 0 uses.
AA_API void* __real_malloc(size_t size);
AA_API void __real_free(void* memory);

// Stores the record of a pool id and returns 0, or returns 2 if the id is out of range.
u32 AaMemSysGetPrivPoolHndlr(u32 poolId, SAaMemPrivPoolHndlr** record);

// Makes a report with code 0x10005, and ends the process if fatal.
void AaMemSysExceptionRaise(u32 fatal, const char* file, i32 line, const char* format, ...) AA_PRINTF(4, 5);

// Tells the allocator that this listener ignores the event for now (NULL: no listener does). The listener is
// then not called, and allocations take the fast path.
void aaMemListenerRest(EAaMemEvent event, TAaMemEventListener listener);

// Makes pool 0 usable without the rest of AaMemEeInit, for programs that do not belong to a node.
void aaMemAttachHeapPool();
