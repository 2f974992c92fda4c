#include "AaZipContainer.h"

__attribute__((weak)) i32 AaZipContainerCreateArchive(const char*, const char*)
{
    return -1;
}
