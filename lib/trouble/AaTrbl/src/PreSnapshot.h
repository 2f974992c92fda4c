#pragma once
#include "AaBase.h"

namespace aaTrbl {
void callPreSnapshotCallbacks(u32 coverage);
// Doesn't wait for a running callback.
void forgetPreSnapshotCallbacks();
} // namespace aaTrbl
