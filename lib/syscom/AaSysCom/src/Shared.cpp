/*
 * Defines the process-wide state of SysCom, constant-initialized so that constructors in other
 * translation units can already use it.
 */
#include "AaSysComInternal.h"

constinit AaSysComShared aaSysComShared;
constinit AaSysComFlags aaSysComFlags;
constinit std::atomic<u32> aaSysComTracing{0};
constinit std::atomic<const std::atomic<u32>*> aaSysComTraceGate{&aaSysComTracing};
constinit std::atomic<u32> aaSysComStatisticListeners{0};
constinit std::atomic<const AaSysComReceiveTiming*> aaSysComReceiveTiming{nullptr};
