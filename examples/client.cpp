// Sends a request to counter.cpp on its own node, or on another one: client 0x1021
#include "Messages.h"
#include "QoxApplication.h"

int main(int argc, char** argv)
{
    qoxApplicationStart();
    const auto node = TAaSysComNid(argc > 1 ? strtoul(argv[1], nullptr, 0) : AaSysComGetOwnNid());
    TAaSysComCpid cpid = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);

    void* message = AaSysComMsgCreate(countRequest, 0, AaSysComSicadGet(counterCpid, node));
    AaSysComMsgSendS(&message, AaSysComSicadGet(cpid, AaSysComGetOwnNid()));
    message = AaSysComMsgReceive(1000000); // microseconds
    if (message)
        printf("%u requests\n", *static_cast<const u32*>(AaSysComMsgGetPayload(message)));
    else
        puts("no answer"); // "dropped -c" on this node or on the other one says why
    AaSysComMsgDestroy(&message);
    qoxApplicationStop();
}
