/*
 * Counts u32 values in bins that lie between neighbouring edges. A handle points to a Histogram:
 * named ones are found through the registry and shared, while an unnamed one or a read-only copy
 * belongs to a single handle. Allocation only sizes the arrays, so the edges have to be set before
 * counting. The registry's lock guards names, lifetimes and reference counts, and the object's own
 * mutex guards edges and counts.
 */
#include "AaFile.h"
#include "AaReport.h"
#include "AaSeverity.h"
#include "AaStatistics.h"
#include "NamedObjects.h"
#include <algorithm>
#include <cstdio>
#include <memory>
#include <new>
#include <numeric>
#include <vector>

namespace {

struct Histogram {
    std::mutex mutex; // protects edges, bins and linear; taken after the registry's lock
    // There is one edge more than there are bins; bin i lies between edges[i] and edges[i + 1].
    // The number of bins is fixed by create(), which is why it may be read without the mutex.
    std::vector<u32> edges, bins;
    // True if all bins have the same width, so that a bin can be found by division instead of a
    // search.
    bool linear = false;
    // Set for copies; the functions that would change edges, counts or aliases refuse them with 2.
    bool readOnly = false;
    bool named = false;
    std::string name;
    u32 references = 1, aliases = 0; // protected by the registry's lock

    // Replaces the edges and clears the counts in one locked step, because counts taken with other
    // edges would mean nothing.
    void setEdges(std::vector<u32> values, bool areLinear)
    {
        std::lock_guard lock(mutex);
        edges = std::move(values);
        std::ranges::fill(bins, 0);
        linear = areLinear;
    }
};

NamedObjects<Histogram>& histograms()
{
    return registry<Histogram>();
}

// make_unique and both resizes can throw; the function's own handler turns that into null.
std::unique_ptr<Histogram> create(size_t bins)
try {
    auto histogram = std::make_unique<Histogram>();
    histogram->edges.resize(bins + 1);
    histogram->bins.resize(bins);
    return histogram;
} catch (const std::bad_alloc&) {
    return nullptr;
}

} // namespace

struct AaGpuHistogram {
    Histogram* histogram;
};

AaGpuHistogram* AaGpuHistogramAlloc(const char* name, u32 bins)
{
    // Later code divides by the number of bins and takes the minimum and maximum of their counts,
    // so there must be at least one.
    if (bins == 0)
        return nullptr;
    std::unique_ptr<AaGpuHistogram> handle(new (std::nothrow) AaGpuHistogram{nullptr});
    if (!handle) {
        aaReport(aaCodeHistogramNoMemory, "Histogram reference memory allocation failed");
        return nullptr;
    }
    // Lookup and registration share one lock, or two threads could each create an object for the
    // same name.
    auto lock = histograms().lock();
    // An existing object is shared as it is and the requested number of bins is ignored: asking
    // for 5 bins can return a histogram with 2.
    if (name && (handle->histogram = histograms().find(name))) {
        ++handle->histogram->references;
        return handle.release();
    }
    auto histogram = create(bins);
    if (!histogram) {
        // The report is made without the registry's lock, so other threads need not wait for it.
        lock.unlock();
        aaReport(aaCodeHistogramNoMemory, "Histogram instance memory allocation failed");
        return nullptr;
    }
    if (name) {
        histogram->name = name;
        histogram->named = true;
        histograms().add(name, histogram.get());
    }
    handle->histogram = histogram.release();
    return handle.release();
}

// Deletes the handle in every case, but the object only if it is unnamed or a copy. A named
// histogram stays registered even after its last handle, so a later allocation of the name finds
// the old counts.
void AaGpuHistogramFree(AaGpuHistogram* handle)
{
    if (!handle)
        return;
    Histogram* histogram = handle->histogram;
    delete handle;
    auto lock = histograms().lock();
    if (!histogram->named || histogram->readOnly) {
        // An unnamed original can be in the registry only through its aliases. They have to go
        // before the object does, or find() would return a dangling pointer.
        if (histogram->aliases != 0 && !histogram->readOnly)
            histograms().remove(histogram);
        delete histogram;
    } else if (histogram->references > 1) {
        --histogram->references;
    }
}

// The edges must ascend, because AaGpuHistogramIncrement() finds a value among them by binary
// search.
u32 AaGpuHistogramSetRanges(AaGpuHistogram* handle, const u32* edges, u32 count)
{
    if (!handle || !edges)
        return 1;
    Histogram& h = *handle->histogram;
    if (h.readOnly)
        return 2;
    if (count != h.bins.size() + 1)
        return 1;
    h.setEdges({edges, edges + count}, false);
    return 0;
}

