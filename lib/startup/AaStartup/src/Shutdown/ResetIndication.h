#pragma once
#include "AaBase.h"

constexpr u16 AASTARTUP_DISPATCHER_CPID = 0x65D;
constexpr u16 resetIndicationId = 0x153D; // payload: u32 resetType
constexpr u16 resetAckId = 0x153E;        // no payload

void* AaStartupHandleResetIndMsg(void** message);
