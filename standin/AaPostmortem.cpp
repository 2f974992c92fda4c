#include "AaPostmortem.h"

__attribute__((weak)) u32 AaPostmortemInitCe(void)
{
    return 0;
}
__attribute__((weak)) u32 AaPostmortemInitEeEarly(void)
{
    return 0;
}
__attribute__((weak)) u32 AaPostmortemInitEe(void)
{
    return 0;
}
__attribute__((weak)) u32 AaPostmortemUninitEe(void)
{
    return 0;
}
