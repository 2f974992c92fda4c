// The EU that serves snapshots. A process starts it with its first registered file.
#pragma once
#include "AaPro.h"

namespace aaTrbl {
inline constexpr char serverName[] = "AaTrblTechLogSrv";

void allowServer();
// Call it in the daemon. Its server also withdraws the announcements of killed processes.
void watchOtherServers();
// Also returns true if the EU's name cannot be read, for example because the process has no free descriptor.
bool isServer(TAaProEuId eu);
void startTechLogSrvEu();
// Stops the server until the next allowServer. Waits at most a second, because a callback may take any time.
void AaTrblTechLogSrvStop();
} // namespace aaTrbl
