// Writes the files of a report in the dump directory, then moves them into one archive.
#pragma once
#include "AaFileXz.h"
#include "Config.h"
#include "RawFile.h"
#include <vector>

namespace aaallocationtrace {

// Removes files of an earlier run, for example after a crash: they would appear as leaks of this one.
void removeLeftovers(const Config& config);
void generateSummaryFile(const Config& config, const RawFolder& folder);
void writeMapsToFile(const Config& config);
// Replaces the raw files by a report of leaks and, for a heap profile, a report of freed blocks.
void dumpDecodedToFile(const Config& config);
bool compressToZip(const Config& config, const std::string& zipPath);

// A compressed text file of a report.
class ReportText {
public:
    ReportText(const Config& config, const ReportFile& file);
    ~ReportText() { close(); }
    ReportText(const ReportText&) = delete;

    explicit operator bool() const { return stream_ != nullptr; }
    const char* path() const { return path_.c_str(); }
    void operator()(const char* format, ...) AA_PRINTF(2, 3);
    i32 close(); // returns 0 if everything was written

private:
    std::string path_;
    TAaXzFile* stream_;
};

struct DirectoryEntry {
    std::string name, path;
};
// Prints failures with the caller's name.
std::optional<std::vector<DirectoryEntry>> listDumpDirectory(const Config& config, const char* caller);

std::string localTimeText(time_t time); // empty if the conversion fails

} // namespace aaallocationtrace
