// The output of a shell command: lines to the shell, or to the log under the service's feature.
#pragma once
#include "AaFeaturePrint.h"
#include <atomic>
#include <initializer_list>

// Prints one line to the shell and adds the line's end.
void aaShellLine(const char* format, ...) AA_PRINTF(1, 2);
void aaShellLine();
// Prints the lines unchanged, except that "%s" is replaced by the command's name.
void aaShellPage(const char* command, std::initializer_list<const char*> lines);
// Prints a usage page: an empty line, "NAME", the indented title, an empty line, "USAGE", then the lines.
//
//     aaShellUsage(argv[0], "QOX Example Command", {"    %s [option]...", "", "    -c    Counts.", ""});
void aaShellUsage(const char* command, const char* title, std::initializer_list<const char*> lines);
// The option "-t" of commands that print to the shell or the log: switches between them and prints the new
// target, to the log too.
void aaShellToggle(std::atomic<bool>& toLog);

class AaShellLines {
public:
    // size is the maximum size of a line with its NUL. Longer lines are cut.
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
