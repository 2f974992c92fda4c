/*
 * Counts events in atomic integers that callers reach through small heap handles. Allocation looks
 * the name up in a registry: a hit adds a reference, a miss creates and registers a Counter, and
 * freeing the last handle removes and deletes it. The registry's lock covers lookup, registration
 * and release, while counting through a handle takes no lock. Copies are detached read-only
 * Counters that never enter the registry and have their own free function.
 */
#include "AaMem.h"
#include "AaReport.h"
#include "AaSeverity.h"
#include "AaStatistics.h"
#include "NamedObjects.h"
#include <atomic>
#include <cstdio>
#include <new>
#include <vector>

namespace {

struct Counter {
    std::atomic<i32> value{0};
    std::atomic<u32> references{1};
    // Number of extra names registered for this object. It tells release() that even an unnamed
    // counter has registry entries.
    std::atomic<u32> aliases{0};
    // Set on copies only. They are deleted directly and must not go through release().
    bool readOnly = false;
    bool named = false;
    std::string name;
};

NamedObjects<Counter>& counters()
{
    return registry<Counter>();
}

// The caller holds the registry's lock from its failed lookup until this returns; otherwise two
// threads could both register the same name. A null name leaves the counter unregistered.
Counter* create(const char* name)
{
    auto* counter = new (std::nothrow) Counter;
    if (counter && name) {
        counter->name = name;
        counter->named = true;
        counters().add(name, counter);
    }
    return counter;
}

void release(Counter* counter)
{
    auto lock = counters().lock();
    // The count drops under the lock because AaGpuCountAlloc finds and increments under it too;
    // otherwise a thread could pick up a counter that is about to be deleted. With two handles,
    // the first call sees 2 and returns, the second sees 1 and deletes.
    if (counter->references.fetch_sub(1) != 1)
        return;
    // An unnamed counter with an alias is registered as well, and would leave a dangling pointer
    // behind if it were not removed.
    if (counter->named || counter->aliases != 0)
        counters().remove(counter);
    delete counter;
}

} // namespace

struct AaGpuCount {
    Counter* counter;
};

AaGpuCount* AaGpuCountAlloc(const char* name)
{
    Counter* counter;
    {
        auto lock = counters().lock();
        counter = name ? counters().find(name) : nullptr;
        if (counter)
            ++counter->references;
        else
            counter = create(name);
    }
    // Checked outside the block above, so the report is made without the lock.
    if (!counter) {
        aaReport(aaCodeCountNoMemory, "Counter instance memory allocation failed");
        return nullptr;
    }
    auto* handle = new (std::nothrow) AaGpuCount{counter};
    if (!handle) {
        // Gives back the reference taken above. If the counter was created by this call, this
        // deletes it again.
        release(counter);
        aaReport(aaCodeCountNoMemory, "Counter reference memory allocation failed");
    }
    return handle;
}

void AaGpuCountFree(AaGpuCount* handle)
{
    if (!handle)
        return aaReport(aaCodeCountInvalid, "Handler or counter is null.");
    // A copy carries the reference count of its original. With 3 references, release() would only
    // lower it to 2 and never delete the copy.
    if (handle->counter->readOnly)
        return aaReport(aaCodeCountInvalid, "Counter copy should be freed with AaGpuCountCopyFree.");
    release(handle->counter);
    delete handle;
}

static bool writable(const AaGpuCount* handle)
{
    if (handle && !handle->counter->readOnly) [[likely]]
        return true;
    aaReport(aaCodeCountInvalid, "Handler is null or read-only.");
    return false;
}

u32 AaGpuCountIncrease(AaGpuCount* handle)
{
    if (!writable(handle))
        return 2;
    // Relaxed order is enough, as no other data is published through the counter. Overflow wraps
    // without undefined behaviour: 2147483647 becomes -2147483648.
    handle->counter->value.fetch_add(1, std::memory_order_relaxed);
    return 0;
}

u32 AaGpuCountReset(AaGpuCount* handle)
{
    if (!writable(handle))
        return 2;
    handle->counter->value = 0;
    return 0;
}

u32 AaGpuCountResetByName(const char* name)
{
    if (!name) {
        aaReport(aaCodeCountInvalid, "name is null");
        return 1;
    }
    // Keeps the counter from being deleted between the lookup and the write. An unknown name also
    // returns 0.
    auto lock = counters().lock();
    if (Counter* counter = counters().find(name))
        counter->value = 0;
    return 0;
}

