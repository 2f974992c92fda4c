/* What the end of a command or of a supervised application means for the node. Commands are run with the
   calls of AaPro.h. */
#ifndef AA_PRO_COMMAND_H
#define AA_PRO_COMMAND_H

#include "AaPro.h"

/* flags: AAPRO_FLAG_CMDEXEC_...; the raw wait status is also stored where status points. Gives the exit
   value. */
AA_API u32 AaProCmdExecHandleAppExit(u32 flags, u32* status, const char* command, const char* name, u32 pid,
                                     i32 waitStatus);

/* The calling EU gets the messages of the error service about core dumps. 0 done, 1 failed, 2 no CPID. */
AA_API u32 AaProCmdExecCoreDumpMsgSubscribe(void);

/* Prints a supervision's report about another process. */
AA_API void AaProExceptionReport(u32 code, const char* text, const char* name, const char* command, u32 pid);
/* Prints which signal ended it; severity is an EAaSysLogSeverityLevel. */
AA_API void AaProPrintSignalNameWithSeverity(i32 number, u32 severity, const char* name);

/* Closes the process's descriptors from 3 upward, except one; fit for a child after fork. 0 done, -1 failed.
 */
AA_API i32 AaProCloseAllFileDescriptors(i32 keep);

#endif
