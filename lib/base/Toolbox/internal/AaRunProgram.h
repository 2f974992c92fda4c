// Runs a program without a shell.
#pragma once
#include "AaBase.h"
#include <string>
#include <sys/types.h>
#include <vector>

struct AaRunOptions {
    std::vector<std::string> environment; // "K=V": added to the process's own variables, or replaces one
    int input = -1; // descriptors for 0, 1 and 2; with -1, 0 is /dev/null, and 1 and 2 are inherited
    int output = -1;
    int error = -1;
    int kept = -1;          // the program and its children keep this descriptor open, as 3
    bool searchPath = true; // a name without '/' is looked up in PATH
    // The program is killed when the calling thread ends, so the thread must wait for it.
    bool endsWithCaller = false;
};

// Starts words[0] with words as its arguments. The child has default signal handlers, an empty signal mask
// and only the descriptors above. Returns its pid, or -errno when it could not be started.
pid_t aaProgramStart(const std::vector<std::string>& words, const AaRunOptions& options = {});

// Waits for the program. Returns its wait status, or -errno. After the timeout the program is killed and
// -ETIMEDOUT returned; a timeout below 0 waits without limit.
int aaProgramWait(pid_t pid, int timeoutMs = -1);

// Starts a program and waits for it. Stores the first limit bytes of its output if output is given.
int aaProgramRun(const std::vector<std::string>& words, std::string* output = nullptr, int timeoutMs = -1,
                 size_t limit = 1u << 20);
