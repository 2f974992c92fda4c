// What the start-up calls of the error service until it is complete.
#include "AaError.h"

#define WEAK __attribute__((weak))

WEAK i32 AaErrorGetContext(void) { return 1; }
WEAK u32 AaErrorEeEnableCoreDump(void) { return 0; }
WEAK u32 AaErrorEeDisableCoreDump(void) { return 0; }
WEAK u32 AaErrorEeCoreExcludePages(void*, u32) { return 0; }
WEAK u32 AaErrorEeStartup(void) { return 0; }
WEAK u32 AaErrorInitSignalHandling(void) { return 0; }
WEAK u32 AaErrorCeStartup(void) { return 0; }
WEAK u32 AaErrorEeShutdown(void) { return 0; }
WEAK void AaErrorAddShellCommands(u32) {}
WEAK TAaErrorHandler AaErrorEuHandlerRegisterFor(TAaErrorHandler, u32) { return nullptr; }
WEAK TAaErrorHandler AaErrorEuHandlerRegister(TAaErrorHandler) { return nullptr; }
WEAK TAaErrorHandler AaErrorEeHandlerRegister(TAaErrorHandler) { return nullptr; }
WEAK TAaErrorHandler AaErrorCeHandlerRegister(TAaErrorHandler) { return nullptr; }
