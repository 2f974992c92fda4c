// Start and stop of the process service, and the board's automatic reset.
#include "AaConfigTag.h"
#include "AaPEXO.h"
#include "AaPro.h"
#include "AaProLoadServices.h"
#include "AaProLogger.h"
#include "AaProPrint.h"
#include "AaProShutdownFlag.h"
#include "AaTagNames.h"
#include "Service.h"

void AaProInitCe(void)
{
    AaProLoggerInit();
    AaProSupervisionInit();
    AaProCpuLoadMeasurementInit();
    AaProCpuMemSupervisionInit();
    shutdownFlagCreate();
}

void AaProInitEe(void)
{
    AaProSupervisionInitEe();
    shutdownFlagMap();
}

void AaProExitEe(void)
{
    AaProSupervisionExitEe();
}

void AaProExitCe(void)
{
    AaProSupervisionExit();
    AaProCpuLoadMeasurementExit();
    AaProCpuMemSupervisionExit();
    shutdownFlagRemove();
}

u32 AaProSelfResetEnable(u32 enable)
{
    if (enable == 1) {
        if (const i32 error = AaPEXO_reset_enableAutoReset()) {
            print.err("%s(): pexo_reset_enable_auto_reset() returned error: %d", __func__, error);
            return 1;
        }
        AaConfigTagSetU32(aaTagWatchdogEnabled, 1);
        print.inf("AaProSelfResetEnable(): auto reset enabled");
        return 0;
    }
    if (const i32 error = AaPEXO_reset_disableAutoReset()) {
        print.err("AaProSelfResetEnable(): pexo_reset_disable_auto_reset() returned error: %d", error);
        return 1;
    }
    AaConfigTagDelete(aaTagWatchdogEnabled);
    print.inf("%s(): auto reset disabled", __func__);
    return 0;
}
