#include "AaSysComStart.h"

__attribute__((weak)) void AaSysComTrblRegisterCpidInfoFile() {}
__attribute__((weak)) void AaSysComTrblRegisterRouteInfoFile() {}
__attribute__((weak)) void AaSysComTrblRegisterDropInfoFile() {}
