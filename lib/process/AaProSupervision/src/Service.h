// The supervision service, started and stopped with the process service.
#pragma once

void AaProSupervisionInit();
void AaProSupervisionExit();
void AaProSupervisionInitEe();
void AaProSupervisionExitEe();
