// The EU that serves snapshots. A process has one from its first registered file on.
#pragma once

namespace aaTrbl {
inline constexpr char serverName[] = "AaTrblTechLogSrv";

void allowServer();
void startServerOnce();
// Until the next allowServer. Waits a second at most: a callback may take any time.
void stopServer();
} // namespace aaTrbl
