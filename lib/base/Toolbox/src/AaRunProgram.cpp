#include "AaDescriptor.h"
#include "AaRunProgram.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

static std::string findProgram(const std::string& name, bool searchPath)
{
    if (!searchPath || name.find('/') != std::string::npos)
        return name;
    const char* path = getenv("PATH");
    std::string folders = path != nullptr ? path : "/usr/sbin:/usr/bin:/sbin:/bin";
    for (size_t at = 0; at <= folders.size();) {
        size_t end = std::min(folders.find(':', at), folders.size());
        std::string candidate = folders.substr(at, end - at) + "/" + name;
        if (access(candidate.c_str(), X_OK) == 0)
            return candidate;
        at = end + 1;
    }
    return name;
}

struct Child {
    const char* program;
    char* const* arguments;
    char* const* environment;
    AaDescriptor files[4]; // for the child's 0 to 3; numbered above 3, so that no dup2 overwrites a source
    bool endsWithCaller;

    [[noreturn]] void run(pid_t caller, volatile int& error) const;
    pid_t start() const;
};

// Runs in the memory of the caller's process, so it may only make system calls.
void Child::run(pid_t caller, volatile int& error) const
{
    struct sigaction standard = {};
    for (int signal = 1; signal < NSIG; ++signal)
        sigaction(signal, &standard, nullptr);
    for (int target = 0; target < 3; ++target)
        dup2(files[target].get(), target); // fails for descriptors that the caller has closed
    closefrom(dup2(files[3].get(), 3) == 3 ? 4 : 3);
    if (endsWithCaller && (prctl(PR_SET_PDEATHSIG, SIGKILL) != 0 || getppid() != caller))
        _exit(EXIT_FAILURE);
    sigprocmask(SIG_SETMASK, &standard.sa_mask, nullptr);
    execve(program, arguments, environment);
    error = errno;
    _exit(EXIT_FAILURE);
}

// Uses vfork: fork would copy the page tables of the whole process, which takes the daemon several times as
// long. posix_spawn cannot make a program end with its caller.
pid_t Child::start() const
{
    const AaCancelGuard whole;
    sigset_t all, former;
    sigfillset(&all);
    pthread_sigmask(SIG_BLOCK, &all, &former); // a handler would run in both processes
    const pid_t caller = getpid();
    volatile int error = 0;
    const pid_t pid = vfork();
    if (pid == 0)
        run(caller, error);
    if (pid < 0)
        error = errno;
    else if (error != 0)
        waitpid(pid, nullptr, 0);
    pthread_sigmask(SIG_SETMASK, &former, nullptr);
    return error != 0 ? -error : pid;
}

pid_t aaProgramStart(const std::vector<std::string>& words, const AaRunOptions& options)
{
    if (words.empty() || words[0].empty())
        return -EINVAL;
    std::string program = findProgram(words[0], options.searchPath);
    if (faccessat(AT_FDCWD, program.c_str(), X_OK, AT_EACCESS) != 0)
        return -errno; // under ThreadSanitizer vfork is fork, and the child's error stays there
    std::vector<char*> argv, envp;
    for (auto& w : words)
        argv.push_back(const_cast<char*>(w.c_str()));
    argv.push_back(nullptr);
    for (char** e = environ; *e != nullptr; ++e) {
        size_t name = strcspn(*e, "=");
        bool replaced = std::any_of(options.environment.begin(), options.environment.end(), [&](auto& own) {
            return own.size() > name && own[name] == '=' && own.compare(0, name, *e, name) == 0;
        });
        if (!replaced)
            envp.push_back(*e);
    }
    for (auto& own : options.environment)
        envp.push_back(const_cast<char*>(own.c_str()));
    envp.push_back(nullptr);

    Child child{program.c_str(), argv.data(), envp.data(), {}, options.endsWithCaller};
    const AaDescriptor null(options.input < 0 ? open("/dev/null", O_RDONLY | O_CLOEXEC) : -1);
    const int sources[] = {options.input < 0 ? null.get() : options.input,
                           options.output < 0 ? 1 : options.output, options.error < 0 ? 2 : options.error,
                           options.kept};
    for (int target = 0; target < 4; ++target) {
        child.files[target].reset(fcntl(sources[target], F_DUPFD_CLOEXEC, 4));
        if (!child.files[target] && errno != EBADF)
            return -errno;
    }
    return child.start();
}

int aaProgramWait(pid_t pid, int timeoutMs)
{
    using Clock = std::chrono::steady_clock;
    auto end = Clock::now() + std::chrono::milliseconds(std::max(timeoutMs, 0));
    for (useconds_t pause = 200;;) {
        int status;
        pid_t ended = waitpid(pid, &status, timeoutMs < 0 ? 0 : WNOHANG);
        if (ended == pid)
            return status;
        if (ended < 0 && errno != EINTR)
            return -errno;
        if (timeoutMs >= 0 && Clock::now() >= end) {
            kill(pid, SIGKILL);
            while (waitpid(pid, &status, 0) < 0 && errno == EINTR) {
            }
            return -ETIMEDOUT;
        }
        if (timeoutMs >= 0) {
            usleep(pause);
            pause = std::min<useconds_t>(pause * 2, 20000);
        }
    }
}

int aaProgramRun(const std::vector<std::string>& words, std::string* output, int timeoutMs, size_t limit)
{
    using Clock = std::chrono::steady_clock;
    auto end = Clock::now() + std::chrono::milliseconds(std::max(timeoutMs, 0));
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
    auto left = [&] {
        auto ms = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        return timeoutMs < 0 ? -1 : int(std::max<long>(ms, 0));
    };
    if (output != nullptr) {
        toParent.reset();
        char block[4096];
        for (pollfd p{fromChild.get(), POLLIN, 0}; pid > 0;) {
            int ready = poll(&p, 1, left());
            if (ready < 0 && errno == EINTR)
                continue;
            ssize_t n = ready > 0 ? read(fromChild.get(), block, sizeof block) : 0;
            if (n < 0 && errno == EINTR)
                continue;
            if (n <= 0)
                break;
            output->append(block, std::min(size_t(n), limit - std::min(limit, output->size())));
        }
        fromChild.reset();
    }
    return pid < 0 ? pid : aaProgramWait(pid, left());
}
