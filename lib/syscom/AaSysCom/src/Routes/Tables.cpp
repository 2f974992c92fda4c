#include "AaMem.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "AaSysComRoutes.h"
#include "Print.h"
#include <cstdio>

namespace {

constexpr const char* hopObject = "AASYSCOM_SHMEM_ROUTING_DEST";
constexpr const char* linkObject = "AASYSCOM_SHMEM_ROUTING_LINK";
constexpr const char* bindObject = "AASYSCOM_SHMEM_ROUTING_BIND";
constexpr size_t hopObjectSize = 0x80000;
constexpr size_t linkObjectSize = aaSysComMaxLinks * sizeof(SAaSysComLinkRecord);
constexpr size_t bindObjectSize = 0x80000;
static_assert(linkObjectSize == 8008 && (aaSysComMaxHops + 1) * sizeof(SAaSysComHop) <= hopObjectSize &&
              (aaSysComMaxBinds + 1) * sizeof(SAaSysComBindRecord) <= bindObjectSize);

constinit std::atomic<SAaSysComLinkRecord*> links{nullptr};
constinit std::atomic<SAaSysComHop*> hops{nullptr};
constinit std::atomic<SAaSysComBindRecord*> binds{nullptr};
constinit std::atomic<SAaSysComLargeMsgReroutingInfo*> reroutings{nullptr};

template <class Record>
u32 stateOf(const Record& record)
{
    return __atomic_load_n(&record.state, __ATOMIC_ACQUIRE);
}
template <class Record>
void setState(Record& record, AaSysComRecordState state)
{
    __atomic_store_n(&record.state, u32(state), __ATOMIC_RELEASE);
}

// The records of a table; the first slot is 0 for links and 1 for hops and binds, whose ids are their slots.
template <class Record>
struct Table {
    Record* records;
    u32 first;
    u32 last;

    // The first record in use that the test accepts.
    template <class Test>
    Record* find(Test&& test) const
    {
        for (u32 i = first; records && i <= last; ++i) {
            const u32 state = stateOf(records[i]);
            if (state == AaSysComRecordState_NeverUsed)
                break;
            if (state == AaSysComRecordState_InUse && test(records[i]))
                return &records[i];
        }
        return nullptr;
    }
    template <class Visit>
    void forEach(Visit&& visit) const
    {
        find([&](Record& record) { return visit(record), false; });
    }
    // The lowest slot that can take a record, 0xFFFFFFFF when the table is full.
    u32 freeSlot() const
    {
        for (u32 i = first; i <= last; ++i)
            if (stateOf(records[i]) != AaSysComRecordState_InUse)
                return i;
        return 0xFFFFFFFF;
    }
    // Fills the slot before it comes into use.
    void put(u32 slot, Record record) const
    {
        Record& target = records[slot];
        record.state = target.state;
        target = record;
        setState(target, AaSysComRecordState_InUse);
    }
};

Table<SAaSysComLinkRecord> linkTable()
{
    return {links.load(std::memory_order_acquire), 0, aaSysComMaxLinks - 1};
}
Table<SAaSysComHop> hopTable()
{
    return {hops.load(std::memory_order_acquire), 1, aaSysComMaxHops};
}
Table<SAaSysComBindRecord> bindTable()
{
    return {binds.load(std::memory_order_acquire), 1, aaSysComMaxBinds};
}

const SAaSysComLinkRecord* findLink(u32 linkId)
{
    return linkTable().find([=](const SAaSysComLinkRecord& link) { return link.linkId == linkId; });
}

void count(std::atomic<u32> SAaSysComInfo::*counter, i32 change)
{
    if (SAaSysComInfo* info = aaSysComInfo())
        info->*counter += u32(change);
}

const SAaSysComHop* search(const Table<SAaSysComHop>& table, u16 nid, u16 cpid, u32 payloadSize)
{
    const SAaSysComHop* exact = nullptr;
    const SAaSysComHop* node = nullptr;
    table.forEach([&](const SAaSysComHop& hop) {
        if (hop.nid != nid || (hop.cpid != cpid && hop.cpid != 0xFFFF))
            return;
        const SAaSysComHop*& best = hop.cpid == cpid ? exact : node;
        if (best && best->metric <= hop.metric)
            return;
        const SAaSysComLinkRecord* link = findLink(hop.linkId);
        if (link && link->maxPduSize >= payloadSize)
            best = &hop;
    });
    return exact ? exact : node;
}

// Copies the records in use into pooled memory.
template <class Record>
u32 copyRecords(const Table<Record>& table, Record** copy, const char* function, const char* noTable,
                const char* mismatch)
{
    if (!table.records) {
        hopPrint.err(noTable, function, __LINE__);
        return 0;
    }
    u32 count = 0;
    table.forEach([&](const Record&) { ++count; });
    if (!count)
        return 0;
    auto* records = static_cast<Record*>(AaMemMalloc(u32(count * sizeof(Record))));
    if (!records) {
        hopPrint.err("[%s](%d) Could not allocate the memory!", function, __LINE__);
        return 0;
    }
    u32 copied = 0;
    table.forEach([&](const Record& record) {
        if (copied < count)
            records[copied] = record;
        ++copied;
    });
    if (copied != count) {
        hopPrint.err(mismatch, function, __LINE__, copied, count);
        AaMemUnRef(&records);
        return 0;
    }
    *copy = records;
    return count;
}

} // namespace

