// The messages between these applications.
#pragma once
#include "AaSysCom.h"

// Published by sensor.cpp, read by reader.cpp.
constexpr TAaSysComMsgId readingMessage = 0x3000;
struct Reading {
    u32 number;
    u32 milliCelsius;
};

// Sent by client.cpp, answered by counter.cpp, which has the same address on every node.
constexpr TAaSysComCpid counterCpid = 0x700;
constexpr TAaSysComMsgId countRequest = 0x3001;  // no payload
constexpr TAaSysComMsgId countResponse = 0x3002; // u32: number of requests so far

// Sent by the main thread of pool.cpp, answered by its workers.
constexpr TAaSysComMsgId sumRequest = 0x3004;  // bytes
constexpr TAaSysComMsgId sumResponse = 0x3005; // u32: their sum
