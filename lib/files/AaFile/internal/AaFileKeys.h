// The process's connection to the verification engine, and the private keys that it has loaded. Both are kept
// until the process ends.
#pragma once
#include "Kiv.h"

// Connects once per process. Throws the engine's Except.
void aaFileConnectEngine();
bool aaFileHasEngine();

enum class AaFileKey { Volume, Signing };
// Returns NULL if there is no connection, and if the key can't be loaded. In the latter case, it prints an
// error, and the next call tries again.
const valmora::PrivateKey* aaFilePrivateKey(const char* function, AaFileKey which);
