// The compressed history of a log domain. It keeps the prints that were taken out of the storage. Call with
// the service lock held.
#pragma once
#include "Storage/CSyslogStorage.h"
#include <cstring>
#include <string>

bool CSysLogCompression_IsCompressionEnabled();
void CSysLogCompression_CreateBuffer(const CSyslogStorage* storage);
bool CSysLogCompression_IsComperessionContainerRegister(u32 domain);
void CSysLogCompression_AddLog(u32 domain, const void* object, u32 size); // may print
std::string_view aaSyslogHistoryBytes(u32 domain);                        // the file's content, or empty

// Also works for a damaged storage of an earlier run.
inline std::string domainNameOf(const CSyslogStorage& storage)
{
    return {storage.domainName, strnlen(storage.domainName, sizeof storage.domainName)};
}

// area: the part of a domain's log size that its runtime file leaves free. chunk: the size of a chunk in it.
struct HistorySizes {
    u32 area, chunk;
};
HistorySizes aaSyslogHistorySizes(u32 domain);
