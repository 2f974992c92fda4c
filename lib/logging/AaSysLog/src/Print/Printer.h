// The calling thread and process, as prints name them. The values are cached, and read again after fork.
#pragma once
#include "AaBase.h"

u32 aaPrinterThreadId();
const char* aaPrinterThreadName(); // at most 19 characters
const char* aaPrinterEeName();     // at most 15 characters, in a field of 16 zero-filled bytes
