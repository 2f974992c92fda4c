// Starts an application: the parts of the services that every process needs, in nearly the same order as in
// the daemon. Signals are recorded from the first step on, but handled only when the services are up.
#include "AaConfig.h"
#include "AaConfigSvcRegistry.h"
#include "AaError.h"
#include "AaEuSelf.h"
#include "AaFileListener.h"
#include "AaFileFtpClient.h"
#include "AaFileVerification.h"
#include "AaLogCollector.h"
#include "AaMemAdapter.h"
#include "AaPEXO.h"
#include "AaPostmortem.h"
#include "AaSNTP.h"
#include "AaStartupMonitor.h"
#include "AaStartupTime.h"
#include "AaStatistics.h"
#include "AaSysCom.h"
#include "AaSysInfo.h"
#include "AaSysMb.h"
#include "AaSysTimer.h"
#include "AaTbts.h"
#include "AaTrace.h"
#include "AaTrbl.h"
#include "EeName.h"
#include "IPC.h"
#include "Sequence.h"

namespace {
constexpr char step[] = "AaStartupEeServiceStart";

void starting(const char* service)
{
    print.inf("%s: Starting %s, pid = %d", step, service, getpid());
}
void initializing(const char* service)
{
    print.inf("%s: Initializing %s, pid = %d", step, service, getpid());
}

void startCoreServices(const std::string& eeName)
{
    starting("AaIPC");
    IPC_InitEe(eeName.c_str());
    aaEeNameChanged();
    starting("AaStatistics");
    AaGpuCountEeInit();
    AaGpuDurEeInit();
    AaGpuHistogramEeInit();
    starting("AaConfig");
    AaConfigEeStartup(maxRadDomains);
    aaStartupInitRadDomains();
    starting("AaPostmortem");
    AaPostmortemInitEe();
    starting("AaSysLog");
    AaSysLogInitEe();
    starting("AaSysTime");
    AaSysTimeEeStartup();
    starting("AaErrorInitSignalHandling");
    AaErrorInitSignalHandling();
    starting("AaSysCom");
    AaSysComInitEarly();
    AaSysComInitEe();
    AaSysComEuCpidsCleanup(); // after exec, this thread still owns the former program's addresses
    AaConfigTagSetU32(aaTagSysComOnline, 1);
    starting("AaSysMb");
    AaSysMbInitEe();
}

void startFurtherServices()
{
    starting("AaTrbl");
    AaTrblEeStartup();
    starting("AaPro");
    AaProInitEe();
    starting("AaPEXO");
    AaPEXOEeStartup();
    starting("AaSNTP");
    AaSNTPEeInit();
    starting("AaFileListener");
    AaFileListenerEeInit();
    starting("AaMemAdapter");
    AaMemAdapterEeInit();
    starting("AaTbts");
    AaTbtsInitEe();
    starting("AaTrace");
    AaTraceInitEe();
    starting("AaLogCollector");
    AaLogCollectorInitEe();
    initializing("AaFileFtpClientEeInit");
    AaFileFtpClientEeInit();
    initializing("AaFileVerification");
    AaFileVerificationInit();
    starting("AaSysInfo");
    AaSysInfoInitEe();
    initializing("AaShell");
    AaStartupShellEeInit();
    print.inf("%s: Starting AaStartupTime", step);
    AaStartupTimeEeInit();
    AaConfigTagEePublicTagWaitSync();
    print.inf("%s: ...Services started at EE level, pid = %d", step, getpid());
}

// Waits without limit, because an application cannot exchange messages before.
void waitForOwnNodeId()
{
    print.inf("%s: EE level startup - wait for own node id set.", "AaStartupEeStartup");
    while (AaSysComGetOwnNid() == 0)
        AaSysTimeSleep(1, EAaSysTimeScale_Seconds);
    print.inf("%s: EE level startup - own node id set. Proceeding.....", "AaStartupEeStartup");
}

// The registry's thread may still be starting, and the application's first call would fail. Waits at most
// half a second.
void waitForServiceRegistry()
{
    for (u32 waited = 0; !AaConfigSvcRegIsLocalReady() && waited < 500; ++waited)
        AaSysTimeSleep(1, EAaSysTimeScale_Milliseconds);
}
} // namespace

u32 AaStartupEeStartup(void)
{
    requireMode(EAaStartupMode_Ee, __func__, "EE");
    print.inf("%s: EE level startup...", __func__);
    AaErrorEeStartup();
    aaStartupHandleSignalsInEe();
    AaStartupSetProcessGid();

    const u64 start = AaTicks64Get();
    print.dbg("%s(): QOX startup time - started time measurement for %s", step, step);
    print.inf("%s: Starting services at EE level..., pid = %d", step, getpid());
    const std::string eeName = aaApplicationName();
    print.inf("%s: eeName=%s, QOX version=%s", step, eeName.c_str(), QOX_LIB_VERSION_STRING);
    startCoreServices(eeName);
    startFurtherServices();
    AaFileFinalizeEeStartup();
    print.inf("%s: AaFileFinalizeEeStartup() exited, pid = %d", __func__, getpid());
    IPC_LateInit(0);
    AaStartupEnableEeCleanup();
    const u64 duration = AaTicks64Get() - start;
    print.dbg("%s(): QOX startup time - stopped time measurement for %s with %lld ticks", step, step,
              static_cast<long long>(duration));
    AaStartupPrintStartupTime(duration, 1);

    AaStartupNotifyEeStart();
    waitForOwnNodeId();
    waitForServiceRegistry();
    u32 testPort = 0;
    AaConfigTagGetU32(aaTagDaemonTestPort, &testPort);
    if (testPort)
        AaStartupTryRegisterTbtsQoxTest(&handle_libQOX_SCT);
    AaStartupInitAtEeExit();
    print.inf("%s: EE level startup  finished.", __func__);
    return 0;
}

u32 AaStartupEeStartupWithoutNotification(void)
{
    AaStartupDisableEENotification();
    return AaStartupEeStartup();
}

u32 AaStartupEeEarlyStartup(void)
{
    return 0;
}
