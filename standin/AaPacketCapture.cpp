#include "AaPacketCapture.h"

__attribute__((weak)) void AaPacketCaptureInit(void) {}
__attribute__((weak)) void AaPacketCaptureAddShellCommands(void) {}
