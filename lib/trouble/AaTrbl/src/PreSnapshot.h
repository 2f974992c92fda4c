#pragma once
#include "AaBase.h"

namespace aaTrbl {
void callPreSnapshotCallbacks(u32 coverage);
// Does not wait for a callback that is under way.
void forgetPreSnapshotCallbacks();
} // namespace aaTrbl
