// The node's table of addresses whose large messages go to another node. Only the gateway's EU writes it. The
// routers of all processes read it without a lock, up to the first empty entry.
#pragma once
#include "AaMessage.h"
#include "AaSysComRoutes.h"

namespace AaLargeMsgGw {

class ReroutingTable {
public:
    ReroutingTable();
    ~ReroutingTable();
    ReroutingTable(const ReroutingTable&) = delete;
    ReroutingTable& operator=(const ReroutingTable&) = delete;

    TAaSysComNid checkRerouting(TAaSysComSicad receiver) const; // 0: it is not rerouted
    void handleAddRequest(const AaMessage& request);
    void handleRemoveRequest(const AaMessage& request);

private:
    using Entry = SAaSysComLargeMsgReroutingInfo;
    struct Operation;

    void serve(const AaMessage& request, const Operation& operation);
    u32 add(const Entry& entry, const char* function);
    u32 remove(const Entry& entry, const char* function);
    Entry* lookupReroutingInfo(TAaSysComSicad receiver) const;

    Entry* entries_ = nullptr; // NULL: the node has no table
    u32 m_nextFreeReroutingInfo = 0;
};

} // namespace AaLargeMsgGw
