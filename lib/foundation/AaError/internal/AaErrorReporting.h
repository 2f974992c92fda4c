// What the report, the handlers and the signal handling share.
#pragma once
#include "AaErrorParameters.h"

// Where the present report stands, for the guard thread and the core's reader.
inline void step(const char* function = __builtin_FUNCTION(), u32 line = __builtin_LINE())
{
    SAaErrorExceptionTrace* trace = AaErrorGetExceptionTrace();
    __atomic_store_n(&trace->function, function, __ATOMIC_RELAXED); // all reports share it
    __atomic_store_n(&trace->step, line, __ATOMIC_RELAXED);
}

// Asks the EU's, the EE's and the CE's handler; the first non-zero answer.
i32 CallRegisteredHandler(EAaErrorFatality fatality, i32 code, const void* extra, u32 extraLength);

// Sets the core limit for a report that ends the process and tells why there will be no core: 0 there will be
// one, 1 shutdown, 2 the EE refused, 3 not switched on.
u32 configureCoreGenerationForEE();
u32 coreDumpEnabledInReport();
void observeCoreTags(); // keeps what those two go by

[[noreturn]] void AaErrorAbortProcess();
