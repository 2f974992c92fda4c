// The EU that serves snapshots. A process has one from its first registered file on.
#pragma once
#include "AaPro.h"

namespace aaTrbl {
inline constexpr char serverName[] = "AaTrblTechLogSrv";

void allowServer();
// This process is the daemon: its server also withdraws the announcements of those that were killed.
void watchOtherServers();
bool isServer(TAaProEuId eu);
void startServerOnce();
// Until the next allowServer. Waits a second at most: a callback may take any time.
void stopServer();
} // namespace aaTrbl
