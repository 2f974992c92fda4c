// Sends a message to an echo application once a second and prints how long the answer took. It uses qoxecho
// on its own node, or the address (node id, CPID) in its argument: qoxtalk 0x10111702
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>

int main(int argc, char** argv)
{
    constexpr TAaSysComMsgId question = 0x2000;
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    const TAaSysComSicad own = AaSysComSicadGet(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    u32 echo = argc > 1 ? u32(strtoul(argv[1], nullptr, 0)) : 0;
    for (u32 number = 1;; ++number) {
        while (!echo && AaConfigTagGetU32("demo.echo.address", &echo))
            AaSysTimeSleep(10, EAaSysTimeScale_Milliseconds);
        const u64 asked = AaTicks64Get();
        void* message = AaSysComMsgCreate(question, sizeof number, echo);
        if (message) {
            *static_cast<u32*>(AaSysComMsgGetPayload(message)) = number;
            AaSysComMsgSendS(&message, own);
        }
        void* answer = AaSysComMsgReceive(1000000);
        if (answer)
            printf("answer %u after %u us\n", *static_cast<u32*>(AaSysComMsgGetPayload(answer)),
                   u32(AaSysTime64ScaleToLogicalTime(AaTicks64Get() - asked, EAaSysTimeScale_Microseconds)));
        else
            printf("no answer to %u\n", number);
        fflush(stdout);
        AaSysComMsgDestroy(&answer);
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
    }
}
