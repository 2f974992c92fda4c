// Where a shell command prints: line by line to the shell, or to the log under the service's feature.
#pragma once
#include "AaFeaturePrint.h"
#include <atomic>
#include <initializer_list>

// One line to the shell; the line's end is added.
void aaShellLine(const char* format, ...) AA_PRINTF(1, 2);
void aaShellLine();
// Lines as they stand, except that "%s" in one stands for the command's name.
void aaShellPage(const char* command, std::initializer_list<const char*> lines);
// The usual page: an empty line, "NAME", the indented title, an empty line, "USAGE", then the lines.
//
//     aaShellUsage(argv[0], "QOX Example Command", {"    %s [option]...", "", "    -c    Counts.", ""});
void aaShellUsage(const char* command, const char* title, std::initializer_list<const char*> lines);
// The option "-t" of commands that print here or there: says where they print from now on, also in the log.
void aaShellToggle(std::atomic<bool>& toLog);

class AaShellLines {
public:
    // size is that of a line with its NUL; what is longer is cut.
    constexpr explicit AaShellLines(AaFeaturePrint log, bool toLog = false, u32 size = 256)
        : log_(log), size_(size), toLog_(toLog)
    {
    }
    void operator()(const char* format, ...) const AA_PRINTF(2, 3);
    void timestamp() const;

    bool toLog() const { return toLog_; }
    void toggle() { toLog_ = !toLog_; }

private:
    AaFeaturePrint log_;
    u32 size_; // at most 256
    std::atomic<bool> toLog_;
};
