#include "AaFileTftp.h"

__attribute__((weak)) i32 AaFileTftpInit(void)
{
    return 0;
}
