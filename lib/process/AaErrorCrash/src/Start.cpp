/*
 * Starts and ends crash handling on the one aaerrorParameters object. AaErrorEeStartup sets up
 * signals, core limits and error handlers. AaErrorCeStartup starts the message EU, reports the
 * cores that are already there and configures the core pattern. AaErrorEeShutdown removes the
 * registered handlers again.
 */
#include "Configuration.h"
#include "CrashFiles.h"
#include "AaErrorPrint.h"
#include "Signals.h"

u32 AaErrorEeStartup()
{
    // This must come before the handlers are installed, because a signal handler relies on the
    // cleared signal number and the guard's semaphore.
    AaErrorInitSignalData();
    AaErrorInitSignalHandlers();
    AaErrorSetCoreRlimit();
    AaErrorCreateDumpFilterFile();
    AaErrorEeEnableCoreDump();
    AaError_Construct(&aaerrorParameters, 1);
    aaerrorParameters.euHandlersEnabled = 1;
    return 0;
}

u32 AaErrorCeStartup()
{
    SAaErrorParameters* parameters = &aaerrorParameters;
    AaError_Construct(parameters, 0);
    // A failure here does not stop the startup. It is kept and makes the final result 1.
    u32 failed = AaErrorStartAaErrorMsgRecThread(parameters);
    if (failed)
        print.err("%s(): AaErrorStartAaErrorMsgRecThread failed, ret = %d", __func__, failed);
    AaErrorReportDumps(parameters);
    // With the core pattern's configuration disabled, everything from the registration with AaTrbl
    // to the notifier's listener is left out.
    if (AaErrorIsCorePatternConfigurationDisabled(parameters)) {
        print.dbg("%s(): AaErrorIsCorePatternConfigurationDisabled returned GLO_TRUE", __func__);
        AaErrorPrintConfiguration(parameters, 0);
        return failed != 0;
    }
    AaErrorRegisterWithAaTrbl(parameters);
    if (AaErrorConfigureCorePattern(parameters) == EAaErrorInternalRet_CrashHandlerNotInstalled) {
        print.err("%s(): AaErrorConfigureCorePattern returned EAaErrorInternalRet_CrashHandlerNotInstalled ",
                  __func__);
        return 1;
    }
    AaErrorPrintConfiguration(parameters, 0);
    AaErrorWriteSUIDSafeDumpable();
    return AaErrorCoreNotifierListenerStart() != 0 || failed != 0;
}

u32 AaErrorEeShutdown()
{
    AaErrorSetEeDumpLimit(0);
    // The exchange lets only the first shutdown after a startup clear the handlers.
    if (!aaerrorParameters.euHandlersEnabled.exchange(0))
        return 0;
    for (SAaErrorEuHandler& entry : aaerrorParameters.euHandlers)
        entry.handler = nullptr;
    aaerrorParameters.reportsLimited = false;
    return 0;
}
