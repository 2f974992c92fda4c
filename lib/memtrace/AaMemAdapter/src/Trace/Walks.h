// Walks through all records. The trace lock is held for a few records at a time, and never while the sink is
// called.
#pragma once
#include "Sinks.h"

namespace aamemadapter {

bool hasDump(); // true if tracing is on in a mode that keeps records
void dumpTraces(Sink& sink, i32 poolId);

// Validates all records once, in steps of the configured size, or until isOver returns true. Damage in the
// quarantine is reported; an invalid pooled block ends the process.
void AaMemAdapter_TracePool_Validate(Sink& sink, bool (*isOver)());

// Call it when a pool ends. Dumps the pool if it has active blocks, and validates it.
void AaMemAdapter_TracePool_aamem_CheckPool(Sink& sink, i32 poolId);

} // namespace aamemadapter
