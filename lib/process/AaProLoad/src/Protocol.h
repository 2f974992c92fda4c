// Messages between the supervision calls and the load supervision service. Words in host order.
#pragma once
#include "AaProLoad.h"
#include "AaSysTimer.h"

constexpr TAaSysComCpid loadSupervisionCpid = 0x62A;
constexpr char supervisionDisabledTag[] = "qox.service.aapro.supervision.disabled"; // u16

enum LoadMessage : TAaSysComMsgId {
    AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_REQ_MSG = 0x0B4B,
    AAPRO_CE_CPULOAD_SUPERVISION_REGISTER_RESP_MSG = 0x0B4C, // u32 id, 0 refused
    AAPRO_CE_CPULOAD_SUPERVISION_DEREGISTER_MSG = 0x0B4D,    // u32 id, as all that follow without a struct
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

// (CPID, own node), also while the own node is not known.
TAaSysComSicad ownAddress(TAaSysComCpid cpid);

// Sends size bytes from the service; who names the caller in the report when there is no message.
void sendFromService(TAaSysComMsgId id, const void* payload, u32 size, TAaSysComSicad receiver,
                     const char* who);

// A message with the id comes to the service every period.
TAaSysTimerId startSupervisionTimer(TAaSysComMsgId id, TAaProMeasurementIdType measurement,
                                    u32 periodSeconds);
