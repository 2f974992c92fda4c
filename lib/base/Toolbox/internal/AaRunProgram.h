// Runs a program without a shell.
#pragma once
#include "AaBase.h"
#include <string>
#include <sys/types.h>
#include <vector>

struct AaRunOptions {
    std::vector<std::string> environment; // "K=V": added to the process's own variables, or replaces one
    // The program's standard streams. With -1, it gets /dev/null as input, and the caller's output and error.
    int input = -1;
    int output = -1;
    int error = -1;
    int kept = -1;          // the program and its children inherit this descriptor, with the number 3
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

// Starts a program and waits for it. Stores the first limit bytes of its output if output is given. Returns
// its wait status, or -errno.
int aaProgramRun(const std::vector<std::string>& words, std::string* output = nullptr, int timeoutMs = -1,
                 size_t limit = 1u << 20);
