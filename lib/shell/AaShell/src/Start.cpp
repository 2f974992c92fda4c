// Start and stop of a process's shell.
#include "AaConfigTag.h"
#include "AaPro.h"
#include "AaSysCom.h"
#include "AaTagNames.h"
#include "Core/CommandTable.h"
#include "Processes/ProcessTable.h"
#include "Servers/Connection.h"
#include "Servers/Servers.h"
#include <cerrno>
#include <cstring>

u32 aaShellEeInitialized = 0;
u32 aaShellSrvEuId = AAPRO_EU_NONE;
u32 aaShellRouterStreamSrvEuId = AAPRO_EU_NONE;
u32 aaShellRouterDgramSrvEuId = AAPRO_EU_NONE;

namespace {
constexpr u32 stackSize = 4096;
constexpr TAaProEuPriority priority = 10;
constexpr u32 stopMs = 200; // the longest wait for each server

void setStarted(u32 started)
{
    __atomic_store_n(&aaShellEeInitialized, started, __ATOMIC_RELEASE);
}

void startShell()
{
    if (aaShellIsStarted())
        return;
    aaShellStopEventOpen();
    AaShellCommandInit();
    setStarted(1);
    AaShellAddAaShellCommands();
    aaShellProcessInitEe();
    aaShellServerSicInitEe();
}

bool startServer(u32* euId, const char* name, TAaProEuEntryPoint entry, const u16* port = nullptr)
{
    return AaSysComEuCreateAndStartExternalJoin(euId, name, entry, stackSize,
                                                EAaProEuSchedulingPolicy_Background, priority, 0, port,
                                                port ? sizeof *port : 0) == 0;
}

// Returns false when the server still runs a command.
bool serverHasEnded(u32* euId)
{
    if (!AaProEuIsEuIdValid(*euId))
        return true;
    const i32 result = AaProEuWaitForEu(*euId, stopMs);
    *euId = AAPRO_EU_NONE;
    return result == 0 || result == EINVAL;
}
} // namespace

void AaShellCeStartup(void)
{
    print.inf("%s(): enter", __func__);
    aaShellProcessInitCe();
    aaShellServerSicInitCe();
}

void AaShellCeShutdown(void) {}

void AaShellEeStartup(void)
{
    print.inf("%s: AaShell EE startup enter", __func__);
    startShell();
    if (startServer(&aaShellSrvEuId, "AaShellSrv", AaShellSrv))
        print.dbg("%s: AaShellSrv startup ready", __func__);
    else
        print.err("%s: AaShellSrv startup failed", __func__);
    if (AaConfigTagSetU32(aaTagShellOnline, 1))
        print.wrn("%s: Cannot set up %s tag", __func__, aaTagShellOnline);
}

u32 AaShellApplicationStartup(u16 streamPort, u16 datagramPort)
{
    print.inf("%s: enter", __func__);
    startShell();
    const struct {
        u16 port;
        u32* euId;
        const char* name;
        TAaProEuEntryPoint entry;
    } servers[] = {
        {streamPort, &aaShellRouterStreamSrvEuId, "AaShellRouterStreamSrv", AaShellRouterStreamSrv},
        {datagramPort, &aaShellRouterDgramSrvEuId, "AaShellRouterDgramSrv", AaShellRouterDgramSrv}};
    u32 failures = 0;
    for (const auto& server : servers) {
        if (!server.port)
            continue;
        if (startServer(server.euId, server.name, server.entry, &server.port)) {
            print.dbg("%s: %s startup on port %d", __func__, server.name, server.port);
        } else {
            print.err("%s: %s startup failed", __func__, server.name);
            ++failures;
        }
    }
    if (AaConfigTagSetU32(aaTagShellOnline, 1)) {
        print.wrn("%s: cannot set up %s tag ", __func__, aaTagShellOnline);
        ++failures;
    }
    return failures;
}

// If a command still runs, everything that it may use is kept: the process ends anyway.
void AaShellEeShutdown(void)
{
    if (!aaShellIsStarted())
        return;
    bool idle = true;
    if (!aaShellStopEventIsOpen() || !aaShellStopEventSet()) {
        print.err("%s: Writing to shutdown fd failed, EU shutdown failed: %s", __func__, strerror(errno));
        idle = false;
    } else {
        print.inf("%s: Waiting EUs shutdown", __func__);
        for (u32* euId : {&aaShellSrvEuId, &aaShellRouterStreamSrvEuId, &aaShellRouterDgramSrvEuId})
            idle &= serverHasEnded(euId);
        print.inf("%s: EUs shutdown completed", __func__);
    }
    if (AaConfigTagSetU32(aaTagShellOnline, 0))
        print.wrn("%s: Cannot set up %s tag", __func__, aaTagShellOnline);
    if (idle) {
        aaShellServerSicUninitEe();
        aaShellProcessUninitEe();
        AaShellCommandsDeinit();
        aaShellStopEventClose();
    } else {
        AaShellProcessDataClear();
    }
    setStarted(0);
}
