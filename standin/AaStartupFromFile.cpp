// The application launcher until it is there.
#include "AaStartup.h"

__attribute__((weak)) u32 AaStartupFromFile(const char*) { return 0; }
