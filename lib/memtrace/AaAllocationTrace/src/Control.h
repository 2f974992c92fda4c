#pragma once
#include "AaAllocationTrace.h"

namespace aaallocationtrace {

EAaAllocationTraceRet enableTracing();
EAaAllocationTraceRet stopTracing();
EAaAllocationTraceRet disableTracing();
EAaAllocationTraceRet dump(bool decoded);
EAaAllocationTraceRet removeReport();

const char* retErrorName(EAaAllocationTraceRet result);

} // namespace aaallocationtrace
