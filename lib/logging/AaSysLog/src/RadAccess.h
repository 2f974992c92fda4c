#pragma once
#if __has_include("AaConfigRad.h")
#include "AaConfigRad.h"
#else // until the configuration service's header is there
#include "AaBase.h"
inline u32 AaConfigRadGetValue(u32) { return 0; }
inline const char* AaConfigRadGetDomainString(u32) { return nullptr; }
inline const char* AaConfigRadGetTagString(u32) { return nullptr; }
#endif
