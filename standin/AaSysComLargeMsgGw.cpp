// Until the large-message gateway comes: large messages stay on their node.
#include "AaSysComStart.h"

__attribute__((weak)) u32 AaSysComCreateAndStartLargeMsgGw()
{
    return 0;
}
__attribute__((weak)) void AaSysComShutdownLargeMsgGw() {}
