// The daemon's two load services, started and stopped with the process service.
#pragma once

void AaProCpuLoadMeasurementInit();
void AaProCpuLoadMeasurementExit();
void AaProCpuMemSupervisionInit();
void AaProCpuMemSupervisionExit();
