// A program starts by posix_spawn: fork copies the page tables of all that a process has mapped, which costs
// the daemon several times as much.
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
#include <spawn.h>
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

// Default signal handlers and an empty signal mask.
struct SpawnSettings {
    posix_spawn_file_actions_t files;
    posix_spawnattr_t attributes;

    SpawnSettings()
    {
        posix_spawn_file_actions_init(&files);
        posix_spawnattr_init(&attributes);
        sigset_t signals;
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&attributes, &signals);
        posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    }
    ~SpawnSettings()
    {
        posix_spawn_file_actions_destroy(&files);
        posix_spawnattr_destroy(&attributes);
    }
    SpawnSettings(const SpawnSettings&) = delete;
};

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

    SpawnSettings settings;
    const AaDescriptor null(options.input < 0 ? open("/dev/null", O_RDONLY | O_CLOEXEC) : -1);
    const int sources[] = {options.input < 0 ? null.get() : options.input,
                           options.output < 0 ? 1 : options.output, options.error < 0 ? 2 : options.error};
    AaDescriptor copies[3]; // above 2, so that no target overwrites a source
    for (int target = 0; target < 3; ++target) {
        copies[target].reset(fcntl(sources[target], F_DUPFD_CLOEXEC, 3));
        if (copies[target].get() >= 0)
            posix_spawn_file_actions_adddup2(&settings.files, copies[target].get(), target);
        else if (errno != EBADF) // what is closed here is closed there
            return -errno;
    }
    posix_spawn_file_actions_addclosefrom_np(&settings.files, 3);
    pid_t pid;
    const int error =
        posix_spawn(&pid, program.c_str(), &settings.files, &settings.attributes, argv.data(), envp.data());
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
