// The logs of earlier runs. At each start of the CE, the files of the last run are packed into a numbered
// archive, "AaSysLog_<n>.zip", and the newest archives are offered to snapshots.
#pragma once
#include "Node/Config.h"

// The steps of the CE's start, in this order. They only move files; packing goes on in the background.
void handlePostmortemsInit(const SAaSysLogConfigParameters* config, const char* logFolder);
void handlePostmortemsProcess();
void handlePostmortemBackupFiles(); // logs that control boards keep for their children
void handleSystemPostmortemsProcess();
void handlePostmortemsCleanup(); // at the stop

// Waits for the archive with the last run's logs and returns its path; empty if there is none.
std::string waitForNewestPostmortem();

// If the archives are on the rom volume, compressed startup logs are kept there too, and go into the next
// archive.
const char* getStartupRomPath(); // NULL if the archives are elsewhere
void moveStartupToRom(const char* file);
