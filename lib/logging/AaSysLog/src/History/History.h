// The compressed history of a log domain: prints taken out of the storage go on living there. The writers
// belong to the consumer, and to whoever else holds the service lock.
#pragma once
#include "Storage/CSyslogStorage.h"
#include <cstring>
#include <string>

bool CSysLogCompression_IsCompressionEnabled();
void CSysLogCompression_CreateBuffer(const CSyslogStorage* storage);
bool CSysLogCompression_IsComperessionContainerRegister(u32 domain);
void CSysLogCompression_AddLog(u32 domain, const void* object, u32 size); // may print
std::string_view aaSyslogHistoryBytes(u32 domain);                        // the whole file; empty without one

// The storage may be a damaged one of an earlier run.
inline std::string domainNameOf(const CSyslogStorage& storage)
{
    return {storage.domainName, strnlen(storage.domainName, sizeof storage.domainName)};
}

// What a domain's runtime file leaves of its allowance, and the size of a chunk there.
struct HistorySizes {
    u32 area, chunk;
};
HistorySizes aaSyslogHistorySizes(u32 domain);
