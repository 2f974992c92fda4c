// Where the time service of this process stands.
#pragma once

void aaSysTimeWaitForSysCom(); // returns when SysCom is online
bool aaSysTimeIsStopping();
