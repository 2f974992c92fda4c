// What a wait status says, with the prints that go with it.
#pragma once
#include "AaBase.h"

struct ExitValue {
    u32 value = 1; // 0 ended by itself, 1 not run or killed, 2 not found or not executable, 6 crashed
    const char* text = "";
};

ExitValue decodeExit(u32 flags, const char* command, const char* name, i32 waitStatus);
