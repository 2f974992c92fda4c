// The daemon's two EUs of the trace service.
#pragma once
#include "AaMessage.h"

namespace aaTrace {

bool startController();
void stopController();

bool AaTraceLocalStreamingInitCe();
void AaTraceLocalStreamingExitCe();
void AaTraceStartRamdiskMsgHandler(AaMessage& request);
void AaTraceStopRamdiskMsgHandler(AaMessage& request);

} // namespace aaTrace
