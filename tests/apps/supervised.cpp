// An application under supervision, or one that tries to disturb another's supervision:
//     supervised silent|pinging|twice|critical|ended
//     supervised forging ID EU    sends the message 10 times, in the EU's name
//     supervised load             prints the load between its start and a SIGUSR1
//     supervised cpu|memory       prints the indications for a level of 80 %
#include "AaPro.h"
#include "AaProLoad.h"
#include "AaProSupervision.h"
#include "AaSysCom.h"
#include "AaSysTime.h"
#include "QoxApplication.h"
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <unistd.h>

namespace {
TAaSysComSicad own;

void send(TAaSysComMsgId id, u32 word, TAaSysComCpid service)
{
    void* message = AaSysComMsgCreate(id, sizeof word, AaSysComSicadGet(service, AaSysComGetOwnNid()));
    *static_cast<u32*>(AaSysComMsgGetPayload(message)) = word;
    AaSysComMsgSendS(&message, own);
}

void forge(TAaSysComMsgId id, u32 eu)
{
    for (int i = 0; i < 10; ++i)
        send(id, eu, AAPRO_SUPERVISION_CPID);
    send(AAPRO_SUPERVISION_NODE_POLL_REQ_MSG, 0, AAPRO_SUPERVISION_CPID);
    void* answer = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
    AaSysComMsgDestroy(&answer);
    puts("served");
}

void measure(const sigset_t& go)
{
    const TAaProMeasurementIdType id = AaProCpuLoadLogInit();
    puts("begun");
    sigwaitinfo(&go, nullptr);
    const SAaProCpuLoadLogData data = AaProCpuLoadLogGetData(id);
    AaProCpuLoadLogTerminate(id);
    printf("%d %u", data.measurementId == id, data.nodeLoad);
    for (u32 core = 0; core < data.numberOfCores; ++core)
        printf(" %u", data.coreLoad[core]);
    printf(" %u\n", AaProCpuLoadLogGetData(id).measurementId);
}

// Sends the supervision's timer messages itself. The memory supervision then measures at once instead of each
// minute; the processor supervision must ignore them.
[[noreturn]] void watch(bool cpu)
{
    constexpr TAaSysComCpid service = 0x62A;
    constexpr TAaSysComMsgId cpuTimer = 0x0B4E, memoryTimer = 0x0B53;
    const u32 id = cpu ? AaProCeCpuLoadSupervisionRegister(80, 1, EAaProMeasurementType_Total, 1, own)
                       : AaProCeMemorySupervisionRegister(80, own);
    puts(id ? "registered" : "refused");
    for (;;) {
        send(cpu ? cpuTimer : memoryTimer, id, service);
        void* message = AaSysComMsgReceive(50000);
        if (!message)
            continue;
        const u32* words = static_cast<u32*>(AaSysComMsgGetPayload(message));
        printf("%X %d %s %u\n", AaSysComMsgGetId(message), words[0] == id,
               words[1] == EAaProOverloadStatus_Overload ? "overload" : "over", words[cpu ? 3 : 2]);
        AaSysComMsgDestroy(&message);
    }
}

void beSupervised(std::string_view mode)
{
    constexpr u32 intervalUs = 1500000; // the service rounds it up to 2 s
    const bool critical = mode == "critical" || mode == "ended";
    u32 result =
        critical ? AaProEuSupervisionRegisterCritical(intervalUs) : AaProEuSupervisionRegister(intervalUs);
    if (mode == "twice")
        result |= AaProEuSupervisionRegister(intervalUs) | AaProEuSupervisionUnregister();
    printf("registered %u\n", result);
    while (mode != "ended") {
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
        if (mode == "pinging")
            AaProEuSupervisionPing();
    }
}
} // namespace

int main(int, char** argv)
{
    setlinebuf(stdout);
    sigset_t go;
    sigemptyset(&go);
    sigaddset(&go, SIGUSR1);
    sigprocmask(SIG_BLOCK, &go, nullptr);
    qoxApplicationStart();
    AaSysComMsgQueueCreate();
    own = AaSysComSicadGet(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    const std::string_view mode = argv[1];
    if (mode == "forging")
        forge(TAaSysComMsgId(strtoul(argv[2], nullptr, 0)), u32(atoi(argv[3])));
    else if (mode == "load")
        measure(go);
    else if (mode == "cpu" || mode == "memory")
        watch(mode == "cpu");
    else
        beSupervised(mode);
    qoxApplicationStop();
}
