// The routing tables: links, hops, binds and large-message reroutings, each a shared-memory object of fixed
// records.
//
// A search ends at the first record that was never used. It skips removed records, which may be used again.
// Change the tables only with AaSysComRegistryLock held. Lookups take no lock, so a record is filled before
// its state changes to "in use".
#pragma once
#include "AaSysComTypes.h"

enum AaSysComRecordState : u32 {
    AaSysComRecordState_NeverUsed = 0,
    AaSysComRecordState_InUse = 1,
    AaSysComRecordState_Removed = 2
};

struct SAaSysComLinkRecord {
    u32 linkId;
    u16 cpid; // of the EU that carries the messages
    u16 reserved;
    u32 headerArea;
    u32 trailerArea;
    u32 maxPduSize; // payload bytes
    u32 reserved2;
    u32 state;
};
struct SAaSysComBindRecord {
    u32 linkId;
    u32 bindId;
    u16 cpid;
    u16 nid;
    u32 state;
};
struct SAaSysComLargeMsgReroutingInfo {
    u32 receiver; // 0 ends the list
    u16 nid;
    u16 reserved;
};
static_assert(sizeof(SAaSysComLinkRecord) == 28 && sizeof(SAaSysComHop) == 24 &&
                  sizeof(SAaSysComBindRecord) == 16 && sizeof(SAaSysComLargeMsgReroutingInfo) == 8,
              "every process of the node reads them");

constexpr u32 aaSysComMaxLinks = 286;
constexpr u32 aaSysComMaxHops = 21844; // hop and bind ids are their slots, from 1
constexpr u32 aaSysComMaxBinds = 32767;
constexpr u32 aaSysComMaxReroutings = 127;
constexpr const char* aaSysComReroutingObject = "AASYSCOM_SHMEM_LARGEMSG_REROUTING_INFO";
constexpr u32 aaSysComReroutingObjectSize = 1024;

// The router's lookups.
const SAaSysComHop* AaSysComRoutingTableFindHop(const void* message);
TAaSysComCpid AaSysComRoutingTableGetLinkForHop(const SAaSysComHop* hop);
const SAaSysComLargeMsgReroutingInfo* findLMsgReroutingInfo(TAaSysComSicad receiver);

// Changes. Call these with the lock held. They return ids, or 0 on failure.
u32 AaSysComRoutingTableAddLink(u32 linkId, TAaSysComCpid cpid, u32 headerArea, u32 trailerArea,
                                u32 maxPduSize);
u32 AaSysComRoutingTableRemoveLink(u32 linkId);
u32 AaSysComRoutingTableAddHop(TAaSysComSicad destination, u32 metric, u32 linkId);
u32 AaSysComRoutingTableRemoveHop(u32 hopId);
u32 AaSysComRoutingTableAddBind(TAaSysComSicad destination, u32 linkId);

u32 AaSysComRoutingTableGetHopId(TAaSysComSicad destination, u32 linkId, u32* hopId);
u32 AaSysComRoutingTableGetBindId(TAaSysComSicad destination, u32 linkId, u32* bindId);
void AaSysComRoutingTableSetHopQos(u32 hopId, u32 qos);
u32 AaSysComRoutingTableGetHopQos(u32 hopId);

// For lists: copies of a table (to release with the Free call), visits of all records in use, and texts.
u32 AaSysComRoutingGetAddedHopsCopy(SAaSysComHop** hops);
void AaSysComRoutingFreeAddedHopsCopy(SAaSysComHop** hops);
u32 AaSysComRoutingGetAddedBindsCopy(SAaSysComBindRecord** binds);
void AaSysComRoutingFreeAddedBindsCopy(SAaSysComBindRecord** binds);
u32 AaSysComApplyToAllHops(u32 (*callback)(const SAaSysComHop* hop, void* context), void* context);
u32 AaSysComApplyToAllBinds(u32 (*callback)(const SAaSysComBindRecord* bind, void* context), void* context);
u32 AaSysComApplyToAllLinks(u32 (*callback)(const SAaSysComLinkRecord* link, void* context), void* context);
u32 printHop(char* buffer, u32 size, const SAaSysComHop* hop, u32 verbose);
u32 printBind(char* buffer, u32 size, const SAaSysComBindRecord* bind, u32 verbose);

// Start and stop.
bool aaSysComRoutesAreMapped();
void AaSysComRoutingTableCeInit();
void AaSysComRoutingTableEeInit();
void AaSysComRoutingTableCeExit();
void AaSysComRoutingTableEeExit();
