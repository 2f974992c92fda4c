// Sends nine large messages to a pool of three threads, which add up the bytes.
#include "Messages.h"
#include "QoxApplication.h"
#include <numeric>

constexpr u32 jobSize = 1000000;

static u32 work(void*)
{
    for (;;) { // until qoxApplicationStop ends the thread
        void* job = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        const auto* bytes = static_cast<const u8*>(AaSysComMsgGetPayload(job));
        const u32 sum = std::accumulate(bytes, bytes + AaSysComMsgGetPayloadSizeExt(job), 0u);
        void* response = AaSysComMsgCreateReply(sumResponse, sizeof sum, job);
        *static_cast<u32*>(AaSysComMsgGetPayload(response)) = sum;
        AaSysComMsgSend(&response);
        AaSysComMsgDestroy(&job);
    }
}

int main()
{
    qoxApplicationStart();
    AaSysComEeEnableLargeMessageSupport(); // for all threads of this process
    TAaSysComCpid cpid = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);
    const TAaSysComSicad own = AaSysComSicadGet(cpid, AaSysComGetOwnNid());

    TAaSysComSicad workers[3];
    for (TAaSysComSicad& worker : workers) {
        TAaProEuId thread;
        AaSysComEuCreateAndStart(&thread, "Worker", work, 65536, 25, nullptr, 0);
        worker = AaSysComSicadGet(AaSysComUserRegister(0, thread), AaSysComGetOwnNid());
    }

    for (u32 job = 0; job < 9; ++job) {
        void* message = AaSysComLargeMsgCreate(sumRequest, jobSize, workers[job % 3]);
        if (!message)
            break; // no room: all large messages of the node share 16 MB
        memset(AaSysComMsgGetPayload(message), int(job + 1), jobSize);
        AaSysComMsgSendS(&message, own); // hands the message over without a copy
    }
    for (u32 job = 0; job < 9; ++job) {
        void* response = AaSysComMsgReceive(5000000); // microseconds
        if (!response)
            break;
        printf("sum %u\n", *static_cast<const u32*>(AaSysComMsgGetPayload(response)));
        AaSysComMsgDestroy(&response);
    }
    qoxApplicationStop();
}
