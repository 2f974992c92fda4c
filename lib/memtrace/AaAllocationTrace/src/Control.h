#pragma once
#include "AaAllocationTrace.h"
#include <string>

namespace aaallocationtrace {

EAaAllocationTraceRet enableTracing();
EAaAllocationTraceRet stopTracing();
EAaAllocationTraceRet disableTracing();
EAaAllocationTraceRet dump(bool decoded);
EAaAllocationTraceRet removeReport();

std::string reportPath(); // empty if there is no tracer
const char* retErrorName(EAaAllocationTraceRet result);

} // namespace aaallocationtrace
