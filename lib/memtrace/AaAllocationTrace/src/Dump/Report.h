// The files of a report are gathered in the dump directory and then moved into one archive.
#pragma once
#include "AaFileXz.h"
#include "Config.h"
#include "RawFile.h"
#include <vector>

namespace aaallocationtrace {

// What an earlier tracing of this program has left, by a crash perhaps, would be told as its leaks.
void removeLeftovers(const Config& config);
void generateSummaryFile(const Config& config, const RawFolder& folder);
void writeMapsToFile(const Config& config);
// Replaces the raw files by the report of leaks and, for a heap profile, that of freed blocks.
void dumpDecodedToFile(const Config& config);
bool compressToZip(const Config& config, const std::string& zipPath);

// One of the compressed texts of a report.
class ReportText {
public:
    ReportText(const Config& config, const ReportFile& file);
    ~ReportText() { close(); }
    ReportText(const ReportText&) = delete;

    explicit operator bool() const { return stream_ != nullptr; }
    const char* path() const { return path_.c_str(); }
    void operator()(const char* format, ...) AA_PRINTF(2, 3);
    i32 close(); // 0 when all of it was written

private:
    std::string path_;
    TAaXzFile* stream_;
};

struct DirectoryEntry {
    std::string name, path;
};
// Tells a failure in the caller's name.
std::optional<std::vector<DirectoryEntry>> listDumpDirectory(const Config& config, const char* caller);

std::string localTimeText(time_t time); // empty when it cannot be formed

} // namespace aaallocationtrace