i32 AaGpuCountGetValue(const AaGpuCount* handle)
{
    if (handle)
        return handle->counter->value;
    aaReport(aaCodeCountInvalid, "Handle is null.");
    return 0;
}

// The text belongs to the counter, so the pointer is good only while the caller keeps its handle.
const char* AaGpuCountGetName(const AaGpuCount* handle)
{
    return handle && handle->counter->named ? handle->counter->name.c_str() : nullptr;
}

AaGpuCount* AaGpuCountGetCopy(const char* name)
{
    if (!name) {
        aaReport(aaCodeCountInvalid, "Name is null");
        return nullptr;
    }
    auto lock = counters().lock();
    const Counter* counter = counters().find(name);
    if (!counter)
        return nullptr;
    auto* copy = new (std::nothrow) Counter;
    auto* handle = copy ? new (std::nothrow) AaGpuCount{copy} : nullptr;
    if (!handle) {
        // Unlocks early so that the report runs without the lock. Deleting copy is fine even if it
        // is null.
        lock.unlock();
        delete copy;
        aaReport(aaCodeCountNoMemory, "Memory allocation failed during copy");
        return nullptr;
    }
    // The lock is still held here, so the original cannot go away while its fields are read.
    copy->value = counter->value.load();
    copy->references = counter->references.load();
    copy->aliases = counter->aliases.load();
    copy->readOnly = copy->named = true;
    copy->name = counter->name;
    return handle;
}

void AaGpuCountCopyFree(AaGpuCount* handle)
{
    if (!handle)
        return aaReport(aaCodeCountInvalid, "Handle is null.");
    if (!handle->counter->readOnly)
        return aaReport(aaCodeCountInvalid, "Provided handle not handle to counter copy.");
    delete handle->counter;
    delete handle;
}

u32 AaGpuCountAddAlias(AaGpuCount* handle, const char* alias)
{
    if (!handle || !alias) {
        aaReport(aaCodeCountInvalid, "Handler or alias name is null");
        return 1;
    }
    if (handle->counter->readOnly) {
        aaReport(aaCodeCountInvalid, "Handler is in read-only mode");
        return 2;
    }
    auto lock = counters().lock();
    // An alias adds no reference: freeing the last handle ends the counter, however many aliases
    // it has.
    ++handle->counter->aliases;
    counters().add(alias, handle->counter, true);
    return 0;
}

u32 AaGpuCountGetChildNameSet(const char* prefix, AaGpuLinkedQueue** set)
{
    if (prefix && set)
        return counters().names(prefix, set);
    aaReport(aaCodeCountInvalid,
             prefix ? "Parameter child is invalid (null)." : "Parameter parent is invalid (null).");
    return 0;
}

char* AaGpuCountGetNextChildName(AaGpuLinkedQueue* set)
{
    if (set)
        return static_cast<char*>(AaGpuLinkedQueuePopFront(set));
    aaReport(aaCodeCountInvalid, "Parameter childSet is invalid (null).");
    return nullptr;
}

void AaGpuCountFreeChildNameSet(AaGpuLinkedQueue* set)
{
    if (set)
        AaMemUnRef(&set);
}

void AaGpuCountDump()
{
    AaSysLogPrint(Inf, "Counter Dump: name [32bit-dec, 32bit-hex] (refs, aliases) {original}");
    std::vector<std::string> lines; // printed after the lock is released
    {
        auto lock = counters().lock();
        for (auto& [name, entry] : counters().entries()) {
            const Counter& c = *entry.object;
            // Read once, so that the decimal and hexadecimal forms agree while other threads
            // count. A counter "a" at -1 with one handle and alias "b" gives "a [-1, 0xffffffff]
            // (1, 1)", and the alias line ends in " {a}".
            const i32 value = c.value;
            char numbers[64];
            std::snprintf(numbers, sizeof numbers, " [%d, 0x%x] (%i, %i)", value, u32(value),
                          i32(c.references), i32(c.aliases));
            lines.push_back(name + numbers + (entry.alias ? " {" + c.name + "}" : ""));
        }
    }
    for (const std::string& line : lines)
        AaSysLogPrint(Inf, "CD: %s", line.c_str());
}

// This and the other start and stop steps below have no work to do and return 0 for done.
u32 AaGpuCountCeInit()
{
    return 0;
}
u32 AaGpuCountEeInit()
{
    return 0;
}
u32 AaGpuCountEuInit()
{
    return 0;
}
u32 AaGpuCountEuUnInit()
{
    return 0;
}
u32 AaGpuCountEeUnInit()
{
    return 0;
}
u32 AaGpuCountCeUnInit()
{
    return 0;
}
