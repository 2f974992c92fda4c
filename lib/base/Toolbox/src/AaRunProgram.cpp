/*
 * Starts programs with vfork and execve, and waits for them with an optional time limit.
 * aaProgramStart prepares the path, the arguments, the environment and the descriptors beforehand,
 * because the child shares the caller's memory and may not allocate. aaProgramWait must follow a
 * successful start, or the ended child remains as a zombie. aaProgramRun joins both and reads the
 * output through a pipe in between, with one time limit for everything.
 */
#include "AaDescriptor.h"
#include "AaRunProgram.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sstream>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

// Returns an empty path if no folder of PATH has the program.
static std::string findProgram(const std::string& name, bool searchPath)
{
    if (!searchPath || name.find('/') != std::string::npos)
        return name;
    const char* path = getenv("PATH");
    std::istringstream folders(path != nullptr ? path : "/usr/sbin:/usr/bin:/sbin:/bin");
    for (std::string folder; std::getline(folders, folder, ':');)
        if (std::string program = folder + "/" + name; access(program.c_str(), X_OK) == 0)
            return program;
    return {};
}

// Uses vfork: fork would copy the page tables of the whole process, which takes the daemon several times as
// long. posix_spawn cannot make a program end with its caller. The files become the descriptors 0 to 3
// of the child. Their own numbers are higher, so that no dup2 overwrites a file that is still needed.
static pid_t start(const char* program, char* const* arguments, char* const* environment,
                   const AaDescriptor (&files)[4], bool endsWithCaller)
{
    const AaCancelGuard whole;
    sigset_t all, former;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, &former); // a handler would run in both processes
    // The calling thread stands still until the child calls execve or _exit, so the strings and
    // files it uses remain valid.
    const pid_t caller = getpid(), child = vfork();
    if (child == 0) { // runs in the memory of the caller's process, so it may only make system calls
        constexpr int notExecuted = 127; // as shells return it
        struct sigaction standard = {};
        // execve resets handlers by itself, but ignored signals would stay ignored in the program.
        for (int signal = 1; signal < NSIG; ++signal)
            sigaction(signal, &standard, nullptr);
        for (int target = 0; target < 3; ++target)
            dup2(files[target].get(), target); // fails for descriptors that the caller has closed
        // Without a kept file dup2 fails, and descriptor 3 is closed with the rest. The copies
        // that dup2 makes do not close on execve.
        closefrom(dup2(files[3].get(), 3) == 3 ? 4 : 3);
        // The kernel sends the signal only for a caller that ends after prctl; getppid notices one
        // that ended before.
        if (endsWithCaller && (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || getppid() != caller))
            _exit(notExecuted);
        // This mask is empty. It must come after the reset of the handlers, or a pending signal
        // would run the caller's handler here.
        sigprocmask(SIG_SETMASK, &standard.sa_mask, nullptr);
        execve(program, arguments, environment);
        // aaProgramStart still returns a pid in this case; the failure shows only as exit status
        // 127 from aaProgramWait.
        _exit(notExecuted);
    }
    pthread_sigmask(SIG_SETMASK, &former, nullptr);
    return child < 0 ? -errno : child;
}

