#include "AaLogCollector.h"

__attribute__((weak)) void AaLogCollectorInitCe(void) {}
__attribute__((weak)) void AaLogCollectorInitEe(void) {}
__attribute__((weak)) void AaLogCollectorExitEe(void) {}
__attribute__((weak)) u32 AaLogCollectorSyslogWrite(const char*, u32)
{
    return 0;
}
