// Works in a second thread while its main thread is supervised. Crashes after some seconds: worker [SECONDS]
#include "AaConfigTag.h"
#include "AaSysLog.h"
#include "AaSysTimer.h"
#include "AaThread.h"
#include "QoxApplication.h"

constexpr TAaSysComMsgId tickMessage = 0x3003;

struct Work {
    std::atomic<u32> done{0};

    void run()
    {
        for (;; ++done)
            usleep(100000);
    }
};

int main(int argc, char** argv)
{
    const int seconds = argc > 1 ? atoi(argv[1]) : 0;
    qoxApplicationStart();
    TAaSysComCpid cpid = 0;
    u32 queue = 0;
    AaSysComComunicationInit(&cpid, &queue);
    const TAaSysComSicad own = AaSysComSicadGet(cpid, AaSysComGetOwnNid());

    static Work work;
    helpers::ThreadBackground thread(&work, &Work::run, "Work", 65536, 10);

    TAaSysTimerId timer;
    void* message = AaSysComMsgCreate(tickMessage, 0, own);
    AaSysComMsgSetSender(message, own);
    AaSysTimermCreate(&timer, 1000000, 1000000, message); // every second

    AaProEuSupervisionRegister(3000000);        // after 6 s without a ping, the process is aborted
    AaConfigTagPublicSetU32("worker.ready", 1); // the next application may start

    for (int ticks = 0;;) {
        message = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
        if (AaSysComMsgGetId(message) == tickMessage) {
            AaProEuSupervisionPing();
            AaSysLogPrint(EAaSysLogSeverityLevel_Inf, "tick %d, %u pieces of work", ++ticks,
                          work.done.load());
            if (ticks == seconds)
                abort(); // the log shows where
        }
        AaSysComMsgDestroy(&message);
    }
}
