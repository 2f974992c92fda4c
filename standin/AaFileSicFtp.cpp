#include "AaFileSicFtp.h"

__attribute__((weak)) i32 AaFileSicFtpInit(void)
{
    return 0;
}
