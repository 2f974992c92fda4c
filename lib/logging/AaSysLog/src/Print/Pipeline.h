// What happens to a print's text once the print is accepted. Each print mode of the process is one Pipeline,
// and a single pointer selects it, so a thread inside a print never sees a half-changed mode.
#pragma once
#include "AaBase.h"
#include <atomic>

constexpr u32 printNoTimeout = 100000000; // ms; with this timeout or more, a put waits without limit

struct Pipeline {
    // Returns the largest size of the text with its NUL; 0 drops the print before it is formatted.
    u32 (*room)(u32 severity, u32 priority);
    void (*process)(u32 severity, u32 length, const char* text, u32 featureId, u32 timeout);
    bool usesLogs; // its prints use the mapped logs, which must stay mapped meanwhile
};

extern const Pipeline aaEarlyPipeline;
extern std::atomic<const Pipeline*> aaPipeline;

bool aaSyslogIsLimitedMode();
bool aaSyslogIsShutdownMode();
