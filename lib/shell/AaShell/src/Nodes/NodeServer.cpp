// The daemon's EU that receives the command lines of other nodes. Each line runs in its own EU: a long
// command doesn't delay others, and a line may come back to this node through other nodes. When 8 commands
// run, the next one waits up to a second and is then refused.
#include "AaConfigTag.h"
#include "AaServiceEu.h"
#include "AaSysComMsg.h"
#include "AaSysMb.h"
#include "AaTagNames.h"
#include "Chunks.h"
#include <atomic>
#include <semaphore>

namespace {
constexpr char step[] = "AaShellServerSic";
constexpr u32 stackSize = 4096;
constexpr TAaProEuPriority priority = 10;

struct Command {
    TAaSysComSicad requester;
    SAaShellCmdExecReq request;
};
std::counting_semaphore<> freePlaces{8};

// Waits up to a second for a free place. Requesters usually wait two seconds, so after a refusal, the next
// ones are refused at once.
bool takePlace()
{
    static bool areTaken = false;
    areTaken = !freePlaces.try_acquire_for(std::chrono::seconds(areTaken ? 0 : 1));
    return !areTaken;
}

std::atomic<bool> subscribed{false};

// The local broker forwards the subscription to its server as soon as there is one.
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

u32 run(void* command)
{
    const struct Place {
        ~Place() { freePlaces.release(); }
    } place;
    const auto& [requester, request] = *static_cast<Command*>(command);
    std::string line(request.command, aaTextLength(request.command, sizeof request.command));
    ChunkOutput output(requester, request.compression && aaShellMayCompress());
    aaShellRouterRouteCmd(line.data());
    output.finish();
    return 0;
}

void execute(AaMessage& message)
{
    Command command{message.sender(), message.as<SAaShellCmdExecReq>()};
    if (!takePlace()) {
        ChunkOutput output(command.requester, false);
        AaShellPrint("The node is busy with commands of other nodes\r\n");
        return output.finish(shellBadAnswer);
    }
    TAaProEuId eu;
    if (AaSysComEuCreateAndStart(&eu, "AaShellCommand", run, stackSize, priority, &command, sizeof command))
        run(&command);
}

void serve()
{
    AaServer server(print, step, {{AASHELL_CMD_EXEC_REQ_MSG, sizeof(SAaShellCmdExecReq), execute}});
    server.onUnknown = [](AaMessage& message) { print.wrn("%s: Unknown message 0x%X", step, message.id()); };
    server.onShort = [](AaMessage&) { print.wrn("%s: AaShellServerSicCmdExecReqEndianess failed", step); };
    server.run();
}

constinit AaServiceEu serviceEu({step, {AASHELL_SIC_CPID}, stackSize, priority}, serve);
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
