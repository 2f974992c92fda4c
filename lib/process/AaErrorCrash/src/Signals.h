/*
 * Prepares the crash state first, then installs the signal handlers that use it.
 */
#pragma once

void AaErrorInitSignalData();
void AaErrorInitSignalHandlers();
