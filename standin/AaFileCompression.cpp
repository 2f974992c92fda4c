// Compressed streams until they are there: none can be opened.
#include "AaFileGz.h"
#include "AaFileXz.h"

#define WEAK __attribute__((weak))

WEAK SAaFileGzStream* AaFileGzOpen(const char*, const char*)
{
    return nullptr;
}
WEAK SAaFileGzStream* AaFileGzOpenExt(const char*, const char*, u32)
{
    return nullptr;
}
WEAK u32 AaFileGzRead(void*, u32, SAaFileGzStream*)
{
    return 0;
}
WEAK u32 AaFileGzWrite(const void*, u32, SAaFileGzStream*)
{
    return 0;
}
WEAK i32 AaFileGzClose(SAaFileGzStream*)
{
    return -1;
}
WEAK TAaXzFile* AaFileXzOpen(const char*, const char*)
{
    return nullptr;
}
WEAK TAaXzFile* AaFileXzOpenExt(const char*, const char*, u32, u32)
{
    return nullptr;
}
WEAK u32 AaFileXzRead(void*, u32, TAaXzFile*)
{
    return 0;
}
WEAK u32 AaFileXzWrite(const void*, u32, TAaXzFile*)
{
    return 0;
}
WEAK i32 AaFileXzClose(TAaXzFile*)
{
    return -1;
}
