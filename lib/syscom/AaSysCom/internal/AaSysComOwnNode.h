#pragma once
#include "AaSysCom.h"

// Whether that is this node, named by its id or as "local".
inline bool aaSysComIsOwnNode(u32 nid)
{
    return nid == AASYSCOM_NODE_LOCAL || nid == AaSysComGetOwnNid();
}
