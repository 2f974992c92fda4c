// What other services need of the time service of this process.
#pragma once

void aaSysTimeWaitForSysCom(); // returns when SysCom is online
bool aaSysTimeIsStopping();

// For the daemon: sees to the zone's changes when the process that set it has ended.
void aaSysTimeFollowZone();
