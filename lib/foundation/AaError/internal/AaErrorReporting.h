// Shared by the report, the handlers and the signal handling.
#pragma once
#include "AaErrorParameters.h"

// Records the current step of the report, for the guard thread and for the reader of a core.
inline void step(const char* function = __builtin_FUNCTION(), u32 line = __builtin_LINE())
{
    SAaErrorExceptionTrace* trace = AaErrorGetExceptionTrace();
    __atomic_store_n(&trace->function, function, __ATOMIC_RELAXED); // shared by all reports
    __atomic_store_n(&trace->step, line, __ATOMIC_RELAXED);
}

// Calls the handlers of the EU, the EE and the CE. Returns the first non-zero result.
i32 CallRegisteredHandler(EAaErrorFatality fatality, i32 code, const void* extra, u32 extraLength);

// Sets the core limit for a report that ends the process. Returns 0 if there will be a core, otherwise the
// reason why not: 1 the node stops, 2 the EE refuses, 3 core dumps are off.
u32 configureCoreGenerationForEE();
u32 coreDumpEnabledInReport();
void observeCoreTags(); // keeps the values that these two functions use

[[noreturn]] void AaErrorAbortProcess();
