#include "AaTrace.h"

__attribute__((weak)) u32 AaTraceInitCe(void)
{
    return 0;
}
__attribute__((weak)) u32 AaTraceInitEe(void)
{
    return 0;
}
__attribute__((weak)) void AaTraceExitEe(void) {}
