/*
 * Keeps the table in shared memory and reads and exchanges its entries atomically, so processes
 * need no common lock. It has to be created or mapped first; until then both accessors return a
 * default owner and store nothing.
 */
#include "Subscribers.h"
#include "AaSharedObject.h"
#include "AaSysMb.h"
#include <array>

namespace {

using Zone = std::array<std::atomic<AaSysComOwner>, 0x10000>; // the owner of each CPID
using Table = std::array<Zone, 2>;                            // the local and the global zone
// Processes share the raw memory, so an entry must be exactly 8 bytes: 2 * 8 * 65536 gives
// 1048576.
static_assert(sizeof(Table) == 2 * 8 * 0x10000);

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

AaSysComOwner aaMbLastSubscriber(u32 zone, TAaSysComCpid cpid)
{
    const Table* owners = table;
    // The comparison is the index: 1 for the global zone, 0 for any other value.
    return owners ? (*owners)[zone == EAaSysMbZone_Global][cpid].load() : AaSysComOwner{};
}

AaSysComOwner aaMbExchangeSubscriber(u32 zone, TAaSysComCpid cpid, const AaSysComOwner& owner)
{
    Table* owners = table;
    return owners ? (*owners)[zone == EAaSysMbZone_Global][cpid].exchange(owner) : AaSysComOwner{};
}
