#include "AaSysComStart.h"

__attribute__((weak)) void AaSysComRouteCfgReadXml(const char*, u32) {}
