// The debug shell of a process with the commands of every service, and this service's own command.
#include "AaAllocationTrace.h"
#include "AaConfigRad.h"
#include "AaConfigSvcRegistry.h"
#include "AaConfigTag.h"
#include "AaCpuProfiler.h"
#include "AaError.h"
#include "AaFileShell.h"
#include "AaMemAdapter.h"
#include "AaOptions.h"
#include "AaPacketCapture.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "AaStartupTime.h"
#include "AaStatistics.h"
#include "AaSysCom.h"
#include "AaSysComGw.h"
#include "AaSysComKernelGw.h"
#include "AaSysComLink.h"
#include "AaSysInfo.h"
#include "AaSysLog.h"
#include "AaSysMbServer.h"
#include "AaSysTimeSync.h"
#include "AaTagNames.h"
#include "AaTbts.h"
#include "AaTestPort.h"
#include "AaTrbl.h"
#include "IPC.h"
#include "Startup.h"

namespace {
constexpr u32 featureShell = aaRadKey("AaShell");

i32 release(i32 argc, char** argv)
{
    AaOptions options(argc, argv, ":cs");
    if (argc <= 1 || options.wantHelp()) {
        aaShellUsage(argv[0], "QOX AaStartup Shell Release Command",
                     {"    %s [option]...", " ", "    -c    Prints QOX Release Tag to the shell.",
                      "    -s    Prints QOX Release Tag to the to system log.", ""});
        return -1;
    }
    for (int option; (option = options.next()) != -1;) {
        if (option == 'c')
            AaShellPrint("%s\r\n", QOX_LIB_VERSION_STRING);
        else if (option == 's')
            AaSysLogPrintE(Inf, featureShell, "%s\n", QOX_LIB_VERSION_STRING);
    }
    return 0;
}

i32 addShellCommands()
{
    return AaShellAddCommand("rel", "QOX release tag", release);
}
} // namespace

void AaStartupShellEeInit()
{
    AaShellEeStartup();
    if (AaConfigTagIsSet(aaTagShellStreamPort) || AaConfigTagIsSet(aaTagShellDgramPort)) {
        u32 stream = 0, datagram = 0;
        AaConfigTagGetU32(aaTagShellStreamPort, &stream);
        AaConfigTagGetU32(aaTagShellDgramPort, &datagram);
        AaShellApplicationStartup(u16(stream), u16(datagram));
    }
    const u32 isCe = AaStartupIsCeStartupMode();
    AaConfigTagAddShellCommands();
    AaConfigSvcRegistryAddShellCommands();
    AaConfigRadAddShellCommands();
    AaTrblAddShellCommands();
    AaTestPortClientAddShellCommands();
    AaTestPortServerAddShellCommands();
    AaTbtsAddShellCommands();
    AaFileAddShellCommands();
    AaMemAdapterAddShellCommands();
    addShellCommands();
    AaStartupTimeAddShellCommands();
    IPC_AddShellCommands();
    AaStatisticsAddShellCommands();
    AaSysLogAddShellCommands();
    AaSysInfoAddShellCommands();
    AaAllocationTraceAddShellCommands();
    AaSysMbAddShellCommands();
    AaSysTimeAddShellCommands(isCe);
    AaSysComAddShellCommands(isCe);
    AaSysComGwAddShellCommands();
    AaErrorAddShellCommands(isCe);
    AaCpuProfilerAddShellCommands();
    AaSysComKernelGwAddShellCommands();
    AaPacketCaptureAddShellCommands();
    AaSysComLinkAddShellCommands();
}
