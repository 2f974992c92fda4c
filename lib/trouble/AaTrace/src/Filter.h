// The message ids that one client traces. It lies in shared memory.
#pragma once
#include "AaTraceMessages.h"
#include <optional>

namespace aaTrace {

// In each list the used entries come first and 0 ends it.
struct Filter {
    struct Range {
        u16 first, last;
    };
    u16 singles[AATRACE_MAX_IDS];
    Range ranges[AATRACE_MAX_RANGES];
    u16 heavyIds[AATRACE_MAX_HEAVY_IDS];
    u32 heavyDividers[AATRACE_MAX_HEAVY_IDS];
    u32 heavyCounters[AATRACE_MAX_HEAVY_IDS];

    // None for a request whose ids make no sense; that is printed.
    static std::optional<Filter> from(const SAaTraceMonCtrlReq& request);
    void describe(SAaTraceMonCtrlReq& request) const;
    void printEntries() const;

    // These two may meet without a lock; the answer is then a guess.
    bool matches(u16 id) const;
    void replaceBy(const Filter& other);

    // Counts a message that matches; false when it is one of a heavy load that is left out.
    bool takeTurn(u16 id);
};
static_assert(sizeof(Filter) == 592);

} // namespace aaTrace
