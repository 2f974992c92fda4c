// A stop also prints to the Linux system log, because it closes the node's own log.
#pragma once
#include "AaBase.h"
#include <syslog.h>

// Writes a line under the name in $QOX_SHUTDOWN_LOG_TAG, or "QOX" if that is not set.
void stopLog(int priority, const char* format, ...) AA_PRINTF(2, 3);
