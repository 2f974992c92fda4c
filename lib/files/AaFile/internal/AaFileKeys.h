// The process's connection to the verification engine and the private keys it has loaded; they are kept until
// the process ends. One lock, a leaf, serialises their making.
#pragma once
#include "Kiv.h"

// Keeps the first connection. Throws the engine's Except.
void aaFileConnectEngine();
bool aaFileHasEngine();

enum class AaFileKey { Volume, Signing };
// NULL without a connection and, with a print, when the key can't be loaded; the next call then tries again.
const valmora::PrivateKey* aaFilePrivateKey(const char* function, AaFileKey which);
