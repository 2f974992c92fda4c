// The road of a print's text once it is let in: each print mode of the process is one Pipeline, and a single
// pointer chooses it, so a thread in the middle of a print never sees half a switch.
#pragma once
#include "AaBase.h"
#include <atomic>

constexpr u32 printNoTimeout = 100000000; // ms; from here on a put waits without limit

struct Pipeline {
    // Bytes the text may have with its NUL; 0 drops the print before anything is formatted.
    u32 (*room)(u32 severity, u32 priority);
    void (*process)(u32 severity, u32 length, const char* text, u32 featureId, u32 timeout);
    bool usesLogs; // its prints keep the mapped logs busy
};

extern const Pipeline aaEarlyPipeline;
extern std::atomic<const Pipeline*> aaPipeline;

bool aaSyslogIsLimitedMode();
bool aaSyslogIsShutdownMode();
