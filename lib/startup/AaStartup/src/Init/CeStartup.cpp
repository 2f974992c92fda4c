// Starts the daemon: all services of the node in a fixed order, in the calling thread. If a service fails, it
// reports this, and the start goes on.
#include "AaConfig.h"
#include "AaConfigRad.h"
#include "AaCpuProfiler.h"
#include "AaError.h"
#include "AaEuSelf.h"
#include "AaFile.h"
#include "AaFileListener.h"
#include "AaFileFtpClient.h"
#include "AaFileSicFtp.h"
#include "AaFileTftp.h"
#include "AaLogCollector.h"
#include "AaMemAdapter.h"
#include "AaNet.h"
#include "AaPEXO.h"
#include "AaPacketCapture.h"
#include "AaPostmortem.h"
#include "AaProcDump.h"
#include "AaSNTP.h"
#include "AaShell.h"
#include "AaStartupDispatcher.h"
#include "AaStartupMonitor.h"
#include "AaStartupTime.h"
#include "AaStatistics.h"
#include "AaSysCom.h"
#include "AaSysComKernelGw.h"
#include "AaSysComLink.h"
#include "AaSysInfo.h"
#include "AaSysMb.h"
#include "AaSysMbServer.h"
#include "AaSysTimeState.h"
#include "AaSysTimer.h"
#include "AaTagNames.h"
#include "AaTbts.h"
#include "AaTestPort.h"
#include "AaTrace.h"
#include "AaTrbl.h"
#include "AaWcdma.h"
#include "IPC.h"
#include "Sequence.h"
#include "Shutdown/ResetIndication.h"
#include <sys/utsname.h>

