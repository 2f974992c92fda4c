// An application that asks the echo once a second and tells how long the answer took.
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "QoxApplication.h"
#include <cstdio>

int main()
{
    constexpr TAaSysComMsgId question = 0x2000;
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    const TAaSysComSicad own = AaSysComSicadGet(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    u32 echo = 0;
    for (u32 number = 1;; ++number) {
        while (AaConfigTagGetU32("demo.echo.address", &echo))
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
