/*
 * Lets a test program start itself again as a named child and follow it through a pipe.
 * Registrations fill a map before main() runs; TestProcess spawns the same executable with
 * "--child=NAME", and main() there calls the function of that name instead of the tests. The
 * child's standard output feeds readLine(), and wait() keeps the exit status once it has collected
 * it.
 */
#include "TestProcess.h"
#include "AaMemSys.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <gtest/gtest.h>
#include <map>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using Clock = std::chrono::steady_clock;

static std::map<std::string, ChildMain>& children()
{
    // Created on first use, because registrations in other source files may run before this file's
    // own statics. It is never deleted, so it stays valid during exit.
    static auto* map = new std::map<std::string, ChildMain>;
    return *map;
}

// Returns the end of a wait. On slow machines, the environment contains a factor for the time.
static Clock::time_point endOf(int timeoutMs)
{
    const char* factor = std::getenv("AA_TEST_PATIENCE");
    // Values below 1 and text that is no number count as 1. With a factor of 3, 5000 ms become 15
    // s.
    return Clock::now() +
           std::chrono::milliseconds(timeoutMs) * (factor ? std::max(std::atoi(factor), 1) : 1);
}

ChildRegistration::ChildRegistration(const char* name, ChildMain main)
{
    if (!children().emplace(name, main).second) {
        std::fprintf(stderr, "two test children are called %s\n", name);
        std::abort();
    }
}

TestProcess::TestProcess(const std::string& child, const std::vector<std::string>& args)
{
    int fds[2];
    // Close-on-exec keeps the pipe out of other children, which would otherwise hold it open and
    // delay its end. The copy made as descriptor 1 does not inherit the flag.
    if (pipe2(fds, O_CLOEXEC) != 0)
        return;
    std::vector<std::string> words{"/proc/self/exe", "--child=" + child};
    words.insert(words.end(), args.begin(), args.end());
    std::vector<char*> argv;
    for (auto& w : words)
        argv.push_back(w.data());
    argv.push_back(nullptr);
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, fds[1], 1);
    if (posix_spawn(&pid_, "/proc/self/exe", &actions, nullptr, argv.data(), environ) != 0)
        pid_ = -1;
    posix_spawn_file_actions_destroy(&actions);
    // Without this, the parent's own write end would keep readLine() from ever seeing the end of
    // the output.
    close(fds[1]);
    out_ = fds[0];
}

TestProcess::~TestProcess()
{
    // Once the child has been collected, the system may give its pid to another process.
    if (pid_ > 0 && !ended_) {
        ::kill(pid_, SIGKILL);
        wait(5000);
    }
    if (out_ >= 0)
        close(out_);
}

void TestProcess::kill(int signal)
{
    if (pid_ > 0 && !ended_)
        ::kill(pid_, signal);
}

int TestProcess::wait(int timeoutMs)
{
    auto end = endOf(timeoutMs);
    while (!ended_ && pid_ > 0) {
        if (waitpid(pid_, &status_, WNOHANG) == pid_) {
            ended_ = true;
            break;
        }
        if (Clock::now() >= end)
            return -1000;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    // Exit code 3 gives 3, and SIGKILL gives -9.
    return WIFEXITED(status_) ? WEXITSTATUS(status_) : -WTERMSIG(status_);
}

std::string TestProcess::readLine(int timeoutMs)
{
    auto end = endOf(timeoutMs);
    for (;;) {
        // One read may bring several lines: "a\nb\nc" returns "a" and keeps "b\nc" for later
        // calls.
        if (auto at = buffered_.find('\n'); at != std::string::npos) {
            std::string line = buffered_.substr(0, at);
            buffered_.erase(0, at + 1);
            return line;
        }
        auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count();
        pollfd p{out_, POLLIN, 0};
        if (left <= 0 || poll(&p, 1, int(left)) <= 0)
            return {};
        char block[4096];
        ssize_t n = read(out_, block, sizeof block);
        // At the end, an unfinished last line is still returned. After a timeout it stays buffered
        // instead.
        if (n <= 0)
            return std::exchange(buffered_, {});
        buffered_.append(block, size_t(n));
    }
}

TestNodeName::TestNodeName() : name_("t" + std::to_string(getpid()))
{
    setenv("QOX_CE_NAME", name_.c_str(), 1);
    folder_ = fs::temp_directory_path() / ("qox-test-" + name_);
    fs::create_directories(folder_);
    setenv("PEXO_STATE", (folder_ + "/pexo").c_str(), 1);
    setenv("QOX_SYSCOM_NET", (folder_ + "/net").c_str(), 1);
}

TestNodeName::~TestNodeName()
{
    std::error_code ignored;
    for (auto& entry : fs::directory_iterator("/dev/shm", ignored)) {
        auto file = entry.path().filename().string();
        // The hyphens keep t12 from removing the files of t123.
        if (file.ends_with("-" + name_) || file.find("-" + name_ + "-") != std::string::npos)
            fs::remove(entry.path(), ignored);
    }
    fs::remove_all(folder_, ignored);
}

bool waitFor(const std::function<bool()>& condition, int timeoutMs)
{
    auto end = endOf(timeoutMs);
    while (!condition()) {
        if (Clock::now() >= end)
            return condition();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

int main(int argc, char** argv)
{
    aaMemAttachHeapPool(); // tests that need no node can then allocate too
    if (argc > 1 && std::strncmp(argv[1], "--child=", 8) == 0) {
        // Ends the child even if the parent dies without running destructors.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        auto child = children().find(argv[1] + 8);
        if (child == children().end()) {
            std::fprintf(stderr, "no test child %s\n", argv[1] + 8);
            return 99;
        }
        // Output to a pipe is fully buffered by default, so a waiting parent would not see single
        // lines.
        setvbuf(stdout, nullptr, _IOLBF, 0);
        return child->second(std::vector<std::string>(argv + 2, argv + argc));
    }
    testing::InitGoogleTest(&argc, argv);
    return RUN_ALL_TESTS();
}