pid_t aaProgramStart(const std::vector<std::string>& words, const AaRunOptions& options)
{
    if (words.empty() || words[0].empty())
        return -EINVAL;
    std::string program = findProgram(words[0], options.searchPath);
    // Reports a missing program as an errno before any child exists. An empty path from
    // findProgram gives ENOENT.
    if (faccessat(AT_FDCWD, program.c_str(), X_OK, AT_EACCESS) != 0)
        return -errno;
    std::vector<char*> argv, envp;
    for (auto& w : words)
        argv.push_back(const_cast<char*>(w.c_str()));
    argv.push_back(nullptr);
    for (char** e = environ; *e != nullptr; ++e) {
        // The name includes its '=': "HOME=" is replaced by "HOME=/tmp" but not by "HOMEPAGE=x".
        const std::string_view name(*e, strcspn(*e, "=") + 1);
        if (std::ranges::none_of(options.environment, [&](auto& own) { return own.starts_with(name); }))
            envp.push_back(*e);
    }
    for (auto& own : options.environment)
        envp.push_back(const_cast<char*>(own.c_str()));
    envp.push_back(nullptr);

    const AaDescriptor null(options.input < 0 ? open("/dev/null", O_RDONLY | O_CLOEXEC) : -1);
    const int sources[] = {options.input < 0 ? null.get() : options.input,
                           options.output < 0 ? 1 : options.output, options.error < 0 ? 2 : options.error,
                           options.kept};
    AaDescriptor files[4];
    for (int target = 0; target < 4; ++target) {
        // Takes the lowest free number from 4 up, clear of the targets 0 to 3. The caller's own
        // descriptors stay open.
        files[target].reset(fcntl(sources[target], F_DUPFD_CLOEXEC, 4));
        // EBADF is accepted: it means that no file is kept, or that the caller has closed this
        // standard stream.
        if (!files[target] && errno != EBADF)
            return -errno;
    }
    return start(program.c_str(), argv.data(), envp.data(), files, options.endsWithCaller);
}

int aaProgramWait(pid_t pid, int timeoutMs)
{
    const u64 end = aaNow() + u64(std::max(timeoutMs, 0)) * aaMillisecond;
    for (useconds_t pause = 200;;) {
        int status;
        // Asked before the time is checked, so a program that has already ended gives its status
        // even with a timeout of 0.
        pid_t ended = waitpid(pid, &status, timeoutMs < 0 ? 0 : WNOHANG);
        if (ended == pid)
            return status;
        if (ended < 0 && errno != EINTR)
            return -errno;
        if (timeoutMs >= 0 && aaNow() >= end) {
            kill(pid, SIGKILL);
            // Collects the killed child, which would otherwise remain as a zombie.
            while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
            }
            return -ETIMEDOUT;
        }
        if (timeoutMs >= 0) {
            usleep(pause);
            // The pauses grow from 200 µs to 400, 800 and so on up to 20 ms: short programs are
            // noticed quickly, and long ones cost little.
            pause = std::min<useconds_t>(pause * 2, 20000);
        }
    }
}

int aaProgramRun(const std::vector<std::string>& words, std::string* output, int timeoutMs, size_t limit)
{
    const u64 begun = aaNow();
    AaRunOptions options;
    AaDescriptor fromChild, toParent;
    if (output != nullptr) {
        output->clear();
        int fds[2];
        if (pipe2(fds, O_CLOEXEC) != 0)
            return -errno;
        fromChild.reset(fds[0]);
        toParent.reset(fds[1]);
        options.output = toParent.get();
    }
    pid_t pid = aaProgramStart(words, options);
    // The milliseconds left, counted from before the start: with a timeout of 500, after 620 ms it
    // is 0, not -120, which would mean no limit.
    auto left = [&] {
        return timeoutMs < 0 ? -1 : int(std::max(timeoutMs - i64((aaNow() - begun) / aaMillisecond), i64(0)));
    };
    if (output != nullptr) {
        // While the caller holds this end open, read() would never report the end of the output.
        toParent.reset();
        char block[4096];
        for (pollfd p{fromChild.get(), POLLIN, 0}; pid > 0;) {
            // A timeout counts as the end of the output; aaProgramWait then finds no time left and
            // kills the program if it still runs.
            ssize_t n = aaPoll(&p, 1, left()) > 0 ? read(fromChild.get(), block, sizeof block) : 0;
            if (n < 0 && errno == EINTR)
                continue;
            if (n <= 0)
                break;
            // Output beyond the limit is read but dropped, so that the program does not block on a
            // full pipe. With a limit of 5000, a second block of 4096 bytes adds only 904.
            output->append(block, std::min(size_t(n), limit - std::min(limit, output->size())));
        }
        fromChild.reset();
    }
    return pid < 0 ? pid : aaProgramWait(pid, left());
}
