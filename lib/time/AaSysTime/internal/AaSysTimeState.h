// For other services: the state of this process's time service.
#pragma once

void aaSysTimeWaitForSysCom(); // returns when SysCom is online
bool aaSysTimeIsStopping();

// For the daemon: keeps the node's offset equal to that of /etc/localtime.
void aaSysTimeFollowZone();
