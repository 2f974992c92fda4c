/* The shell commands of the file service. Only the start-up service and the shell call these. */
#ifndef AA_FILE_SHELL_H
#define AA_FILE_SHELL_H

#include "AaBase.h"

/* Adds the commands "sicftp" and "volume". */
AA_API i32 AaFileAddShellCommands(void);
AA_API i32 AaFileShellVolumeCommand(i32 argc, char** argv);

#endif
