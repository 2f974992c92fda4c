// An application that uses everything at random until it ends: life SEED NODE END
// END is how it ends after a few dozen milliseconds: stop (in order), exit (while its EUs work), abort, or
// stay (it works until it is killed). It sends messages to the echo service of NODE. It prints "ready" after
// its start.
#include "AaConfigRad.h"
#include "AaConfigSvcRegistry.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaFileSicFtp.h"
#include "AaMem.h"
#include "AaMemAdapter.h"
#include "AaPro.h"
#include "AaShell.h"
#include "AaSysCom.h"
#include "AaSysLog.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "AaTraceMessages.h"
#include "QoxApplication.h"
#include <arpa/inet.h>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <sys/socket.h>
#include <unistd.h>

namespace {

u32 seed, node;
constexpr u32 feature = 0x23000A, radDomain = 0x30, radCount = 16;

void write(const std::string& path, size_t size = 3000)
{
    const std::string text(size, 'x');
    if (SAaFileStream* stream = AaFileOpen(path.c_str(), "w")) {
        AaFileWrite(text.data(), 1, text.size(), stream);
        AaFileClose(stream);
    }
}

void askShell()
{
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{AF_INET, htons(15007), {htonl(INADDR_LOOPBACK)}, {}};
    const timeval limit{1, 0};
    setsockopt(fd, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    char answer[4096];
    const std::string question = "proc\r\nmsgpool -c\r\nlife@" + std::to_string(getpid()) + "\r\n";
    if (connect(fd, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0 &&
        send(fd, question.data(), question.size(), MSG_NOSIGNAL) > 0)
        recv(fd, answer, sizeof answer, 0);
    close(fd);
}

struct Worker {
    std::minstd_rand random;
    TAaSysComSicad self;
    TAaSysTimerId timer = 0;

    u32 below(u32 limit) { return u32(random() % limit); }
    void* message(u32 size, TAaSysComSicad receiver)
    {
        void* message = AaSysComMsgCreate(TAaSysComMsgId(0x7000 + below(16)), size, receiver);
        AaSysComMsgSetSender(message, self);
        return message;
    }

    void broker()
    {
        const u32 kind = below(8); // all applications publish a message with the same settings
        const EAaSysMbZone zone = kind < 4 ? EAaSysMbZone_Local : EAaSysMbZone_Global;
        AaSysMbSubscribe(TAaSysComMsgId(0x7100 + kind), self, below(4), zone);
        void* publication = AaSysMbPrepare(100, TAaSysComMsgId(0x7100 + kind), self, kind % 4, zone);
        AaSysMbPublish(&publication);
    }

    void timers()
    {
        AaSysTimerDelete(timer);
        if (below(2)) {
            void* expired = message(20, self);
            if (AaSysTimermCreate(&timer, 1000, below(2) * 5000, expired))
                AaSysComMsgDestroy(&expired);
        } else {
            const auto nothing = [](void*) -> u32 { return 0; };
            AaSysTimercCreate(&timer, 1000, below(2) * 9000, below(4), nothing, nullptr, 0);
        }
    }

    void tags()
    {
        const std::string name = "life." + std::to_string(below(8));
        if (below(4))
            AaConfigTagPublicSetU32(name.c_str(), u32(random()));
        else
            AaConfigTagPersistentSetU32(name.c_str(), u32(random()));
    }

    void memory()
    {
        void* block = AaMemAlloc(AAMEM_POOL_SDM, 1 + below(5000));
        usleep(below(200));
        AaMemUnRef(&block);
    }

    void exchange()
    {
        void* question =
            message(below(60000), AaSysComSicadGet(AASYSCOM_CONTROL_ECHO_CPID, TAaSysComNid(node)));
        AaSysComMsgSend(&question);
        if (below(8) == 0 && (question = AaSysComLargeMsgCreate(0x7001, 100000 + below(100000), self)))
            AaSysComMsgSendS(&question, self);
    }

    void files()
    {
        const std::string path = (below(2) ? "/ram/life" : "/rom/life") + std::to_string(below(4));
        write(path);
        AaFileRemove(path.c_str());
    }

    void transfer()
    {
        const std::string own = "/ram/life" + std::to_string(below(4)),
                          far = "/ram/far" + std::to_string(below(4));
        write(own, below(100000));
        AaFileSicFtpPut(u16(node), own.c_str(), far.c_str());
        AaFileSicFtpGet(u16(node), far.c_str(), (own + ".back").c_str());
        AaFileSicFtpRemove(u16(node), far.c_str());
        AaFileRemove((own + ".back").c_str());
        AaFileRemove(own.c_str());
    }

    void parameters()
    {
        const u32 parameter = radDomain << 16 | below(radCount);
        AaConfigRadSubscribeNotifs(parameter, self);
        below(2) ? AaConfigRadSetValue(parameter, below(10))
                 : AaConfigRadSetMasterValue(parameter, below(10));
        AaConfigRadUnSubscribeNotifs(parameter, self);
    }

    void services()
    {
        const std::string name = "life" + std::to_string(below(8));
        const u32 scope = 1 + below(3);
        AaConfigSubscribeService(name.c_str(), 1, 0, scope, self);
        AaConfigRegisterService(name.c_str(), 1, 0, scope, self);
        SAaConfigSvcGetResult* found = nullptr;
        if (AaConfigGetService(name.c_str(), 1, 0, scope, &found) == EAaConfigRet_Ok)
            AaMemUnRef(reinterpret_cast<void**>(&found));
        AaConfigUnSubscribeService(name.c_str(), 1, 0, self);
        AaConfigUnRegisterService(name.c_str(), 1, 0);
    }

    void trace()
    {
        void* request = AaSysComMsgCreate(AATRACE_MON_CTRL_REQ_MSG, sizeof(SAaTraceMonCtrlReq),
                                          AaSysComSicadGet(AATRACE_CONTROLLER_CPID, AaSysComGetOwnNid()));
        SAaTraceMonCtrlReq traced{};
        if (below(2)) {
            traced.mode = EAaTraceMode_Both;
            traced.type = EMonitorType_Raw;
            traced.ids[0] = 0x7000 + below(16);
        }
        memcpy(AaSysComMsgGetPayload(request), &traced, sizeof traced);
        AaSysComMsgSendS(&request, self);
    }

    void adapter()
    {
        AaMemAdapter_AllocTracing_SetModeFromString(below(2) ? "aamem" : "malloc", nullptr);
        SAaMemAdapterPoolStatus* pools = nullptr;
        size_t count = 0;
        if (AaMemAdapterQuery(AAMEMADAPTER_ALL_POOLS, &pools, &count) == EAaMemAdapterRet_Ok)
            AaMemUnRef(reinterpret_cast<void**>(&pools));
    }

    void command()
    {
        u32 status;
        AaProCmdExec("true", "life", 0, &status);
    }

    void work()
    {
        switch (below(20)) {
        case 0:
            return AaSysLogPrintE(EAaSysLogSeverityLevel_Err, feature, "life %u", seed);
        case 1:
            return tags();
        case 2:
            return broker();
        case 3:
            return timers();
        case 4:
            return memory();
        case 5:
            return files();
        case 6:
            return below(4) ? void() : askShell();
        case 7:
            return below(4) ? void() : transfer();
        case 8:
            return parameters();
        case 9:
            return below(4) ? void() : services();
        case 10:
            return below(4) ? void() : trace();
        case 11:
            return adapter();
        case 12:
            return below(8) ? void() : command();
        default:
            return exchange();
        }
    }
};

u32 live(void* number)
{
    Worker worker{std::minstd_rand(seed * 7 + *static_cast<u32*>(number)), 0};
    AaSysComEuEnableLargeMessageSupport();
    worker.self = AaSysComSicadGet(AaSysComEuUserRegister(0), AaSysComGetOwnNid());
    for (;;) {
        if (AaSysComGetIpcMessagePoolUsage() < 20)
            worker.work();
        for (void* message; (message = AaSysComMsgReceive(worker.below(3000)));)
            AaSysComMsgDestroy(&message);
    }
}

} // namespace

int main(int argc, char** argv)
{
    if (argc != 4)
        return 2;
    seed = u32(strtoul(argv[1], nullptr, 0));
    node = u32(strtoul(argv[2], nullptr, 0));
    const std::string end = argv[3];
    qoxApplicationStart();
    AaConfigRadRegisterDomainSynch(radDomain, "LIFE", [] {
        AaConfigRadSetMaxTagCount(radDomain, radCount);
        for (u32 i = 0; i < radCount; ++i)
            AaConfigRadSetDefault(radDomain << 16 | i, "life", i);
    });
    AaShellAddCommand("life", "prints its seed", [](i32, char**) -> i32 {
        AaShellPrint("%u\n", seed);
        return 0;
    });
    for (u32 i = 0; i < 3; ++i) {
        TAaProEuId eu;
        AaSysComEuCreateAndStart(&eu, "Life", live, 256 * 1024, 16, &i, sizeof i);
    }
    puts("ready");
    fflush(stdout);
    if (end == "stay")
        for (;;)
            pause();
    usleep(seed * 7919 % 100000);
    if (end == "abort")
        abort();
    if (end == "stop")
        qoxApplicationStop();
    return 0; // exit() while the EUs work
}
