// The two EUs of the trace service in the daemon.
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
