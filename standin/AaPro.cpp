// Load measurement and supervision until they are there.
#include "AaProServices.h"

#define WEAK __attribute__((weak))

WEAK void AaProCpuLoadMeasurementInit() {}
WEAK void AaProCpuLoadMeasurementExit() {}
WEAK void AaProCpuMemSupervisionInit() {}
WEAK void AaProCpuMemSupervisionExit() {}
