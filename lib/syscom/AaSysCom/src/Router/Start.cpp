#include "AaSysComInternal.h"
#include "AaClock.h"
#include "AaRTOSApi.h"
#include "AaSysComRoutes.h"
#include "AaSysComStart.h"
#include "Print.h"
#include <algorithm>
#include <unistd.h>
#include <vector>

namespace {

constexpr const char* registrySemaphore = "qox.service.aasyscom.usersem";
constexpr u32 joinBudgetMs = 500;

void openRegistryLock()
{
    if (aaSysComShared.registrySem.load())
        return;
    SAaSem* sem = nullptr;
    AaSemCreateNamedC(&sem, registrySemaphore, 1);
    aaSysComShared.registrySem = sem;
}

// Sends the shutdown message to all CPIDs of this process except the calling EU's. Returns their EUs.
std::vector<u32> sendShutdownToEus()
{
    const SAaSysComInfo* info = aaSysComInfo();
    const u32 maxCpids = info ? info->maxCpids : 0;
    const u16 nid = aaSysComOwnNid() ? aaSysComOwnNid() : u16(AASYSCOM_NODE_LOCAL);
    std::vector<u32> eus;
    for (u32 cpid = 1; cpid < maxCpids; ++cpid) {
        const u32 euId = aaSysComCpidOwner(cpid);
        if (!euId || euId == AaProEuCurrent() || AaRtos::processOfEu(euId) != AaProEeCurrent())
            continue;
        if (std::find(eus.begin(), eus.end(), euId) == eus.end())
            eus.push_back(euId);
        void* message = AaSysComMsgCreate(AASYSCOM_EU_SHUTDOWN_MSG, 0, aaSysComAddress(u16(cpid), nid));
        if (!message) {
            print.err("Failed to send shutdown message to cpid=0x%x (euid=0x%x)", cpid, euId);
            continue;
        }
        AaSysComMsgSendS(&message, aaSysComAddress(AASYSCOM_EU_SHUTDOWN_CPID, nid));
        print.in(__func__).dbg("Shutdown message sent to cpid=0x%x (euid=0x%x)", cpid, euId);
    }
    return eus;
}

void join(const std::vector<u32>& eus)
{
    constexpr const char* function = "AaSysComRouter_ExitEe";
    const u64 end = aaNow() + joinBudgetMs * aaMillisecond;
    const auto left = [=] { return u32((end - std::min(end, aaNow())) / aaMillisecond); };
    const auto runs = [](u32 euId) { return AaRtos::processOfEu(euId) == AaProEeCurrent(); };
    std::vector<u32> others;
    for (const u32 euId : eus) {
        if (!runs(euId) || euId == AaProEeCurrent())
            continue;
        if (AaRtos::isExitNear() ||
            !AaProEuCheckJoinable(euId)) { // near the exit, threads last as long as the process
            others.push_back(euId);
            continue;
        }
        const u32 budget = left();
        if (!budget) {
            print.in(function).inf("waits no longer");
            return;
        }
        if (const i32 result = AaProEuWaitForEu(euId, budget))
            print.in(function).wrn("failed for euId=0x%x result=%d", euId, result);
    }
    if (const u32 rest = others.empty() ? 0 : left())
        print.in(function).inf("There are non-joinable threads, sleep=%u ms.", rest);
    while (left() && std::any_of(others.begin(), others.end(), runs))
        usleep(1000);
}

} // namespace

void AaSysComRouter_InitCe()
{
    AaSysComRoutingTableCeInit();
    AaSemUnlink(registrySemaphore);
    aaSysComShared.registrySem = nullptr;
    openRegistryLock();
}

void AaSysComRouter_InitEe()
{
    AaSysComRoutingTableEeInit();
    openRegistryLock();
}

void AaSysComRouter_ExitCe()
{
    AaSysComRoutingTableCeExit();
    AaSemUnlink(registrySemaphore);
}

void AaSysComRouter_ExitEe()
{
    AaSysComRoutingTableEeExit();
    AaRtos::stopFollows();
    join(sendShutdownToEus());
    AaSysComCleanupCpids();
    // The semaphore stays open: an EU that could not be joined may still hold the lock.
    aaSysComShared.formerRegistrySem = aaSysComShared.registrySem.exchange(nullptr);
}
