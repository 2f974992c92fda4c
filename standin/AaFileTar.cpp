#include "AaFileTar.h"

__attribute__((weak)) i32 AaFileTarItemArray(const char*, const char* const*, u32, const char*)
{
    return -1;
}
