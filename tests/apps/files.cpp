// Switches traced reads on and reads a file on a volume again and again: files PATH
#include "AaConfigRad.h"
#include "AaFile.h"
#include "QoxApplication.h"
#include <cstdio>
#include <unistd.h>

int main(int, char** argv)
{
    qoxApplicationStart();
    constexpr u32 traceParameter = 0x100AE, tracedRead = 1 << 2;
    AaConfigRadSetValue(traceParameter, tracedRead);
    char byte;
    SAaFileStream* stream;
    while ((stream = AaFileOpen(argv[1], "r")) && AaFileRead(&byte, 1, 1, stream) == 1 &&
           AaFileClose(stream) == 0)
        usleep(10000);
    return 1;
}
