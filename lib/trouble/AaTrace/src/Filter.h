// The message ids that a client traces, in shared memory.
#pragma once
#include "AaTraceMessages.h"
#include <optional>

namespace aaTrace {

// In each list, the used entries come first, and 0 marks the end.
struct Filter {
    struct Range {
        u16 first, last;
    };
    u16 singles[AATRACE_MAX_IDS];
    Range ranges[AATRACE_MAX_RANGES];
    u16 heavyIds[AATRACE_MAX_HEAVY_IDS];
    u32 heavyDividers[AATRACE_MAX_HEAVY_IDS];
    u32 heavyCounters[AATRACE_MAX_HEAVY_IDS];

    // Returns nothing, and prints the reason, when the request contains invalid ids.
    static std::optional<Filter> from(const SAaTraceMonCtrlReq& request);
    void describe(SAaTraceMonCtrlReq& request) const;
    void printEntries() const;

    // These two may run at the same time without a lock. Then the result may be wrong.
    bool matches(u16 id) const;
    void replaceBy(const Filter& other);

    // Counts a matching message. Returns false if the divider of its id leaves it out.
    bool takeTurn(u16 id);
};
static_assert(sizeof(Filter) == 592);

} // namespace aaTrace