u32 AaGpuHistogramSetRangesLinear(AaGpuHistogram* handle, u32 min, u32 max)
{
    if (!handle || max <= min)
        return 1;
    Histogram& h = *handle->histogram;
    if (h.readOnly)
        return 2;
    u32 bins = u32(h.bins.size());
    // Only a range that divides evenly is accepted: 0 to 30 in 3 bins gives the edges 0, 10, 20,
    // 30, while 0 to 100 is refused. Together with max > min this makes the width at least 1, so
    // the later division by it is valid.
    if ((max - min) % bins != 0)
        return 1;
    // Built before setEdges() takes the mutex, so counting threads do not wait for the allocation.
    std::vector<u32> edges(bins + 1);
    for (u32 i = 0; i <= bins; ++i)
        edges[i] = min + i * ((max - min) / bins);
    h.setEdges(std::move(edges), true);
    return 0;
}

u32 AaGpuHistogramIncrement(AaGpuHistogram* handle, u32 value)
{
    if (!handle)
        return 1;
    Histogram& h = *handle->histogram;
    if (h.readOnly)
        return 2;
    std::lock_guard lock(h.mutex);
    // Must come before the division below: the subtraction is unsigned and would wrap for a value
    // under the first edge.
    if (value < h.edges.front() || value > h.edges.back())
        return 1;
    // Both ways give the number of edges at or below the value, one more than its bin. With the
    // edges 0, 10, 20, 30 the value 10 gives 2 and so bin 1, and 30 gives 4, which is beyond the 3
    // bins.
    size_t above = h.linear ? (value - h.edges[0]) / (h.edges[1] - h.edges[0]) + 1
                            : size_t(std::ranges::upper_bound(h.edges, value) - h.edges.begin());
    // A bin includes its lower edge but not its upper one, so the last edge passes the range check
    // and still has no bin.
    if (above == 0 || above > h.bins.size())
        return 3;
    ++h.bins[above - 1];
    return 0;
}

// Calls read(histogram) under the lock and stores its result in *out.
template <class Read>
static u32 answer(AaGpuHistogram* handle, u32* out, Read read)
{
    if (!handle || !out)
        return 1;
    std::lock_guard lock(handle->histogram->mutex);
    *out = read(*handle->histogram);
    return 0;
}

u32 AaGpuHistogramGetSize(AaGpuHistogram* handle, u32* bins)
{
    return answer(handle, bins, [](Histogram& h) { return u32(h.bins.size()); });
}

u32 AaGpuHistogramGetBin(AaGpuHistogram* handle, u32 index, u32* count)
{
    // The index can be checked before locking because the number of bins does not change.
    if (!handle || index >= handle->histogram->bins.size())
        return 1;
    return answer(handle, count, [index](Histogram& h) { return h.bins[index]; });
}

u32 AaGpuHistogramGetRange(AaGpuHistogram* handle, u32 index, u32* low, u32* high)
{
    if (!handle || !low || !high || index >= handle->histogram->bins.size())
        return 1;
    std::lock_guard lock(handle->histogram->mutex);
    *low = handle->histogram->edges[index];
    *high = handle->histogram->edges[index + 1];
    return 0;
}

u32 AaGpuHistogramGetMaxVal(AaGpuHistogram* handle, u32* count)
{
    return answer(handle, count, [](Histogram& h) { return std::ranges::max(h.bins); });
}

u32 AaGpuHistogramGetMinVal(AaGpuHistogram* handle, u32* count)
{
    return answer(handle, count, [](Histogram& h) { return std::ranges::min(h.bins); });
}

u32 AaGpuHistogramGetMaxBin(AaGpuHistogram* handle, u32* index)
{
    // Among equal counts the first bin wins, so a histogram without counts gives 0.
    return answer(handle, index,
                  [](Histogram& h) { return u32(std::ranges::max_element(h.bins) - h.bins.begin()); });
}

u32 AaGpuHistogramGetMinBin(AaGpuHistogram* handle, u32* index)
{
    return answer(handle, index,
                  [](Histogram& h) { return u32(std::ranges::min_element(h.bins) - h.bins.begin()); });
}

u32 AaGpuHistogramGetSum(AaGpuHistogram* handle, u32* sum)
{
    return answer(handle, sum,
                  [](Histogram& h) { return std::accumulate(h.bins.begin(), h.bins.end(), 0u); });
}

