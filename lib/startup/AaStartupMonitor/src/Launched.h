// Finds the processes that the daemon has launched. The stop must also end applications that are still
// starting, and these have not notified the monitor yet.
#pragma once
#include "EEMonitor.h"

// Returns the processes of the daemon's process group that descend from the daemon.
EEMonitor::Ees aaStartupLaunchedProcesses();
