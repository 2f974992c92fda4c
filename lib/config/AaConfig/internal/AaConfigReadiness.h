// The readiness semaphores of AaConfig.h, for EUs that start before the services they need.
#pragma once
#include "AaConfig.h"

// Creates the semaphores that do not exist yet.
void aaConfigCreateReadiness();
// Waits for the semaphore and posts it again, so that later waiters pass too.
void aaConfigAwait(SAaSem* readiness);
