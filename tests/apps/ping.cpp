// Asks a node's echo: ping NODE COUNT SIZE. Prints "up", then how many answers came back unchanged.
#include "AaSysCom.h"
#include "QoxApplication.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

int main(int, char** argv)
{
    const auto number = [&](int i) { return u32(strtoul(argv[i], nullptr, 0)); };
    const u32 echo = AaSysComSicadGet(AASYSCOM_CONTROL_ECHO_CPID, TAaSysComNid(number(1)));
    const u32 size = number(3);
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    const u32 self = AaSysComSicadGet(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    puts("up");
    fflush(stdout);

    u32 good = 0;
    std::vector<char> data(size + 1);
    for (u32 i = 0; i < number(2); ++i) {
        memset(data.data(), int(i), size);
        void* message = AaSysComMsgCreate(0x0976, size, echo);
        memcpy(AaSysComMsgGetPayload(message), data.data(), size);
        AaSysComMsgSendS(&message, self);
        void* answer = AaSysComMsgReceive(1000000);
        if (!answer)
            continue;
        good += AaSysComMsgGetPayloadSize(answer) == size &&
                memcmp(AaSysComMsgGetPayload(answer), data.data(), size) == 0;
        AaSysComMsgDestroy(&answer);
    }
    printf("%u\n", good);
    fflush(stdout);
    qoxApplicationStop();
    return 0;
}
