// The parts of the process service that run for themselves, each started and stopped with it.
#pragma once

void AaProLoggerInit(); // takes the output of commands into the log
void AaProSupervisionInit();
void AaProSupervisionExit();
void AaProSupervisionInitEe();
void AaProSupervisionExitEe();
void AaProCpuLoadMeasurementInit();
void AaProCpuLoadMeasurementExit();
void AaProCpuMemSupervisionInit();
void AaProCpuMemSupervisionExit();
