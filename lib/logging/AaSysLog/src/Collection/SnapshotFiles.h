// "runtime.zip" and "startup.zip" of a troubleshooting snapshot.
#pragma once
#include "AaBase.h"

// Each registers its file once; the service lock is held.
void AaSysLogTroubleRegisterRuntimeLog();
void AaSysLogTroubleRegisterStartupLog();

// Has a closed startup log compressed in the background, and offered afterwards. 0 started, -1 failed.
i32 CSyslogCompress_CompressFile(const char* destination, const char* source, u32 domain);
