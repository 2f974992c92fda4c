/* The result of all configuration calls: a signed 32-bit value. */
#ifndef AA_CONFIG_RET_H
#define AA_CONFIG_RET_H

#include "AaBase.h"

typedef i32 EAaConfigRet;
enum {
    EAaConfigRet_Ok = 0,
    EAaConfigRet_InvalidParameter = 1,
    EAaConfigRet_NotFound = 2,
    EAaConfigRet_NotRegistered = 3,
    EAaConfigRet_SendFailed = 4,
    EAaConfigRet_AlreadyRegistered = 5,
    EAaConfigRet_NoValue = 6,
    EAaConfigRet_LengthMismatch = 7,
    EAaConfigRet_TypeMismatch = 8,
    EAaConfigRet_NoMemory = 9,
    EAaConfigRet_Failure = 10,
    EAaConfigRet_NotReady = 11
};

#endif
