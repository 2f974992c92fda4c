// What do addresses, routing and checks add to the message transport? One EU sends messages to itself, in
// turn through the transport alone and through SysCom. Prints the nanoseconds from creating to destroying a
// message.
#include "AaMem.h"
#include "AaStartup.h"
#include "AaSysCom.h"
#include "IPC.h"
#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <unistd.h>

namespace {

constexpr u32 payloadSize = 100;
constexpr int messages = 200000;
constexpr int rounds = 10;

template <class Run>
double nanoseconds(Run&& run)
{
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < messages; ++i)
        run();
    return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count() /
           messages;
}

} // namespace

int main()
{
    setenv("QOX_CE_NAME", ("bench" + std::to_string(getpid())).c_str(), 1);
    AaStartupSetStartupMode(0);
    AaMemCeInit();
    AaMemEeInit();
    IPC_InitCe();
    IPC_InitEe("bench");
    AaSysComInit();
    AaSysComInitEe();
    const u32 eu = AaProEuCurrent();
    const u32 self = AaSysComSicadGet(AaSysComEuUserRegister(0x600), AASYSCOM_NODE_LOCAL);

    double transport = 1e9;
    double sysCom = 1e9;
    for (int i = 0; i < rounds; ++i) {
        transport = std::min(transport, nanoseconds([=] {
                                 u32 size;
                                 void* m = IPC_msgBufAlloc(16 + payloadSize, 0x2001, 0);
                                 IPC_send(&m, eu);
                                 m = IPC_receive(&size);
                                 IPC_msgBufFree(&m);
                             }));
        sysCom = std::min(sysCom, nanoseconds([=] {
                              void* m = AaSysComMsgCreate(0x2001, payloadSize, self);
                              AaSysComMsgSendS(&m, self);
                              m = AaSysComMsgReceive(AASYSCOM_WAIT_FOREVER);
                              AaSysComMsgDestroy(&m);
                          }));
    }
    std::printf("transport %.0f ns, SysCom %.0f ns, added %.0f ns\n", transport, sysCom, sysCom - transport);

    AaSysComMsgQueueDelete();
    AaSysComExitEe();
    AaSysComExit();
    IPC_ExitEe();
    IPC_ExitCe();
    for (const auto& entry : std::filesystem::directory_iterator("/dev/shm"))
        if (entry.path().string().ends_with("-bench" + std::to_string(getpid())))
            std::filesystem::remove(entry.path()); // otherwise, a node keeps these files for its next start
    return 0;
}
