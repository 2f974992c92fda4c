#pragma once

// Starts the EU that pings the board's watchdog. The EU ends at once if the tag
// "qox.service.aapro.watchdog_enabled" is not 1, and later if the board turns out to have no watchdog.
void startWatchdogFeeder();
