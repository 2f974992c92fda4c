// Calls the device library and translates its status.
#pragma once
#include "AaPEXO.h"
#include "pexo.h"

inline EAaPEXORet converted(i32 status)
{
    return AaPEXOConvertStatus(status);
}
