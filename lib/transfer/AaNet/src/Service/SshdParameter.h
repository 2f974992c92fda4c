// The arguments of AaPEXO_sshd_SetParam.
#pragma once
#include "AaBase.h"

namespace AaNet {
enum SshdParameter : u32 { clientAliveInterval, clientAliveCountMax, macs, kexAlgorithms };
enum SshdPermanence : u32 { forThisRun, forGood };
} // namespace AaNet
