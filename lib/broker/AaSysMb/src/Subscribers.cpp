#include "Subscribers.h"
#include "AaRTOSApi.h"
#include "AaSharedObject.h"
#include "AaSysCom.h"
#include "AaSysMb.h"
#include <array>

namespace {

using Zone = std::array<std::atomic<u32>, 0x10000>; // the process of each CPID
using Table = std::array<Zone, 2>;                  // the local and the global zone
static_assert(sizeof(Table) == 2 * 4 * 0x10000);

constexpr auto* objectName = "AASYSMB_SHMEM_SUBSCRIBERS";
constinit std::atomic<Table*> table{nullptr};

} // namespace

bool aaMbSubscribersCreate()
{
    table = nullptr;
    return aaCreateSharedObject(objectName, sizeof(Table)) && aaMapSharedObject(table, objectName);
}

void aaMbSubscribersMap()
{
    aaMapSharedObject(table, objectName);
}

void aaMbSubscribersRemove()
{
    CleanUpShm(objectName);
}

u32 aaMbLastSubscriber(u32 zone, TAaSysComCpid cpid)
{
    const Table* processes = table;
    return processes ? (*processes)[zone == EAaSysMbZone_Global][cpid].load() : 0;
}

u32 aaMbExchangeSubscriber(u32 zone, TAaSysComCpid cpid, u32 process)
{
    Table* processes = table;
    return processes ? (*processes)[zone == EAaSysMbZone_Global][cpid].exchange(process) : 0;
}

u32 aaMbProcessOf(TAaSysComSicad client)
{
    return AaRtos::processOfEu(AaSysComUserQueryEuid(AaSysComSicadGetCpid(client)));
}
