#include "AaFileVerification.h"

__attribute__((weak)) i32 AaFileVerificationInit(void)
{
    return 0;
}
