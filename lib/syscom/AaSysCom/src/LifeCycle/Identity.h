// Who this node is: its own and the master's node id and the range of dynamic CPIDs, which arrive as
// configuration tags, before or long after the start.
//
// Tag observers run under the tag lock, so they only store the value and wake the keeper; the start of the
// gateways and links, which waits for other EUs, is done by whoever calls aaSysComFollowIdentity.
#pragma once
#include "AaBase.h"

void aaSysComWatchGwSettings();
void aaSysComWatchIdentity();
// Does what the values that have arrived ask for. The CE's start calls it, later only the keeper. False when
// something has to be tried again soon.
bool aaSysComFollowIdentity();
// Sets the ready tags in this process when they are due and not set yet.
void AaSysComSetAvailableTags();

// The keeper: an EU of the CE that follows the identity and, once a second, frees what killed processes held.
void aaSysComStartKeeper();
void aaSysComWakeKeeper();
