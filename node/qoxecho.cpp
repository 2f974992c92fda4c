// An application that sends every message back. A public tag has its address.
#include "AaConfigTag.h"
#include "AaSysCom.h"
#include "QoxApplication.h"
#include <cstdio>

int main()
{
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    const TAaSysComCpid cpid = AaSysComEuUserRegister(0);
    if (!cpid) {
        printf("no address\n");
        qoxApplicationStop();
        return 1;
    }
    const TAaSysComSicad address = AaSysComSicadGet(cpid, AaSysComGetOwnNid());
    AaConfigTagPublicSetU32("demo.echo.address", address);
    printf("echo at 0x%08X\n", address);
    fflush(stdout);
    for (;;) {
        void* message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (message)
            AaSysComMsgEcho(&message);
    }
}
