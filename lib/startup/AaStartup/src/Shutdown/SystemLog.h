// Stop lines also go to the Linux system log: the node's own log is closed on the way.
#pragma once
#include "AaBase.h"
#include <syslog.h>

// Under the name in QOX_SHUTDOWN_LOG_TAG, else "QOX".
void stopLog(int priority, const char* format, ...) AA_PRINTF(2, 3);
