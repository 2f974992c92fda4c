// What the end of a command or of a supervised application means for the node. Commands are run with the
// calls of AaPro.h.
#pragma once
#include "AaPro.h"

// flags: AAPRO_FLAG_CMDEXEC_...; the raw wait status is also stored where status points. Gives the exit
// value.
u32 AaProCmdExecHandleAppExit(u32 flags, u32* status, const char* command, const char* name, u32 pid,
                              i32 waitStatus);

// The calling EU gets the messages of the error service about core dumps. 0 done, 1 failed, 2 no CPID.
u32 AaProCmdExecCoreDumpMsgSubscribe();
