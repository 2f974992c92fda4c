// Handlers of the tag thread.
#pragma once
#include "AaBase.h"

// Requests of other processes. Each gets one answer, unless its format or size is wrong.
AA_API void AaConfigTagAsyncHandleGetReqMsg(void* message, void* payload, size_t size);
AA_API void AaConfigTagAsyncHandleSetReqMsg(void* message, void* payload, size_t size);
AA_API void AaConfigTagAsyncHandleDelReqMsg(void* message, void* payload, size_t size);
AA_API void (*aaConfigTagAsyncHandleGetReqMsg)(void* message, void* payload, size_t size);
AA_API void (*aaConfigTagAsyncHandleSetReqMsg)(void* message, void* payload, size_t size);
AA_API void (*aaConfigTagAsyncHandleDelReqMsg)(void* message, void* payload, size_t size);

AA_API u32 AaConfigTagThread(void* argument);
AA_API void AaConfigTagServiceListener(const char* name, const void* value, u32 length);
