// What the master tells about its values: the log of changes, and a snapshot's list of those not at their
// default. Tags give both their size, and switch them on.
#pragma once
#include "Storage.h"

namespace AaConfig::Rad::Logging {

// One set: its source, as many changes to a line as fit, its status.
class RadChangeLogger {
public:
    RadChangeLogger(u32 domain, const ValueSource& source);
    void logRadChangeWithBuffering(u32 key, u32 before, u32 after);
    void logStatus(bool done);

private:
    void flush();
    std::string line_;
};

// The list's text: whole lines, at most limit bytes.
std::string nonDefaultList(const Runtime::Storage& store, size_t limit);

void watchChangeLogSize();
void watchNonDefaultLogSize(const Runtime::Storage& store); // which must stay

} // namespace AaConfig::Rad::Logging
