// What other services need of the time service of this process.
#pragma once

void aaSysTimeWaitForSysCom(); // returns when SysCom is online
bool aaSysTimeIsStopping();

// For the daemon: keeps the node's offset that of /etc/localtime.
void aaSysTimeFollowZone();
