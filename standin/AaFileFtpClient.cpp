#include "AaFileFtpClient.h"

__attribute__((weak)) u32 AaFileFtpClientEeInit(void)
{
    return 0;
}
__attribute__((weak)) u32 AaFileFtpClientProxyCeInit(void)
{
    return 0;
}
