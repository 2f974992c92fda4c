// Calls of the device library with their status translated.
#pragma once
#include "AaPEXO.h"
#include "pexo.h"

inline EAaPEXORet converted(i32 status)
{
    return AaPEXOConvertStatus(status);
}
