// What goes through all records. The trace lock is held for a few of them at a time, and never while the sink
// is called.
#pragma once
#include "Sinks.h"

namespace aamemadapter {

bool hasDump(); // whether tracing is on in a mode that keeps records
void dumpTraces(Sink& sink, i32 poolId);

// One cycle, in steps of the configured size, until it is through or isOver answers true. Damage in the
// quarantine is reported; an invalid pooled block ends the process.
void validateTraces(Sink& sink, bool (*isOver)());

// At the end of a pool: dumps it when it has active blocks, and validates it.
void checkPool(Sink& sink, i32 poolId);

} // namespace aamemadapter
