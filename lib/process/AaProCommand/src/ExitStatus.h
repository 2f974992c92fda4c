// Interprets a wait status and prints the result.
#pragma once
#include "AaBase.h"

struct SAaProEeExitValueAndStatus {
    u32 value = 1; // 0 exited, 1 not started or killed, 2 not found or not executable, 6 crashed
    const char* text = "";
};

SAaProEeExitValueAndStatus decodeExit(u32 flags, const char* command, const char* name, i32 waitStatus);
