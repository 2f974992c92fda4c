// The master's log of changes, and the list of its non-default values for snapshots. Each has a tag that
// switches it on and gives its size.
#pragma once
#include "Storage.h"

namespace AaConfig::Rad::Logging {

// Logs one set: first its source, then the changes in as few lines as possible, then its status.
class RadChangeLogger {
public:
    RadChangeLogger(u32 domain, const ValueSource& source);
    void logRadChangeWithBuffering(u32 key, u32 before, u32 after);
    void logStatus(bool done);

private:
    void flush();
    std::string line_;
};

// Returns the list as text: whole lines, at most limit bytes.
std::string nonDefaultList(const Runtime::Storage& store, size_t limit);

void watchChangeLogSize();
void watchNonDefaultLogSize(const Runtime::Storage& store); // store must stay until the process ends

} // namespace AaConfig::Rad::Logging