const SAaSysComHop* AaSysComRoutingTableFindHop(const void* message)
{
    const auto table = hopTable();
    if (!table.records) {
        print.err("init has not executed, cannot hop link");
        return nullptr;
    }
    const u32 receiver = aaMsg::receiver(message);
    const u16 nid = aaSysComNid(receiver);
    const u32 size = aaMsg::payloadSize(message);
    const SAaSysComHop* hop = search(table, nid, aaSysComCpid(receiver), size);
    const u16 ownNid = aaSysComOwnNid();
    const bool forThisNode = nid == AASYSCOM_NODE_LOCAL || (ownNid && nid == ownNid);
    if (hop || (forThisNode && aaSysComFlags.reroute.load(std::memory_order_relaxed)))
        return hop;
    const u16 boardDefault = nid | 0x00FF;
    hop = search(table, boardDefault, 0xFFFF, size);
    return hop ? hop : search(table, 0xFFFF, 0xFFFF, size);
}

TAaSysComCpid AaSysComRoutingTableGetLinkForHop(const SAaSysComHop* hop)
{
    if (!hop) {
        hopPrint.err("%s: hopHandle is NULL", __func__);
        return 0;
    }
    const SAaSysComLinkRecord* link = findLink(hop->linkId);
    if (!link)
        hopPrint.err("%s: hop->linkId not found", __func__);
    return link ? link->cpid : 0;
}

const SAaSysComLargeMsgReroutingInfo* findLMsgReroutingInfo(TAaSysComSicad receiver)
{
    const SAaSysComLargeMsgReroutingInfo* entry = reroutings.load(std::memory_order_acquire);
    for (u32 i = 0; entry && i < aaSysComMaxReroutings; ++i, ++entry) {
        const u32 address = __atomic_load_n(&entry->receiver, __ATOMIC_ACQUIRE);
        if (!address)
            break;
        if (address == receiver)
            return entry;
    }
    return nullptr;
}

u32 AaSysComRoutingTableAddLink(u32 linkId, TAaSysComCpid cpid, u32 headerArea, u32 trailerArea,
                                u32 maxPduSize)
{
    const auto table = linkTable();
    if (!table.records || findLink(linkId))
        return 0;
    const u32 slot = table.freeSlot();
    if (slot == 0xFFFFFFFF)
        return 0;
    table.put(slot, {linkId, cpid, 0, headerArea, trailerArea, maxPduSize, 0, 0});
    count(&SAaSysComInfo::links, 1);
    return linkId;
}

u32 AaSysComRoutingTableRemoveLink(u32 linkId)
{
    auto* link = const_cast<SAaSysComLinkRecord*>(findLink(linkId));
    if (!link)
        return 0;
    setState(*link, AaSysComRecordState_Removed);
    count(&SAaSysComInfo::links, -1);
    return linkId;
}

u32 AaSysComRoutingTableAddHop(TAaSysComSicad destination, u32 metric, u32 linkId)
{
    const auto table = hopTable();
    u32 hopId;
    if (!table.records || !findLink(linkId) || AaSysComRoutingTableGetHopId(destination, linkId, &hopId) == 0)
        return 0;
    const u32 slot = table.freeSlot();
    if (slot == 0xFFFFFFFF)
        return 0;
    table.put(slot, {metric, linkId, slot, aaSysComCpid(destination), aaSysComNid(destination), 0, 0});
    count(&SAaSysComInfo::hops, 1);
    return slot;
}

