// The daemon's two load services. They start and stop with the process service.
#pragma once

void AaProCpuLoadMeasurementInit();
void AaProCpuLoadMeasurementExit();
void AaProCpuMemSupervisionInit();
void AaProCpuMemSupervisionExit();
