// Names of CPIDs. The shared slot contains the process that set the name; only that process has the text.
#pragma once
#include "AaSysComTypes.h"

void sysComNameClear(TAaSysComCpid cpid);
