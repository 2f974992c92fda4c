#pragma once
#include "AaNodeLock.h"

// Exec ends the other threads of a process and keeps its number and start time: a lock that its first thread had
// then seems to be held for as long as the next program runs. For a program's start, before it uses the lock;
// whoever gets it next takes it over as from any dead holder.
void aaDisownNodeLock(AaNodeLockHolder& holder);
