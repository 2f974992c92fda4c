#pragma once

// Starts the EU that pings the board's watchdog while the tag "qox.service.aapro.watchdog_enabled" holds 1 at
// its start and the board has one.
void startWatchdogFeeder();
