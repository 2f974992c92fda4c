// The daemon's EU that writes the output of commands to the log.
#pragma once

void AaProLoggerInit();
