/* Captures network packets on request. */
#ifndef AA_PACKET_CAPTURE_H
#define AA_PACKET_CAPTURE_H

#include "AaBase.h"

/* Start and stop, called by the start-up service only. */
AA_API void AaPacketCaptureInit(void);
AA_API void AaPacketCaptureAddShellCommands(void);

#endif
