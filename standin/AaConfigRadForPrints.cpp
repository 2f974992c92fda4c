// What prints ask of the R&D parameters until those are there.
#include "AaConfigRad.h"

#define WEAK __attribute__((weak))

WEAK u32 AaConfigRadGetValue(u32) { return 0; }
WEAK const char* AaConfigRadGetDomainString(u32) { return nullptr; }
WEAK const char* AaConfigRadGetTagString(u32) { return nullptr; }
WEAK EAaConfigRet AaConfigRadFlagRegister(u32, TAaConfigRadCallback) { return EAaConfigRet_NotReady; }
WEAK EAaConfigRet AaConfigRadFlagUnregister(u32, TAaConfigRadCallback) { return EAaConfigRet_NotReady; }
