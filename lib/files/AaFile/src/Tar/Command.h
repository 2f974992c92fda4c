// One run of tar or gzip, without a shell. What the program says goes to the Linux system log, or its output
// to takeLine.
#pragma once
#include "AaFilePrint.h"
#include <functional>
#include <optional>
#include <string>
#include <vector>

struct TarCommand {
    const char* function;
    std::vector<std::string> words;
    int input = -1;
    std::function<void(std::string_view)> takeLine = nullptr;
    int lock = -1; // kept until the program and its children have ended, even if the caller was killed

    // The exit status; nothing, with a print, when the program could not be run.
    std::optional<int> status() const;
    // True for the exit status 0; anything else is printed.
    bool run() const;
    bool fail(int status) const;
};

// The native path from the root, since tar changes its directory. Without a volume path it is "/", and it is
// empty, with a print that names it as what, for an invalid one.
std::string tarPath(const char* function, const char* what, const char* path);

// Prints and reports a caller's mistake. Always false.
bool refuseTarCall(const char* function, const char* what);
