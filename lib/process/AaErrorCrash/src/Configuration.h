// What crash handling reads from the configuration.
#pragma once
#include "AaErrorCoreSettings.h"
#include "AaErrorParameters.h"

constexpr char aaErrorTagCorePath[] = "qox.service.aaerror.core_path";
constexpr char aaErrorTagMultiCoreEnabled[] = "qox.service.aaerror.multi.core.enabled";
constexpr char aaErrorTagMultiCoreTimeout[] = "qox.service.aaerror.multi.core.timeout";

constexpr u32 aaErrorRadCoreDumpTimer = aaRadKey("AaErrorCoreDumpTimer");
constexpr u32 aaErrorRadSigTrap = aaRadKey("AaErrorSigTrapRegister");

// What AaErrorConfigureCorePattern and the parameters' readers answer.
enum EAaErrorInternalRet : u32 {
    EAaErrorInternalRet_Ok = 0,
    EAaErrorInternalRet_CrashHandlerNotInstalled = 3,
    EAaErrorInternalRet_OpenFailed = 4,
    EAaErrorInternalRet_EuNotStarted = 5,
    EAaErrorInternalRet_NoNativePath = 6,
    EAaErrorInternalRet_TooLong = 7,
    EAaErrorInternalRet_WriteFailed = 10,
    EAaErrorInternalRet_CloseFailed = 11,
    EAaErrorInternalRet_RatMode = 16
};

i32 AaErrorReadU32Tag(const char* name, u32* value); // as AaConfigTagGetU32, printed
void AaErrorReadBaseCorePath(char* buffer, u32 size);
u32 AaErrorFileExists(const char* nativePath);
EAaErrorCrashHandler AaErrorDefineCrashHandler();
const char* AErrorGetCrashHandlerPath(EAaErrorCrashHandler type);

// Programs the kernel's core pattern with the crash handler script, again when the node id becomes known.
u32 AaErrorConfigureCorePattern(SAaErrorParameters* parameters);
u32 AaErrorIsCorePatternConfigurationDisabled(const SAaErrorParameters* parameters);
