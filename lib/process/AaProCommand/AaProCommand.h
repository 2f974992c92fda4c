/* Handles the end of commands and supervised applications. The functions that run commands are in AaPro.h. */
#ifndef AA_PRO_COMMAND_H
#define AA_PRO_COMMAND_H

#include "AaPro.h"

/* flags: AAPRO_FLAG_CMDEXEC_... Stores the raw wait status in *status. Returns the exit value. */
AA_API u32 AaProCmdExecHandleAppExit(u32 flags, u32* status, const char* command, const char* name, u32 pid,
                                     i32 waitStatus);

/* Subscribes the calling EU to the error service's messages about core dumps. Returns 0 done, 1 failed, 2 no
   CPID. */
AA_API u32 AaProCmdExecCoreDumpMsgSubscribe(void);

/* Prints an error report about another process. */
AA_API void AaProExceptionReport(u32 code, const char* text, const char* name, const char* command, u32 pid);
/* Prints the name of the signal that ended a process. severity is an EAaSysLogSeverityLevel. */
AA_API void AaProPrintSignalNameWithSeverity(i32 number, u32 severity, const char* name);

/* Closes all descriptors of the process from 3 on, except keep, and returns 0. May be called in a child after
   fork. */
AA_API i32 AaProCloseAllFileDescriptors(i32 keep);

#endif
