// Tests with several real processes. Each test of qox_tests runs in a process of its own (ctest), and a test
// starts further ones by the name of a child function:
//
//     AA_CHILD(echo) { ... return 0; }                    // args: std::vector<std::string>
//     TEST(Service, Talks) { TestProcess p("echo", {"arg"}); ... EXPECT_EQ(0, p.wait()); }
#pragma once
#include <functional>
#include <string>
#include <sys/types.h>
#include <vector>

using ChildMain = int (*)(const std::vector<std::string>& args);

struct ChildRegistration {
    ChildRegistration(const char* name, ChildMain main);
};

#define AA_CHILD(name)                                                                                       \
    static int child_##name(const std::vector<std::string>& args);                                           \
    static ChildRegistration childRegistration_##name(#name, child_##name);                                  \
    static int child_##name([[maybe_unused]] const std::vector<std::string>& args)

class TestProcess {
public:
    TestProcess(const std::string& child, const std::vector<std::string>& args = {});
    ~TestProcess(); // kills the process if it is still running
    TestProcess(const TestProcess&) = delete;
    TestProcess& operator=(const TestProcess&) = delete;

    pid_t pid() const { return pid_; }
    void kill(int signal);
    // Returns the exit code, -signal if a signal ended the process, or -1000 if it still runs after the time.
    int wait(int timeoutMs = 30000);
    // Returns the next line of the child's output without its line feed, or an empty text at the end or after
    // the time.
    std::string readLine(int timeoutMs = 10000);

private:
    pid_t pid_ = -1;
    int out_ = -1;
    bool ended_ = false;
    int status_ = 0;
    std::string buffered_;
};

// A private CE name and folder for this test process and its children; removes the node's shared objects and
// the folder at the end.
class TestNodeName {
public:
    TestNodeName();
    ~TestNodeName();
    const std::string& name() const { return name_; }
    const std::string& folder() const { return folder_; }

private:
    std::string name_, folder_;
};

// Polls until the condition is true. Returns false after the time.
bool waitFor(const std::function<bool()>& condition, int timeoutMs = 30000);
