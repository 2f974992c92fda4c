// The files "runtime.zip" and "startup.zip" of a troubleshooting snapshot.
#pragma once
#include "AaBase.h"

// Each call registers its file once. Call with the service lock held.
void AaSysLogTroubleRegisterRuntimeLog();
void AaSysLogTroubleRegisterStartupLog();

// Compresses a closed startup log in the background, then offers it to snapshots. Returns 0 started, -1
// failed.
i32 CSyslogCompress_CompressFile(const char* destination, const char* source, u32 domain);
