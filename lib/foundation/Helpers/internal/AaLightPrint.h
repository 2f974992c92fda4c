// Prints of a component that prints for each message. It also has lines of the light logger, which begin with
// the function's name and optionally the address of an endpoint:
//
//     constexpr AaLightPrint print{aaRadKey("AaSysComKernelGw")};
//     print.in(__func__).dbg("Reconnect message created for %#x route id.", id);
//     print.in(__func__, &peer).wrn("Peer is not allowed.");
#pragma once
#include "AaFeaturePrint.h"

struct sockaddr_storage;

// Prints lines of one function. A debug line that is off costs a few nanoseconds plus its arguments.
struct AaFunctionPrint {
    u32 featureId;
    const char* function;
    const sockaddr_storage* address;

    AA_PRINTF(2, 3) void dbg(const char* format, ...) const;
    AA_PRINTF(2, 3) void inf(const char* format, ...) const;
    AA_PRINTF(2, 3) void wrn(const char* format, ...) const;
    AA_PRINTF(2, 3) void err(const char* format, ...) const;
    AA_PRINTF(3, 4) void operator()(EAaSysLogSeverityLevel severity, const char* format, ...) const;
};

struct AaLightPrint : AaFeaturePrint {
    // address may be NULL.
    AaFunctionPrint in(const char* function, const sockaddr_storage* address = nullptr) const
    {
        return {featureId, function, address};
    }

    // Whether debug lines are on. Check this first if a line's arguments are expensive.
    bool isOn() const;
};
