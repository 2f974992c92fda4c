// The pipe through which programs that were started without a shell print to the system log.
#pragma once

// Returns this process's writing end, or -1 if no process reads the pipe.
int loggerPipe();
