// The readiness semaphores of AaConfig.h, for the EUs that start before the services they need.
#pragma once
#include "AaConfig.h"

// Makes those that are not there yet.
void aaConfigCreateReadiness();
// Returns when it is ready; every later waiter passes too.
void aaConfigAwait(SAaSem* readiness);
