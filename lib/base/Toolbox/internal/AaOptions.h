// Options of a shell command, parsed without global state: several commands run at once in one process.
#pragma once
#include "AaBase.h"
#include <span>

// Works through argv as getopt does, reordering included: "a:" needs an argument, "a::" may have one
// attached, a leading ':' in the list tells missing arguments as ':' and keeps quiet, "--" ends the options.
// "a=" needs an argument, and what follows belongs to it, even if it looks like an option.
//
// Who asks for help gets nothing else done: "-h", in any list, or a wrong option anywhere in argv is the only
// one that next() gives.
//
//     AaOptions options(argc, argv, ":cl:x::");
//     for (int o; (o = options.next()) != -1;) switch (o) { case 'l': use(options.argument); ... }
//     for (int i = options.index; i < argc; ++i) operand(argv[i]);
class AaOptions {
public:
    AaOptions(i32 argc, char** argv, const char* list);
    int next(); // the option, '?' for an unknown one, ':' for a missing argument, -1 at the end
    // There is a "-h" or a wrong option: time for the usage page.
    bool wantHelp() const { return only_ != 0; }
    // The word behind the option just returned, NULL when there is none or it is an option itself.
    const char* following() const;

    const char* argument = nullptr; // of the option just returned, else NULL
    int option = 0;                 // the letter behind '?' and ':'
    int index = 1;                  // after the end: the first operand

private:
    AaOptions(std::span<char*> words, const char* list);
    int parse();

    i32 argc_;
    char** argv_;
    const char* list_;
    const char* rest_ = nullptr; // letters left in the current word
    int scan_ = 1;
    int only_ = 0; // what next() gives instead of all options, and then -1
};
