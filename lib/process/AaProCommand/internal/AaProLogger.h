// The EU of the daemon that takes the output of commands into the log.
#pragma once

void AaProLoggerInit();
