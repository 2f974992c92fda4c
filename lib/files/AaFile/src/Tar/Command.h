// One run of tar or gzip, without a shell. Its output and errors go to the Linux system log. If takeLine is
// set, this function gets the output instead, and errors are dropped.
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
    int lock = -1; // stays open until the program and its children have ended, even if the caller is killed

    // Returns the exit status. Prints an error and returns nothing if the program could not be run.
    std::optional<int> status() const;
    // Returns true for the exit status 0 and prints any other.
    bool run() const;
    bool fail(int status) const;
};

// Returns the absolute native path, because tar changes its directory: "/" for NULL, and an empty text for an
// invalid path, with a print that contains what.
std::string tarPath(const char* function, const char* what, const char* path);

// Prints and reports a caller's mistake. Returns false.
bool refuseTarCall(const char* function, const char* what);
