/*
 * Checks the command module against real processes and descriptors. The first test sends a table
 * of commands through AaProCmdExec or AaProCmdExecRaw and compares both the result value and the
 * wait status. The second closes descriptors in a child process, because the test program needs
 * its own, with close_range() available or refused. The third covers word splitting and raw
 * command parsing without starting anything.
 */
#include "AaProCommand.h"
#include "CommandWords.h"
#include <climits>
#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

TEST(AaProCommand, ReportsHowACommandEnded)
{
    // status is a wait status: exit code 3 stands as 3 << 8, which is 768, and a signal as its
    // bare number. A missing program is expected as exit code 127 in both modes.
    const struct {
        bool raw;
        const char *command, *arguments;
        u32 value;
        u32 status;
    } cases[] = {
        {false, "true", nullptr, 0, 0},
        {false, "sh", "-c 'exit 3'", 0, 3 << 8},
        {false, "/no/such", "", 2, 127 << 8},
        {false, "sh -c 'exit 4'", nullptr, 0, 4 << 8},
        {false, "(exit 5)", nullptr, 0, 5 << 8},
        {false, "true &", nullptr, 0, 0},
        {false, "true # nothing", nullptr, 0, 0},
        {true, "/bin/sh", "-c 'exit 3'", 0, 3 << 8},
        {true, "/no/such", nullptr, 2, 127 << 8},
        {true, "/etc/passwd", nullptr, 2, 127 << 8},
        {true, "/bin/sh", "-c 'kill -9 $$'", 1, SIGKILL},
        {true, "/bin/sh", "-c 'kill -SEGV $$'", 6, SIGSEGV},
        {true, "A=1 \"B=x y\" 'C=z ' /bin/sh", "-c 'test \"$A$B$C\" = \"1x yz \"'", 0, 0},
    };
    for (const auto& c : cases) {
        // No case expects 99, so a call that leaves status unset fails the comparison.
        u32 status = 99;
        EXPECT_EQ(c.value, (c.raw ? AaProCmdExecRaw : AaProCmdExec)(c.command, c.arguments, 0, &status))
            << c.command;
        EXPECT_EQ(c.status, status & ~0x80u)
            << c.command << " " << (c.arguments ? c.arguments : ""); // the wait status without the core flag
    }
}

// Before Linux 5.9, the kernel has no close_range().
static void refuseCloseRange()
{
    // Loads the system call number. If it is close_range, the next instruction answers ENOSYS; if
    // not, the jump skips that one and allows the call.
    sock_filter filter[] = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
                            BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_close_range, 0, 1),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
                            BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW)};
    const sock_fprog program = {std::size(filter), filter};
    // Without privileges, a filter can be installed only after this flag is set. Neither can be
    // taken back, so this must run in a process that ends soon.
    prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0);
    prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program);
}

TEST(AaProCommand, ClosesAllDescriptorsButOne)
{
    const auto isOpen = [](int descriptor) { return fcntl(descriptor, F_GETFD) >= 0; };
    // -1 keeps nothing, 3 and 5 keep the first and a middle descriptor of the range, and INT_MAX
    // names one that is not open. Only the case of 3 runs without the filter.
    for (const int keep : {-1, 3, 5, INT_MAX})
        EXPECT_EXIT(
            {
                if (keep != 3)
                    refuseCloseRange();
                for (int descriptor = 3; descriptor < 8; ++descriptor)
                    if (!isOpen(descriptor))
                        dup2(STDERR_FILENO, descriptor);
                bool good = AaProCloseAllFileDescriptors(keep) == 0;
                for (int descriptor = 2; descriptor < 8; ++descriptor)
                    good &= isOpen(descriptor) == (descriptor == 2 || descriptor == keep);
                _exit(!good);
            },
            testing::ExitedWithCode(0), "");
}

TEST(AaProCommand, SplitsWords)
{
    using Words = std::vector<std::string>;
    // Inside one kind of quotes the other kind is plain text, and '' gives an empty word.
    EXPECT_EQ((Words{"-x", "a b", "c 'd", "", "e"}), splitWords("-x 'a b'  \"c 'd\" '' e"));
    EXPECT_EQ(Words{}, splitWords(nullptr));
    EXPECT_EQ((Words{"open end"}), splitWords("'open end"));
    EXPECT_EQ("zic", commandName("/usr/sbin/zic"));
    // Assignments in front of the program are not part of its name, nor is the space at the end.
    EXPECT_EQ("tool", commandName("A=1 /opt/bin/tool "));
    const RawCommand raw = parseRawCommand("A=1 B=2 /opt/bin/tool \n");
    EXPECT_EQ((Words{"A=1", "B=2"}), raw.environment);
    EXPECT_EQ("/opt/bin/tool", raw.program);
}
