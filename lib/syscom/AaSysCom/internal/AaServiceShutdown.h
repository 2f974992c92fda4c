// What a process that stops sends to the EUs of its own services. It has no payload.
#pragma once
#include "AaSysComTypes.h"

constexpr TAaSysComMsgId AAQOX_SERVICE_EE_SHUTDOWN_REQ_MSG = 0x108F;
