// Pooled memory for the library's own services: the pools as this process has them.
#pragma once
#include "AaMem.h"

// The system allocator behind pool 0, past nobody: the process's malloc and free.
AA_API void* __real_malloc(size_t size);
AA_API void __real_free(void* memory);

// 0 and the record of a possible pool id, or 2.
u32 AaMemSysGetPrivPoolHndlr(u32 poolId, SAaMemPrivPoolHndlr** record);

// A report with code 0x10005; fatal ends the process.
void AaMemSysExceptionRaise(u32 fatal, const char* file, i32 line, const char* format, ...) AA_PRINTF(4, 5);

// Names a listener that has nothing to do with an event for now (NULL: there is none). While it is the
// installed one it is not called, and blocks take their short road.
void aaMemListenerRest(EAaMemEvent event, TAaMemEventListener listener);

// Makes pool 0 usable without the rest of AaMemEeInit; for programs that are no part of a node.
void aaMemAttachHeapPool();
