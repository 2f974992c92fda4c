// Messages between the supervision calls and the load supervision service. All words are in host order.
#pragma once
#include "AaProLoad.h"
#include "AaSysTimer.h"

constexpr TAaSysComCpid AAPRO_CMSS_CPID = 0x62A;
constexpr char supervisionDisabledTag[] = "qox.service.aapro.supervision.disabled"; // u16

enum LoadMessage : TAaSysComMsgId {
    AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG = 0x0B4B,
    AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_RESP_MSG = 0x0B4C, // u32 id; 0 if refused
    AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG = 0x0B4D,    // u32 id, like all below without a struct
    AAPRO_CE_CPULOAD_SUPERVISION_TIMER_MSG = 0x0B4E,
    AAPRO_CE_CPULOAD_SUPERVISION_LOGTIMER_MSG = 0x0B4F,
    AAPRO_CE_MEMORY_SUPERVISION_REGISTER_REQ_MSG = 0x0B50,
    AAPRO_CE_MEMORY_SUPERVISION_REGISTER_RESP_MSG = 0x0B51,
    AAPRO_CE_MEMORY_SUPERVISION_DEREGISTER_MSG = 0x0B52,
    AAPRO_CE_MEMORY_SUPERVISION_TIMER_MSG = 0x0B53
};

struct SAaProCeCpuloadSupervisionRegisterReqMsg {
    u32 level;
    u32 interval; // seconds
    u32 type;
    u32 logging;
    u32 sicAddr;
};
struct SAaProCeMemorySupervisionRegisterReqMsg {
    u32 level;
    u32 sicAddr;
};
static_assert(sizeof(SAaProCeCpuloadSupervisionRegisterReqMsg) == 20 &&
              sizeof(SAaProCeMemorySupervisionRegisterReqMsg) == 8 &&
              sizeof(SAaProCeCpuloadSupervisionIndMsg) == 24 &&
              sizeof(SAaProCeMemorySupervisionIndMsg) == 12);

// Returns the address of a CPID on this node. Also works before the node's id is known.
TAaSysComSicad ownAddress(TAaSysComCpid cpid);

// Sends size bytes from the service. who is the function's name for the error report if no message can be
// created.
void sendFromService(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver,
                     const char* who);

// Sends a message with this id to the service once per period.
TAaSysTimerId startSupervisionTimer(TAaSysComMsgId id, TAaProMeasurementIdType measurement,
                                    u32 periodSeconds);
