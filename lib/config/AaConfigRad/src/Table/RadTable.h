// The R&D parameters of this process.
//
// AaConfigRadGetValue and the name lookups run inside every print, under any lock and in signal handlers.
// They take no lock: each domain number has one pointer to a view (count, values, names) that is complete
// when it is published and never freed. A view that is no longer used waits in its domain for the next
// registration of the same size, so that registering again and again does not grow the process. Everything
// else, and every change, happens under the domain lock; nothing is printed under it.
#pragma once
#include "AaConfigRadInternal.h"
#include "Print.h"
#include <atomic>
#include <memory>
#include <vector>

constexpr u32 radMaxTagCount = 2500; // of a domain that AaConfigRadSetMaxTagCount sizes

struct RadView {
    u32 count;
    u32* values; // own, or the array of AaConfigRadSetDomain's caller
    const char** names;
    bool own;
    // own arrays follow
};

struct RadDomain {
    std::atomic<const char*> name{nullptr}; // NULL: not registered
    void (*initFunction)(void) = nullptr;   // NULL for the caller's arrays
    RadView* view = nullptr;                // NULL: not sized
    std::vector<u32> defaults;
    std::vector<u8> setFlags;
    std::vector<RadView*> retired;
};

struct RadTable {
    explicit RadTable(u32 size) : count(size), domains(new RadDomain[size]) {}
    const u32 count;
    const std::unique_ptr<RadDomain[]> domains;
};

// NULL until AaConfigRadSetMaxDomainCount; never freed.
RadTable* radTable();
// The domain's record, NULL outside the table.
RadDomain* radDomain(u32 domain);
// The views that readers see.
void radPublish(u32 domain, const RadView* view);

inline u32 radLoad(const u32& value)
{
    return __atomic_load_n(&value, __ATOMIC_RELAXED);
}
inline void radStore(u32& value, u32 next)
{
    __atomic_store_n(&value, next, __ATOMIC_RELAXED);
}

// Values by key, in the order in which the keys came; a later value of a key replaces the earlier one.
class RadValueList {
public:
    bool set(u32 tag, u32 value); // false: no memory
    const std::vector<SAaConfigRadChange>& all() const { return values_; }

private:
    std::vector<SAaConfigRadChange> values_;
};
// Guarded by the change lock. Pending: set before their domain was registered. File: read from the parameter
// files.
RadValueList& radPendingValues();
RadValueList& radFileValues();

void radPrintOutOfRange(EAaSysLogSeverityLevel severity, const char* function, u32 domain, u32 count);
