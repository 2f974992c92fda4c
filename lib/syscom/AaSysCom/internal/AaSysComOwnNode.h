#pragma once
#include "AaSysCom.h"

// True for this node's id and for AASYSCOM_NODE_LOCAL.
inline bool aaSysComIsOwnNode(u32 nid)
{
    return nid == AASYSCOM_NODE_LOCAL || nid == AaSysComGetOwnNid();
}
