// The R&D parameters of this process.
//
// AaConfigRadGetValue and the name lookups run in every print, under any lock and in signal handlers, so they
// take no lock. Each domain number has one pointer to a view (count, values, names). A view is complete when
// it is published, and is never freed. An unused view is kept for the next registration of the same size;
// otherwise repeated registrations would use more and more memory. All changes and all other functions hold
// the domain lock. Nothing is printed under this lock.
#pragma once
#include "AaConfigRadInternal.h"
#include "Print.h"
#include <atomic>
#include <memory>
#include <vector>

constexpr u32 radMaxTagCount = 2500; // limit for domains sized with AaConfigRadSetMaxTagCount

struct RadView {
    u32 count;
    u32* values; // our own array, or that of AaConfigRadSetDomain's caller
    const char** names;
    bool own;
    // our own arrays follow
};

struct SAaConfigRadDomainRecord {
    std::atomic<const char*> name{nullptr}; // NULL if not registered
    void (*initFunction)(void) = nullptr;   // NULL if the caller supplied the arrays
    RadView* view = nullptr;                // NULL if the domain has no size yet
    std::vector<u32> defaults;
    std::vector<u8> setFlags;
    std::vector<RadView*> retired;
};

struct RadTable {
    explicit RadTable(u32 size) : count(size), domains(new SAaConfigRadDomainRecord[size]) {}
    const u32 count;
    const std::unique_ptr<SAaConfigRadDomainRecord[]> domains;
};

// NULL until AaConfigRadSetMaxDomainCount; never freed.
RadTable* radTable();
// Returns the domain's record, or NULL if the number is too large.
SAaConfigRadDomainRecord* radDomain(u32 domain);
// Makes a view visible to readers.
void radPublish(u32 domain, const RadView* view);

inline u32 radLoad(const u32& value)
{
    return __atomic_load_n(&value, __ATOMIC_RELAXED);
}
inline void radStore(u32& value, u32 next)
{
    __atomic_store_n(&value, next, __ATOMIC_RELAXED);
}

struct RadStoredValue : SAaConfigRadChange {
    bool isFromGlobalFile;
};

// Values by key, in the order in which the keys were first set. Setting a key again replaces its value.
class RadValueList {
public:
    bool set(u32 tag, u32 value, bool isFromGlobalFile = false); // false if there is no memory
    void remove(u32 tag)
    {
        std::erase_if(values_, [=](const RadStoredValue& known) { return known.tag == tag; });
    }
    const std::vector<RadStoredValue>& all() const { return values_; }

private:
    std::vector<RadStoredValue> values_;
};
// Both are protected by the change lock. Pending values were set before their domain was registered. File
// values were read from the parameter files.
RadValueList& radPendingValues();
RadValueList& radFileValues();

void radPrintOutOfRange(EAaSysLogSeverityLevel severity, const char* function, u32 domain, u32 count);
