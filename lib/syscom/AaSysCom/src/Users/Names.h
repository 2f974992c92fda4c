// Names of CPIDs. The shared slot tells which process knows the name; the text lies in that process.
#pragma once
#include "AaSysComTypes.h"

void sysComNameClear(TAaSysComCpid cpid);
