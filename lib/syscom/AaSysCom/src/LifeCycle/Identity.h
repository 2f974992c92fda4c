// The node's identity: its own node id, the master's node id and the range of dynamic CPIDs. They arrive as
// configuration tags, before or long after the start.
//
// Tag observers run with the tag lock held, so they only store the value and wake the keeper.
// aaSysComFollowIdentity then starts the gateways and links, because this waits for other EUs.
#pragma once
#include "AaBase.h"

void aaSysComWatchGwSettings();
void aaSysComWatchIdentity();
// Applies new values. The start of the CE calls this, and later only the keeper. Returns false if it must be
// called again soon.
bool aaSysComFollowIdentity();
// Sets the ready tags of this process, if their values are known.
void AaSysComSetAvailableTags();

// The keeper: an EU of the CE that applies new values and frees what killed processes have left.
void aaSysComStartKeeper();
void aaSysComWakeKeeper();
