// The messages between supervised EUs and the supervision service, in host order.
#pragma once
#include "AaProSupervision.h"
#include <cstddef>

struct SAaProSupervisionRegReq {
    u32 intervalUs;
    u32 euId;
    u32 criticality; // 1 normal, 2 critical
    u32 abort;       // always 1
    char euName[1];  // with its terminator
};
static_assert(offsetof(SAaProSupervisionRegReq, euName) == 16, "on the wire");

struct SAaProSupervisionRegResp {
    u32 result;
    u32 euId; // 0 on failure
};