u32 AaSysComRoutingTableRemoveHop(u32 hopId)
{
    const auto table = hopTable();
    if (!table.records || !hopId || hopId > aaSysComMaxHops ||
        stateOf(table.records[hopId]) != AaSysComRecordState_InUse)
        return 0;
    setState(table.records[hopId], AaSysComRecordState_Removed);
    count(&SAaSysComInfo::hops, -1);
    return hopId;
}

u32 AaSysComRoutingTableAddBind(TAaSysComSicad destination, u32 linkId)
{
    const auto table = bindTable();
    u32 bindId;
    if (!table.records || !findLink(linkId) ||
        AaSysComRoutingTableGetBindId(destination, linkId, &bindId) == 0)
        return 0;
    const u32 slot = table.freeSlot();
    if (slot == 0xFFFFFFFF)
        return 0;
    table.put(slot, {linkId, slot, aaSysComCpid(destination), aaSysComNid(destination), 0});
    count(&SAaSysComInfo::binds, 1);
    return slot;
}

u32 AaSysComRoutingTableRemoveBind(u32 bindId)
{
    constexpr const char* function = "removeBindItemFromListUsingBindId";
    const auto table = bindTable();
    if (!table.records) {
        hopPrint.err("%s: bindItemHead is NULL", function);
        return 0;
    }
    if (bindId > aaSysComMaxBinds) {
        hopPrint.err("%s: bindId (0x%04x) is invalid.", function, bindId);
        return 0;
    }
    const AaSysComRegistryLock lock; // applications call this function directly
    if (!lock || !bindId || stateOf(table.records[bindId]) != AaSysComRecordState_InUse)
        return 0;
    setState(table.records[bindId], AaSysComRecordState_Removed);
    count(&SAaSysComInfo::binds, -1);
    return bindId;
}

template <class Record>
static u32 findId(const Table<Record>& table, TAaSysComSicad destination, u32 linkId, u32 Record::*id,
                  u32* found)
{
    *found = 0;
    if (!findLink(linkId))
        return 3;
    const Record* record = table.find([=](const Record& r) {
        return r.nid == aaSysComNid(destination) && r.cpid == aaSysComCpid(destination) && r.linkId == linkId;
    });
    if (!record)
        return 4;
    *found = record->*id;
    return 0;
}
u32 AaSysComRoutingTableGetHopId(TAaSysComSicad destination, u32 linkId, u32* hopId)
{
    return findId(hopTable(), destination, linkId, &SAaSysComHop::hopId, hopId);
}
u32 AaSysComRoutingTableGetBindId(TAaSysComSicad destination, u32 linkId, u32* bindId)
{
    return findId(bindTable(), destination, linkId, &SAaSysComBindRecord::bindId, bindId);
}

static SAaSysComHop* hopById(u32 hopId)
{
    return hopTable().find([=](const SAaSysComHop& hop) { return hop.hopId == hopId; });
}
void AaSysComRoutingTableSetHopQos(u32 hopId, u32 qos)
{
    if (SAaSysComHop* hop = hopById(hopId))
        hop->qos = qos;
    else
        hopPrint.err("Could not set QoS for hop id: 0x%04x, no such hop found", hopId);
}
u32 AaSysComRoutingTableGetHopQos(u32 hopId)
{
    const SAaSysComHop* hop = hopById(hopId);
    return hop ? hop->qos : 0;
}

u32 AaSysComRoutingGetAddedHopsCopy(SAaSysComHop** copy)
{
    if (!copy) {
        hopPrint.err("[%s](%d) Passing NULL pointer!", __func__, __LINE__);
        return 0;
    }
    return copyRecords(
        hopTable(), copy, __func__,
        "[%s](%d) Destination lookup table (containing added hops) is NULL! Initialization step was "
        "probably omitted!",
        "[%s](%d) Number of copied hops (%d) does not match the number of added hops (%d)!");
}
void AaSysComRoutingFreeAddedHopsCopy(SAaSysComHop** copy)
{
    if (copy && *copy)
        AaMemUnRef(copy);
}

