#include "Filter.h"
#include "Trace.h"
#include <ranges>

namespace aaTrace {

namespace {
constexpr char step[] = "AaTraceSetFilters";
constexpr u32 leastDivider = 2;

u16 load(const u16& word)
{
    return __atomic_load_n(&word, __ATOMIC_RELAXED);
}
void store(u16& word, u16 value)
{
    __atomic_store_n(&word, value, __ATOMIC_RELAXED);
}

template <size_t N>
std::span<const u16> used(const u16 (&ids)[N])
{
    return {ids, std::ranges::find(ids, 0)};
}
std::span<const Filter::Range> used(const Filter::Range (&ranges)[AATRACE_MAX_RANGES])
{
    return {ranges, std::ranges::find(ranges, 0, &Filter::Range::first)};
}

// The lists have room for all entries of a request, so there is always a free place.
bool addRange(Filter& filter, u16 first, u16 last)
{
    if (first == 0 && last == 0) {
        print.wrn("%s: Detected empty range (begin=0 end=0)", step);
        return true;
    }
    if (first == 0 || last < first) {
        if (first == 0)
            print.err("%s: Invalid range: begin=0 end=%u", step, last);
        else
            print.err("%s: Invalid range: begin=%u > end=%u", step, first, last);
        return false;
    }
    Filter::Range& slot = *std::ranges::find_if(filter.ranges, [&](const Filter::Range& range) {
        return range.first == 0 || (first <= range.last && range.first <= last);
    });
    slot = {slot.first ? std::min(slot.first, first) : first, std::max(slot.last, last)};
    return true;
}

bool addHeavyId(Filter& filter, u16 id, u32 divider)
{
    if (divider < leastDivider) {
        print.err("%s: Invalid divider=%u", step, divider);
        return false;
    }
    if (!filter.matches(id)) {
        print.wrn("%s: msgId=%u not in filters", step, id);
        return true;
    }
    u16* const slot =
        std::ranges::find_if(filter.heavyIds, [&](u16 each) { return each == 0 || each == id; });
    *slot = id;
    filter.heavyDividers[slot - filter.heavyIds] = divider;
    return true;
}
} // namespace

std::optional<Filter> Filter::from(const SAaTraceMonCtrlReq& request)
{
    Filter filter{};
    for (u32 i = 0; i < AATRACE_MAX_IDS; i += 2)
        if (request.isRange[i / 2] && !addRange(filter, u16(request.ids[i]), u16(request.ids[i + 1]))) {
            print.err("%s: Invalid monitoring range (index=%u,%u)", step, i, i + 1);
            return {};
        }
    for (u32 i = 0, count = 0; i < AATRACE_MAX_IDS; ++i)
        if (const u16 id = u16(request.ids[i]); id && !request.isRange[i / 2] && !filter.matches(id))
            filter.singles[count++] = id;
    for (u32 i = 0; i < AATRACE_MAX_HEAVY_IDS; ++i)
        if (const u16 id = u16(request.heavyIds[i]);
            id && !addHeavyId(filter, id, request.heavyDividers[i])) {
            print.err("%s: Invalid entry in heavy load filter (index=%d)", step, i);
            return {};
        }
    if (filter.singles[0] || filter.ranges[0].first)
        return filter;
    print.err("%s: Invalid monitoring filters", step);
    return {};
}

// The entries fit a request, because they came from one.
void Filter::describe(SAaTraceMonCtrlReq& request) const
{
    u32 count = 0;
    for (const Range& range : used(ranges)) {
        request.isRange[count / 2] = true;
        request.ids[count++] = range.first;
        request.ids[count++] = range.last;
    }
    std::ranges::copy(used(singles) | std::views::take(AATRACE_MAX_IDS - count), request.ids + count);
    std::ranges::copy(heavyIds, request.heavyIds);
    std::ranges::copy(heavyDividers, request.heavyDividers);
}

void Filter::printEntries() const
{
    if (singles[0] || ranges[0].first)
        print.inf("  Message filter configuration:");
    else
        print.inf("  Message filter configuration not set");
    for (int i = 0; const Range& range : used(ranges))
        print.inf("    #%02i Message range:   0x%X - 0x%X", i++, range.first, range.last);
    for (int i = 0; const u16 id : used(singles))
        print.inf("    #%03i Single message: 0x%X", i++, id);
    if (heavyIds[0])
        print.inf("  Heavy load message filter configuration:");
    else
        print.inf("  Heavy load message filter configuration not set");
    for (int i = 0; i < std::ssize(used(heavyIds)); ++i)
        print.inf("    #%i message:0x%X, interval:%d", i, heavyIds[i], heavyDividers[i]);
}

bool Filter::matches(u16 id) const
{
    for (const Range& range : ranges)
        if (const u16 first = load(range.first); first == 0)
            break;
        else if (first <= id && id <= load(range.last))
            return true;
    for (const u16& each : singles)
        if (const u16 single = load(each); single == 0 || single == id)
            return single != 0;
    return false;
}

void Filter::replaceBy(const Filter& other)
{
    for (u32 i = 0; i < AATRACE_MAX_IDS; ++i)
        store(singles[i], other.singles[i]);
    for (u32 i = 0; i < AATRACE_MAX_RANGES; ++i) {
        store(ranges[i].first, other.ranges[i].first);
        store(ranges[i].last, other.ranges[i].last);
    }
    std::ranges::copy(other.heavyIds, heavyIds);
    std::ranges::copy(other.heavyDividers, heavyDividers);
    std::ranges::copy(other.heavyCounters, heavyCounters);
}

bool Filter::takeTurn(u16 id)
{
    const size_t i = size_t(std::ranges::find(heavyIds, id) - heavyIds);
    if (i == AATRACE_MAX_HEAVY_IDS)
        return true;
    const u32 before = heavyCounters[i];
    heavyCounters[i] = before + 1 < heavyDividers[i] ? before + 1 : 0;
    return before == 0;
}

} // namespace aaTrace