u32 AaGpuHistogramReset(AaGpuHistogram* handle)
{
    if (!handle)
        return 1;
    if (handle->histogram->readOnly)
        return 2;
    std::lock_guard lock(handle->histogram->mutex);
    // Edges and the linear flag stay, so counting can go on at once.
    std::ranges::fill(handle->histogram->bins, 0);
    return 0;
}

void AaGpuHistogramDump(AaGpuHistogram* handle, const char* fileName)
{
    if (!handle)
        return;
    std::vector<u32> edges, bins; // written after the lock is released
    {
        std::lock_guard lock(handle->histogram->mutex);
        edges = handle->histogram->edges;
        bins = handle->histogram->bins;
    }
    if (!fileName) {
        if (const char* name = AaGpuHistogramGetName(handle))
            AaSysLogPrint(Inf, "Histogram Dump(HD): Histogram name = %s", name);
        else
            AaSysLogPrint(Inf, "Histogram dump(HD): unnamed histogram");
        for (size_t i = 0; i < bins.size(); ++i)
            AaSysLogPrint(Inf, "HD:\t%d\t%d\t%d", i32(edges[i]), i32(edges[i + 1]), i32(bins[i]));
        return;
    }
    SAaFileStream* file = AaFileOpen(fileName, "w");
    if (!file)
        return;
    for (size_t i = 0; i < bins.size(); ++i) {
        char text[34] = "", record[30] = "";
        // Three numbers of up to 10 digits, two spaces, a newline and the final zero need at most
        // 34 bytes, so the text is not cut here.
        int length = std::snprintf(text, sizeof text, "%u %u %u\n", edges[i], edges[i + 1], bins[i]);
        // Records have a fixed size of 30 bytes: "0 10 5\n" fills 7 of them and the rest stays
        // zero.
        std::copy_n(text, std::min<size_t>(size_t(length), sizeof record), record);
        AaFileWrite(record, sizeof record, 1, file);
    }
    AaFileClose(file);
}

AaGpuHistogram* AaGpuHistogramGetCopy(const char* name)
{
    if (!name)
        return nullptr;
    // Held to the end, so the source cannot be freed while it is copied.
    auto lock = histograms().lock();
    Histogram* histogram = histograms().find(name);
    auto copy = histogram ? create(histogram->bins.size()) : nullptr;
    auto* handle = copy ? new (std::nothrow) AaGpuHistogram{copy.get()} : nullptr;
    // Also handles an unknown name, for which copy and handle are both null. If only the handle
    // failed, the unique_ptr still frees the copy.
    if (!handle)
        return nullptr;
    std::lock_guard object(histogram->mutex);
    copy->edges = histogram->edges;
    copy->bins = histogram->bins;
    copy->linear = histogram->linear;
    copy->readOnly = true;
    copy->named = histogram->named;
    // The copy gives the source's own name even if it was found by an alias, but it is not
    // registered itself.
    copy->name = histogram->name;
    copy.release();
    return handle;
}

u32 AaGpuHistogramAddAlias(AaGpuHistogram* handle, const char* alias)
{
    if (!handle || !alias)
        return 1;
    if (handle->histogram->readOnly)
        return 2;
    auto lock = histograms().lock();
    // A count above zero makes remove() search the entries by object instead of by name, which is
    // how an unnamed histogram leaves the registry.
    ++handle->histogram->aliases;
    histograms().add(alias, handle->histogram, true);
    return 0;
}

const char* AaGpuHistogramGetName(const AaGpuHistogram* handle)
{
    // The text belongs to the histogram, so the pointer is valid only as long as that exists.
    return handle && handle->histogram->named ? handle->histogram->name.c_str() : nullptr;
}

u32 AaGpuHistogramGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set)
{
    // names() takes the registry's lock itself, so it must not be held here.
    return prefix && set ? histograms().names(prefix, set) : 0;
}

char* AaGpuHistogramGetNextChildName(AaGpuLinkedQueue* set)
{
    return static_cast<char*>(AaGpuLinkedQueuePopFront(set));
}

// The registry is created at its first use and never destroyed, so these start and end functions
// have nothing to do.
u32 AaGpuHistogramCeInit()
{
    return 0;
}
u32 AaGpuHistogramEeInit()
{
    return 0;
}
u32 AaGpuHistogramEeUnInit()
{
    return 0;
}
u32 AaGpuHistogramCeUnInit()
{
    return 0;
}
