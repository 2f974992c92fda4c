// Between fork and exec only async-signal-safe calls stand: another thread may hold the heap's lock at the
// fork. The signals are blocked around the fork, so that none runs the parent's handlers in the child.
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

pid_t aaProgramStart(const std::vector<std::string>& words, const AaRunOptions& options)
{
    if (words.empty() || words[0].empty())
        return -EINVAL;
    std::string program = findProgram(words[0], options.searchPath);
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

    int result[2]; // closed by the exec, or brings the errno of its failure
    if (pipe2(result, O_CLOEXEC) != 0)
        return -errno;
    AaDescriptor fromChild(result[0]), toParent(result[1]);
    const AaDescriptor null(options.input < 0 ? open("/dev/null", O_RDONLY | O_CLOEXEC) : -1);
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pid_t pid = fork();
    if (pid == 0) {
        struct sigaction standard = {};
        standard.sa_handler = SIG_DFL;
        for (int s = 1; s < NSIG; ++s)
            sigaction(s, &standard, nullptr);
        // Copies above 2 first, so that no target overwrites a source.
        int sources[3] = {options.input < 0 ? null.get() : options.input,
                          options.output < 0 ? 1 : options.output, options.error < 0 ? 2 : options.error};
        int report = fcntl(toParent.get(), F_DUPFD_CLOEXEC, 3);
        for (int& source : sources)
            source = source < 0 ? -1 : fcntl(source, F_DUPFD_CLOEXEC, 3);
        for (int target = 0; target < 3; ++target)
            if (sources[target] >= 0)
                dup2(sources[target], target);
        if (report > 3)
            close_range(3, unsigned(report) - 1, 0);
        close_range(unsigned(report) + 1, ~0u, 0);
        sigset_t none;
        sigemptyset(&none);
        sigprocmask(SIG_SETMASK, &none, nullptr);
        execve(program.c_str(), argv.data(), envp.data());
        int error = errno;
        ssize_t written = write(report, &error, sizeof error);
        _exit(written == ssize_t(sizeof error) ? 127 : 126);
    }
    int error = pid < 0 ? errno : 0;
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    toParent.reset();
    if (pid > 0) {
        ssize_t n;
        while ((n = read(fromChild.get(), &error, sizeof error)) < 0 && errno == EINTR) {
        }
        if (n != ssize_t(sizeof error))
            error = 0;
        else
            aaProgramWait(pid);
    }
    return error != 0 ? -error : pid;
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
