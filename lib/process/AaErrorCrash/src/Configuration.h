// The settings of crash handling.
#pragma once
#include "AaErrorCoreSettings.h"
#include "AaErrorParameters.h"

constexpr char aaErrorTagCorePath[] = "qox.service.aaerror.core_path";
constexpr char aaErrorTagMultiCoreEnabled[] = "qox.service.aaerror.multi.core.enabled";
constexpr char aaErrorTagMultiCoreTimeout[] = "qox.service.aaerror.multi.core.timeout";

constexpr u32 aaErrorRadCoreDumpTimer = aaRadKey("AaErrorCoreDumpTimer");
constexpr u32 aaErrorRadSigTrap = aaRadKey("AaErrorSigTrapRegister");

// The results of crash handling's own functions.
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

i32 AaErrorReadU32Tag(const char* name, u32* value); // like AaConfigTagGetU32, and prints the value
void AaErrorReadBaseCorePath(char* buffer, u32 size);
u32 AaErrorFileExists(const char* nativePath);
EAaErrorCrashHandler AaErrorDefineCrashHandler();
const char* AErrorGetCrashHandlerPath(EAaErrorCrashHandler type);

// Sets the kernel's core pattern from the parameters. Called again when they change.
u32 AaErrorConfigureCorePattern(SAaErrorParameters* parameters);
u32 AaErrorIsCorePatternConfigurationDisabled(const SAaErrorParameters* parameters);
