#include "AaProcDump.h"

__attribute__((weak)) void AaProcDumpInitCe(void) {}