u32 AaSysComRoutingGetAddedBindsCopy(SAaSysComBindRecord** copy)
{
    if (!copy) {
        hopPrint.err("[%s](%d) Passing NULL pointer!", __func__, __LINE__);
        return 0;
    }
    if (*copy) {
        hopPrint.err(
            "[%s](%d) Passing NULL pointer! *addedBindsCopy is not null, was initialized pointer passed?",
            __func__, __LINE__);
        return 0;
    }
    return copyRecords(bindTable(), copy, __func__,
                       "[%s](%d) Bind lookup table is NULL! Initialization step was probably omitted!",
                       "[%s](%d) Number of copied binds (%d) does not match the number of added binds (%d)!");
}
void AaSysComRoutingFreeAddedBindsCopy(SAaSysComBindRecord** copy)
{
    if (copy && *copy)
        AaMemUnRef(copy);
}

template <class Record>
static u32 applyToAll(const Table<Record>& table, u32 (*callback)(const Record*, void*), void* context)
{
    if (!table.records || !callback)
        return 1;
    u32 sum = 0;
    table.forEach([&](const Record& record) { sum += callback(&record, context); });
    return sum;
}
u32 AaSysComApplyToAllHops(u32 (*callback)(const SAaSysComHop*, void*), void* context)
{
    return applyToAll(hopTable(), callback, context);
}
u32 AaSysComApplyToAllBinds(u32 (*callback)(const SAaSysComBindRecord*, void*), void* context)
{
    return applyToAll(bindTable(), callback, context);
}
u32 AaSysComApplyToAllLinks(u32 (*callback)(const SAaSysComLinkRecord*, void*), void* context)
{
    return applyToAll(linkTable(), callback, context);
}

u32 printHop(char* buffer, u32 size, const SAaSysComHop* hop, u32 verbose)
{
    if (!buffer || !size || !hop)
        return 0;
    const char* format = verbose == 1 ? "HopId:0x%04x Destination:0x%04x%04x Metric:0x%x LinkId:0x%04x"
                                      : "0x%04x    0x%04x%04x    0x%-4x   0x%x";
    const int n =
        std::snprintf(buffer, size, format, hop->hopId, hop->nid, hop->cpid, hop->metric, hop->linkId);
    return n < 0 ? 0 : std::min(u32(n), size - 1);
}
u32 printBind(char* buffer, u32 size, const SAaSysComBindRecord* bind, u32 verbose)
{
    if (!buffer || !size || !bind)
        return 0;
    const char* format =
        verbose == 1 ? "BindId:0x%04x Destination:0x%04x%04x LinkId:0x%04x" : "0x%04x  0x%04x%04x   0x%x";
    const int n = std::snprintf(buffer, size, format, bind->bindId, bind->nid, bind->cpid, bind->linkId);
    return n < 0 ? 0 : std::min(u32(n), size - 1);
}

bool aaSysComRoutesAreMapped()
{
    return links.load() && hops.load() && binds.load();
}

void AaSysComRoutingTableCeInit()
{
    for (const auto& [name, size] :
         {std::pair{hopObject, hopObjectSize}, std::pair{linkObject, linkObjectSize},
          std::pair{bindObject, bindObjectSize}})
        if (!aaCreateSharedObject(name, size)) {
            print.err("%s: CreateShmObj returned error for %s.", __func__, name);
            return;
        }
    if (!aaCreateSharedObject(aaSysComReroutingObject, aaSysComReroutingObjectSize))
        print.err("%s: CreateShmObj returned error for %s.", __func__, aaSysComReroutingObject);
    AaSysComRoutingTableEeExit();
    AaSysComRoutingTableEeInit();
}

void AaSysComRoutingTableEeInit()
{
    aaMapSharedObject(hops, hopObject, hopObjectSize);
    aaMapSharedObject(links, linkObject, linkObjectSize);
    aaMapSharedObject(binds, bindObject, bindObjectSize);
    aaMapSharedObject(reroutings, aaSysComReroutingObject, aaSysComReroutingObjectSize);
}

void AaSysComRoutingTableCeExit()
{
    for (const char* name : {hopObject, linkObject, bindObject, aaSysComReroutingObject})
        CleanUpShm(name);
}

void AaSysComRoutingTableEeExit()
{
    hops = nullptr;
    links = nullptr;
    binds = nullptr;
    reroutings = nullptr;
}
