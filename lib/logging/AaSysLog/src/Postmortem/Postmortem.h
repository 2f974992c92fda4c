// The logs of the runs before this one. At each start of the CE, what the last run left is packed into a
// numbered archive, "AaSysLog_<n>.zip", and the newest archives are offered to snapshots.
#pragma once
#include "Node/Config.h"

// The steps of the CE's start, in this order. They only move files; the packing goes on in the background.
void handlePostmortemsInit(const SAaSysLogConfigParameters* config, const char* logFolder);
void handlePostmortemsProcess();
void handlePostmortemBackupFiles(); // logs that control boards keep for their children
void handleSystemPostmortemsProcess();
void handlePostmortemsCleanup(); // at the stop

// The archive with the logs of the last run, once it is in place; empty when there is none.
std::string waitForNewestPostmortem();

// Where the archives lie on the rom volume, compressed startup logs go there too, and into the next archive.
const char* getStartupRomPath(); // NULL: they do not
void moveStartupToRom(const char* file);
