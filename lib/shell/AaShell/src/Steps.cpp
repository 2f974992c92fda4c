// The variables through which the steps are called.
#include "AaShellSteps.h"

#define STEP(Name) decltype(aaShell##Name) aaShell##Name = AaShell##Name

STEP(OutputGet);
STEP(OutputSet);
STEP(OutputClear);
STEP(OutputVPrint);
STEP(OutputFileSet);
STEP(OutputFileClear);
STEP(OutputUdpSet);
STEP(OutputUdpClear);
STEP(CommandExecute);
STEP(CommandForEachUnsafe);
STEP(RouterSet);
STEP(RouterClear);
STEP(RouterRouteCmd);
STEP(HelpExec);
STEP(HelpPrepare);
STEP(UtilsTrimWhitespaces);
STEP(UtilsCopyStringAtPosition);
STEP(InitInetSocket);
STEP(InitWaitFdOrShutdown);
STEP(GetCmd);
STEP(HandleCmd);
STEP(ProcessInitCe);
STEP(ProcessInitEe);
STEP(ProcessUninitEe);
STEP(ProcessRouteCmd);
STEP(ProcessRouteToEuIdUnsafe);
STEP(ProcExec);
STEP(ServerSicInitCe);
STEP(ServerSicInitEe);
STEP(ServerSicUninitEe);
STEP(ServerSicRouteCmd);
STEP(ServerSicRouteToTarget);
