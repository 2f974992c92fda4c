// The daemon's EU that runs the command lines of other nodes, one after the other.
#include "AaConfigTag.h"
#include "AaServiceEu.h"
#include "AaSysComMsg.h"
#include "AaSysMb.h"
#include "AaTagNames.h"
#include "Chunks.h"
#include <atomic>

namespace {
constexpr char step[] = "AaShellServerSic";

std::atomic<bool> subscribed{false};

// The broker hands a subscription over to its server as soon as there is one.
void subscribe()
{
    const u32 status =
        AaSysMbSubscribe(AASHELL_CMD_EXEC_REQ_MSG, aaSysComAddress(AASHELL_SIC_CPID, AASYSCOM_NODE_LOCAL),
                         EAaSysMbSubsMode_NewOnly, EAaSysMbZone_Global);
    subscribed = status == 0;
    if (status)
        print.wrn("%s: AaSysMbSubscribe for AASHELL_CMD_EXEC_REQ_MSG failed, status = %u", step, status);
}

void onBrokerServer(const char*, const void* value, u32 length)
{
    if (length == sizeof(u32) && aaLoad<u32>(value) && !subscribed)
        subscribe();
}

void execute(AaMessage& message)
{
    const auto request = message.as<SAaShellCmdExecReq>();
    std::string line(request.command, aaTextLength(request.command, sizeof request.command));
    ChunkOutput output(message.sender(), request.compression && aaShellMayCompress());
    aaShellRouterRouteCmd(line.data());
    output.finish();
}

void serve()
{
    AaServer server(print, step, {{AASHELL_CMD_EXEC_REQ_MSG, sizeof(SAaShellCmdExecReq), execute}});
    server.onUnknown = [](AaMessage& message) { print.wrn("%s: Unknown message 0x%X", step, message.id()); };
    server.onShort = [](AaMessage&) { print.wrn("%s: AaShellServerSicCmdExecReqEndianess failed", step); };
    server.run();
}

constinit AaServiceEu serviceEu({step, {AASHELL_SIC_CPID}, 4096, 10}, serve);
} // namespace

void AaShellServerSicInitCe()
{
    const AaServiceEu::Start result = serviceEu.start();
    if (result == AaServiceEu::Start::NoEu)
        return print.wrn("%s: AaShellServerSic CE startup failed", __func__);
    if (result == AaServiceEu::Start::NoCpid)
        return print.wrn("%s: AaSysComEuUserRegister failed", step);
    subscribe();
    AaConfigTagRegister(aaTagBrokerServerOnline, onBrokerServer);
    print.inf("%s: started, cpId 0x%X", step, AASHELL_SIC_CPID);
    print.inf("%s: AaShellServerSic CE startup ready", __func__);
}
