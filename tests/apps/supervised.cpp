// An application under supervision: supervised silent|pinging|twice
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstring>
#include <unistd.h>

int main(int, char** argv)
{
    constexpr u32 intervalUs = 1500000; // the service makes 2 s of it
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    u32 result = AaProEuSupervisionRegister(intervalUs);
    if (!strcmp(argv[1], "twice"))
        result |= AaProEuSupervisionRegister(intervalUs) | AaProEuSupervisionUnregister();
    printf("registered %u\n", result);
    fflush(stdout);
    for (;;) {
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
        if (!strcmp(argv[1], "pinging"))
            AaProEuSupervisionPing();
    }
}
