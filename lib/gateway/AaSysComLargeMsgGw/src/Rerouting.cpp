/*
 * Keeps the rerouting table in a shared memory object and answers the requests that change it.
 * Both handlers go through serve, which creates the response, checks the entry, calls the change
 * named by the Operation and sends the entry back with a status. Used entries stay packed at the
 * front of the table; m_nextFreeReroutingInfo counts them, and lookups search just that part.
 */
#include "Rerouting.h"
#include "AaSharedObject.h"
#include "AaSysComInternal.h"
#include "Print.h"

namespace AaLargeMsgGw {

namespace {

// The payload of both responses: the entry as it was requested, then the outcome.
struct Response {
    SAaSysComLargeMsgReroutingInfo entry;
    u32 status;
};
static_assert(sizeof(Response) == 12);

// Both halves of the address and the target node must lie in 1 to 0xFFFD, so 0, 0xFFFE and 0xFFFF
// are refused. A target of 0 could not work, because checkRerouting returns 0 for an address that
// is not rerouted.
bool validateReroutingInfo(const SAaSysComLargeMsgReroutingInfo& entry)
{
    const auto isValid = [](u16 id) { return id >= 1 && id <= 0xFFFD; };
    return isValid(aaSysComCpid(entry.receiver)) && isValid(aaSysComNid(entry.receiver)) &&
           isValid(entry.nid);
}

// Writes the address last, because readers search for it.
void store(SAaSysComLargeMsgReroutingInfo& slot, SAaSysComLargeMsgReroutingInfo entry)
{
    slot.nid = entry.nid;
    __atomic_store_n(&slot.receiver, entry.receiver, __ATOMIC_RELEASE);
}

} // namespace

// Holds what differs between adding and removing. The formats must fit the arguments in serve: all
// begin with two strings, then noPayload takes two pointers and invalid takes two numbers.
struct ReroutingTable::Operation {
    TAaSysComMsgId responseId;
    u32 (ReroutingTable::*change)(const Entry&, const char*);
    const char* function;
    const char* noResponse;
    const char* noPayload;
    const char* invalid;
};

ReroutingTable::ReroutingTable()
{
    // Clearing the object drops entries of an earlier run, which matches the count that starts at
    // 0.
    if (aaMapSharedObject(entries_, aaSysComReroutingObject, aaSysComReroutingObjectSize))
        std::memset(entries_, 0, aaSysComReroutingObjectSize);
    else
        AaFeaturePrint{aaRadKey("AaSysCom")}.err(
            "%s(): AASYSCOM_SHMEM_LARGEMSG_REROUTING_INFO shared memory open failed.", "onThreadStart");
}

ReroutingTable::~ReroutingTable()
{
    if (entries_)
        UnmapShmObj(entries_, aaSysComReroutingObjectSize);
}

ReroutingTable::Entry* ReroutingTable::lookupReroutingInfo(TAaSysComSicad receiver) const
{
    // Without a table the pointer is NULL and the count is 0, so the range is empty and nothing is
    // found.
    Entry* const end = entries_ + m_nextFreeReroutingInfo;
    Entry* const found = std::ranges::find(entries_, end, receiver, &Entry::receiver);
    return found == end ? nullptr : found;
}

TAaSysComNid ReroutingTable::checkRerouting(TAaSysComSicad receiver) const
{
    // Only addresses on this node are looked up, and only while large rerouting is switched on.
    if (!aaSysComFlags.largeReroute || aaSysComNid(receiver) != aaSysComOwnNid())
        return 0;
    const Entry* entry = lookupReroutingInfo(receiver);
    return entry ? entry->nid : 0;
}

u32 ReroutingTable::add(const Entry& entry, const char* function)
{
    if (!entries_)
        return EAaSysComLargeMsgReroutingStatus_Failed;
    // An address can be in the table once. A second add is refused even with another target, so
    // changing a target takes a remove and then an add.
    if (lookupReroutingInfo(entry.receiver)) {
        print.wrn("%s%s(): re-routing info for 0x%x already exists", prefix, function, entry.receiver);
        return EAaSysComLargeMsgReroutingStatus_Exists;
    }
    if (m_nextFreeReroutingInfo >= aaSysComMaxReroutings) {
        print.wrn("%s%s(): re-routing info cannot be added. Max number %u of reroutings configured", prefix,
                  function, aaSysComMaxReroutings);
        return EAaSysComLargeMsgReroutingStatus_TableFull;
    }
    store(entries_[m_nextFreeReroutingInfo++], entry);
    print.inf("%s%s(): re-routing for 0x%x (target nid 0x%x) successfully added", prefix, function,
              entry.receiver, entry.nid);
    return EAaSysComLargeMsgReroutingStatus_Ok;
}

u32 ReroutingTable::remove(const Entry& entry, const char* function)
{
    Entry* found = lookupReroutingInfo(entry.receiver);
    if (!found) {
        print.wrn("%s%s(): re-routing info already removed", prefix, function);
        return EAaSysComLargeMsgReroutingStatus_NotFound;
    }
    // Closes the gap with the last entry. With A, B and C in the table and B to go, the count
    // drops to 2, C is written over B, and the old place of C is cleared. Copying before clearing
    // keeps C in the table throughout. If the entry is itself the last, it is copied onto itself
    // and then cleared.
    Entry& last = entries_[--m_nextFreeReroutingInfo];
    store(*found, last);
    store(last, {});
    print.inf("%s%s(): re-routing info for remoteSicad: 0x%x removed", prefix, function, entry.receiver);
    return EAaSysComLargeMsgReroutingStatus_Ok;
}

void ReroutingTable::serve(const AaMessage& request, const Operation& operation)
{
    // The response comes first, so the table stays unchanged when the requester could not be told
    // the outcome.
    AaMessage response = request.createReply(operation.responseId, sizeof(Response));
    if (!response)
        return print.wrn(operation.noResponse, prefix, operation.function);
    Response answer{request.as<Entry>(), EAaSysComLargeMsgReroutingStatus_Failed};
    // A request too short for an entry keeps the Failed status set above.
    if (request.size() < sizeof(Entry)) {
        print.wrn(operation.noPayload, prefix, operation.function, request.payload(), response.payload());
    } else if (!validateReroutingInfo(answer.entry)) {
        print.wrn(operation.invalid, prefix, operation.function, answer.entry.receiver, answer.entry.nid);
        answer.status = EAaSysComLargeMsgReroutingStatus_Invalid;
    } else {
        answer.status = (this->*operation.change)(answer.entry, operation.function);
    }
    aaStore(response.payload(), answer);
    response.send(gatewayOf(aaSysComOwnNid()));
}

void ReroutingTable::handleAddRequest(const AaMessage& request)
{
    serve(request,
          {AASYSCOM_LMSGW_ADD_REROUTING_RESP_MSG, &ReroutingTable::add, __func__,
           "%s%s(): adding re-routing info failed. Cannot create response message.",
           "%s%s(): adding re-routing info failed. Cannot get message payload [reqPayload = %p, respPayload "
           "= %p].",
           "%s%s(): re-routing info cannot be added. Validation failed: rerouteSicad 0x%u, targetNid 0x%u"});
}

void ReroutingTable::handleRemoveRequest(const AaMessage& request)
{
    // The whole entry is validated here too, so a removal needs a valid target node although
    // remove searches by address alone.
    serve(
        request,
        {AASYSCOM_LMSGW_REMOVE_REROUTING_RESP_MSG, &ReroutingTable::remove, __func__,
         "%s%s(): removing re-routing info failed. Cannot create response message.",
         "%s%s(): removing re-routing info failed. Cannot get message payload  [reqPayload = %p, respPayload "
         "= %p].",
         "%s%s(): re-routing info cannot be removed. Validation failed: rerouteSicad 0x%u, targetNid 0x%u"});
}

} // namespace AaLargeMsgGw
