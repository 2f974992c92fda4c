#pragma once
#include "Config.h"

void AaSysLogInitEarlyLogging();
// At the CE's start: prepares the folder where all later processes keep their early logs.
void AaSysLogConfigureEeEarlyLogging();
