#include "AaPro.h"
#include "AaProPrint.h"
#include "AaSysCom.h"

u32 AaProMsgQueueCheck(void)
{
    if (AaSysComMsgQueueExists() || AaSysComMsgQueueCreate())
        return 0;
    print.err("%s: AaSysComMsgQueueCreate failed. Returned value = GLO_FALSE.", __func__);
    return 1;
}
