#pragma once
#include "AaBase.h"

namespace aaTrbl {
void AaTrblCallPreSnapshotCb(u32 coverage);
// Doesn't wait for a running callback.
void forgetPreSnapshotCallbacks();
} // namespace aaTrbl
