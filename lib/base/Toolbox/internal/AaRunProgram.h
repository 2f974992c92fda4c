// Running a program without a shell in between.
#pragma once
#include "AaBase.h"
#include <string>
#include <sys/types.h>
#include <vector>

struct AaRunOptions {
    std::vector<std::string> environment; // "K=V", added to or replacing the process's own
    int input = -1; // descriptors for 0, 1 and 2; -1 is /dev/null for 0, inherited for 1, 2
    int output = -1;
    int error = -1;
    int kept = -1;          // a descriptor that the program and its children keep open, as 3
    bool searchPath = true; // a name without '/' is looked up in PATH
    // The program is killed when the calling thread ends, so the thread must wait for it.
    bool endsWithCaller = false;
};

// Starts words[0] with words as its arguments. The child has default signal handlers, an empty signal mask
// and only the descriptors above. Returns its pid, or -errno when it could not be started.
pid_t aaProgramStart(const std::vector<std::string>& words, const AaRunOptions& options = {});

// Waits for it: the wait status, or -errno. A timeout below 0 waits without limit; when it passes, the child
// is killed and -ETIMEDOUT returned.
int aaProgramWait(pid_t pid, int timeoutMs = -1);

// Both in one, with the output collected when asked for (at most limit bytes are kept).
int aaProgramRun(const std::vector<std::string>& words, std::string* output = nullptr, int timeoutMs = -1,
                 size_t limit = 1u << 20);
