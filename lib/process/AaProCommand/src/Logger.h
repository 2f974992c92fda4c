// The pipe through which programs started without a shell print into the system log.
#pragma once

// The writing end of this process; -1 while nobody reads.
int loggerPipe();
