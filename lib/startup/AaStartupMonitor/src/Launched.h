// The processes of the daemon's group that it started itself, or through others. The monitor hears of an
// application only when its start is over; these must not outlive the daemon however far they have come.
#pragma once
#include "EeMonitor.h"

EeMonitor::Ees aaStartupLaunchedProcesses();