namespace {
constexpr char step[] = "AaStartupCeServiceStart";
constexpr char source[] = "AaStartup/src/init/AaStartup_CE_Init";
constexpr u32 dispatcherStack = 16384;

void starting(const char* service)
{
    print.inf("%s: Starting %s", step, service);
}

void printWhereWeRun()
{
    utsname system;
    uname(&system);
    print.inf("%s: executed on Nodename: %s; Release: %s; Version: %s; Machine: %s", step, system.nodename,
              system.release, system.version, system.machine);
    print.inf("%s: QOX lib version = %s", step, QOX_LIB_VERSION_STRING);
    print.inf("%s: Starting services at CE level..., pid = %d", step, getpid());
}

void startDispatcher()
{
    starting("QOXDaemonExeDispatcher");
    static constexpr SSysDispatcherSicHandler rows[] = {{resetIndicationId, AaStartupHandleResetIndMsg}};
    static constexpr SAaStartupDispatcherHandlers table{rows, 1};
    if (!AaStartupStartMessageDispatcherThread(AASTARTUP_DISPATCHER_CPID, dispatcherStack) ||
        !AaStartup_BindMsgHandlersToCpid(AASTARTUP_DISPATCHER_CPID, &table))
        aaStartupReport("Failed to init dispatcher instance", source, __LINE__);
}

void startDeviceLibrary()
{
    starting("AaPEXO");
    if (const i32 error = AaPEXOCeStartup())
        print.wrn("%s: Failed to start AaPEXO on CE level, error = %d", step, error);
    if (const i32 error = AaPEXOEeStartup())
        print.wrn("%s: Failed to start AaPEXO on EE level, error = %d", step, error);
}

// Starts the services that messages, tags, logs and timers need.
void startCoreServices()
{
    starting("AaIPC");
    IPC_InitCe();
    IPC_InitEe("QOX");
    aaEeNameChanged();
    starting("AaStatistics");
    AaGpuCountCeInit();
    AaGpuDurCeInit();
    AaGpuHistogramCeInit();
    starting("AaConfig");
    AaConfigCeStartup();
    AaConfigEeStartup(maxRadDomains);
    aaStartupInitRadDomains();
    if (!AaStartupRatModeEnabled()) {
        starting("AaProcDump");
        AaProcDumpInitCe();
    }
    starting("AaTrbl");
    AaTrblCeStartup();
    AaTrblEeStartup();
    starting("AaPostmortem");
    AaPostmortemInitCe();
    starting("AaSysLog");
    AaSysLogInitCe();
    starting("AaSysTime");
    AaSysTimeCeStartup();
    AaSysTimeEeStartup();
    if (!AaStartupRatModeEnabled())
        aaSysTimeFollowZone();
    starting("AaErrorInitSignalHandling");
    AaErrorInitSignalHandling();
    starting("AaSysCom");
    AaSysComInitEarly();
    AaSysComInit();
    AaSysComInitEe();
    AaConfigTagSetU32(aaTagSysComOnline, 1);
    startDispatcher();
    starting("AaSysMb");
    AaSysMbLocalInit();
    AaSysMbServerInit();
    starting("AaPro");
    AaProInitCe();
    AaProInitEe();
}

void startFurtherServices()
{
    startDeviceLibrary();
    starting("AaSNTP");
    AaSNTPCeInit();
    AaSNTPEeInit();
    starting("AaFileListener");
    AaFileListenerEeInit();
    starting("AaMemAdapter");
    AaMemAdapterCeInit();
    AaMemAdapterEeInit();
    starting("AaNet");
    AaNetServiceCeInit();
    starting("AaTbts");
    AaTbtsInitCe();
    AaTbtsInitEe();
    if (!AaStartupRatModeEnabled()) {
        starting("AaFileTftp");
        AaFileTftpInit();
    }
    starting("AaFileSicFtp");
    AaFileSicFtpInit();
    starting("AaFileFtpClient");
    AaFileFtpClientEeInit();
    AaFileFtpClientProxyCeInit();
    AaWcdmaTimeCeStartup();
    AaWcdmaTimeEeStartup();
    starting("AaTrace");
    AaTraceInitCe();
    AaTraceInitEe();
    starting("AaLogCollector");
    AaLogCollectorInitCe();
    AaLogCollectorInitEe();
    starting("AaCpuProfiler");
    AaCpuProfilerCeStartup();
    starting("AaSysInfo");
    AaSysInfoInitCe();
    AaSysInfoInitEe();
    starting("AaStartupTime");
    AaStartupTimeCeInit();
}

// Waits until the R&D parameter files have been read. Then opens the shell and the links to other nodes.
void openTheNode()
{
    AaConfigRadWaitConfigurationFile();
    AaConfigTagSetU32(aaTagStartupConfigReady, 1);
    AaShellCeStartup();
    AaStartupShellEeInit();
    AaPacketCaptureInit();
    AaSysComKernelGwInitCe();
    AaFileFinalizeEeStartup();
    starting("AaTestPort Controller");
    AaTestPortInitCe();
    IPC_LateInit(1);
    AaSysComLinkInitCE();
}

void registerLinuxLogs()
{
    static constexpr char name[] = "AaStartupRegisterToAaTrbl";
    if (AaStartupRatModeEnabled())
        print.inf("%s: - SKIPPED", name);
    else if (const i32 reason = AaPEXO_trbl_registerLinuxLogsToSnapshot())
        print.inf("%s: - FAILED (reason: %d)", name, reason);
    else
        print.inf("%s: - SUCCESS", name);
}

// Called last, because the tag "sys.qox.online" shows other programs that the node's services are up.
void publishOnline()
{
    if (AaStartupRatModeEnabled())
        if (const u32 error = u32(AaConfigTagPublicSetU32(aaTagQoxRatModeEnabled, 1)))
            print.wrn("%s: Failed to set config tag AACONFIG_TAG_QOX_RAT_MODE_ENABLED!, error = %u",
                      "AaStartupCeStartup", error);
    if (const u32 error = u32(AaConfigTagPublicSetU32(aaTagQoxOnline, 1)))
        print.wrn("%s: Failed to set config-tag AACONFIG_TAG_QOX_ONLINE!, error = %u", "AaStartupCeStartup",
                  error);
}
} // namespace

u32 AaStartupCeStartup(void)
{
    requireMode(EAaStartupMode_Ce, __func__, "CE");
    AaErrorEeStartup();
    print.inf("%s: CE level startup...", __func__);
    aaStartupHandleSignalsInCe();
    AaStartupSetProcessGid();

    const u64 start = AaTicks64Get();
    print.dbg("%s: QOX startup time - started time measurement for %s", step, step);
    printWhereWeRun();
    startCoreServices();
    startFurtherServices();
    openTheNode();
    print.inf("%s: ...Services started at CE level, pid = %d", step, getpid());
    const u64 duration = AaTicks64Get() - start;
    print.dbg("%s: QOX startup time - stopped time measurement for %s with %lld ticks", step, step,
              static_cast<long long>(duration));
    AaStartupPrintStartupTime(duration, 1);

    AaStartupCeStartupSetQoxVersion();
    AaErrorCeStartup();
    registerLinuxLogs();
    if (AaConfigTagIsSet(aaTagDaemonTestPort))
        AaStartupTryRegisterTbtsQoxTest(&handle_libQOX_SCT);
    AaStartupInitAtEeExit();
    if (!AaStartupCeStartEeMonitoring())
        aaStartupReport("Failed to init EE monitor instance", source, __LINE__);
    aaStartupCeIsUp();
    publishOnline();
    print.inf("%s: QOX CE startup successful", __func__);
    return 0;
}

u32 AaStartupEarlyStartup(void)
{
    return 0;
}
