// Options of a shell command, parsed without global state: several commands run at once in one process.
#pragma once
#include "AaBase.h"
#include <span>

// Works through argv like getopt, reordering included: "a:" needs an argument, "a::" may have one attached, a
// leading ':' in the list reports a missing argument as ':' without a message, "--" ends the options. "a="
// needs an argument and takes the next word even if that looks like an option.
//
// Help comes before everything else: if argv contains "-h" or a wrong option anywhere, next() returns only
// that one.
//
//     AaOptions options(argc, argv, ":cl:x::");
//     for (int o; (o = options.next()) != -1;) switch (o) { case 'l': use(options.argument); ... }
//     for (int i = options.index; i < argc; ++i) operand(argv[i]);
class AaOptions {
public:
    AaOptions(i32 argc, char** argv, const char* list);
    int next(); // the option, '?' for an unknown one, ':' for a missing argument, -1 at the end
    // True if argv contains "-h" or a wrong option: print the usage page.
    bool wantHelp() const { return only_ != 0; }
    // The word after the option just returned, or NULL if there is none or it is an option itself.
    const char* following() const;

    const char* argument = nullptr; // of the option just returned, else NULL
    int option = 0;                 // the option's letter when next() returned '?' or ':'
    int index = 1;                  // after the end: the first operand

private:
    AaOptions(std::span<char*> words, const char* list);
    int parse();

    i32 argc_;
    char** argv_;
    const char* list_;
    const char* rest_ = nullptr; // letters left in the current word
    int scan_ = 1;
    int only_ = 0; // if set, next() returns only this option, and then -1
};
