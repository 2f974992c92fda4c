/*
 * Tests who owns a CPID and when it comes free again: by deregistration, by cleanup, or because
 * its process died. Child processes register CPIDs and tell the test over their output when they
 * are ready; the test then kills them or takes a CPID over. The owners are in shared memory, so
 * each process sees the registrations of the others. Dead owners are removed by the daemon, by a
 * starting application or by a direct call of aaSysComFreeDeadCpids.
 */
#include "SysComNode.h"
#include <csignal>
#include <set>
#include <sys/wait.h>
#include <unistd.h>

using Registry = SysComTest;

TEST_F(Registry, GivesOutTheDynamicCpidThatWasReleasedFirst)
{
    const u32 others = AaSysComNumberOfUsersQuery();
    std::set<u16> cpids;
    // 0 means that no dynamic CPID is left, so this loop takes the whole range. The next two
    // registrations can then get nothing but what was released in between.
    while (const u16 cpid = AaSysComEuUserRegister(0))
        cpids.insert(cpid);
    ASSERT_EQ(cpids.size(), size_t(lastDynamic - firstDynamic + 1));
    EXPECT_EQ(AaSysComNumberOfUsersQuery(), others + cpids.size());
    // The higher one is released first and must come back first: the order of release counts, not
    // the number.
    for (const u16 cpid : {firstDynamic + 5, firstDynamic + 2})
        AaSysComUserDeregister(cpid);
    EXPECT_EQ(AaSysComEuUserRegister(0), firstDynamic + 5);
    EXPECT_EQ(AaSysComEuUserRegister(0), firstDynamic + 2);
    AaSysComEuCpidsCleanup();
    EXPECT_EQ(AaSysComNumberOfUsersQuery(), others);
}

TEST_F(Registry, StaticCpidsAreTakenOver)
{
    // 1792 is the first number beyond the table, 1791 the last valid one.
    EXPECT_EQ(AaSysComEuUserRegister(1792), 0);
    EXPECT_EQ(AaSysComEuUserRegister(1791), 1791);
    EXPECT_EQ(AaSysComUserRegister(1791, 1), 1791);
    EXPECT_EQ(AaSysComUserQueryEuid(1791), 1u);
    EXPECT_EQ(AaSysComUserDeregister(1791), 1791);
    EXPECT_EQ(AaSysComUserQueryEuid(1791), 0u);
}

AA_CHILD(ownCpids)
{
    SysComNode::attach();
    const u16 dynamic = AaSysComEuUserRegister(0);
    AaSysComEuUserRegister(0x651);
    AaSysComUserSetName(0x651, "child");
    // Printed after both registrations, so that the reader of this line can rely on them. The
    // flush is needed because output to a pipe is buffered, and pause keeps the process from any
    // cleanup of its own.
    printf("%u\n", dynamic);
    fflush(stdout);
    pause();
    return 0;
}

TEST_F(Registry, CpidsOfKilledProcessesComeFree)
{
    TestProcess child("ownCpids");
    const u16 dynamic = u16(std::stoul(child.readLine()));
    EXPECT_EQ(AaSysComUserQueryEuid(dynamic), u32(child.pid()));
    EXPECT_EQ(AaSysComUserQueryName(0x651), nullptr); // only the other process has the text
    aaSysComFreeDeadCpids();
    EXPECT_NE(AaSysComUserQueryEuid(dynamic), 0u);
    child.kill(SIGKILL);
    // A killed process keeps its id until it is waited for.
    child.wait();
    aaSysComFreeDeadCpids();
    EXPECT_EQ(AaSysComUserQueryEuid(dynamic), 0u);
    EXPECT_EQ(AaSysComUserQueryEuid(0x651), 0u);
    EXPECT_NE(AaSysComEuUserRegister(0), dynamic) << "an answer to the killed process may still come";
}

AA_CHILD(findsFree)
{
    SysComNode::attach();
    return AaSysComUserQueryEuid(u16(std::stoul(args[0]))) != 0;
}

TEST_F(Registry, AStartingApplicationFreesTheCpidsOfKilledProcesses)
{
    TestProcess one("ownCpids"), other("ownCpids");
    const auto killed = [](TestProcess& child) {
        const std::string cpid = child.readLine();
        child.kill(SIGKILL);
        child.wait();
        return cpid;
    };
    const u16 first = u16(std::stoul(killed(one)));
    ASSERT_TRUE(waitFor([=] { return !AaSysComUserQueryEuid(first); })); // the daemon now waits for a second
    // The child is killed before the new process starts. That process must free the CPID while it
    // attaches, as the daemon may not have come to it yet.
    EXPECT_EQ(TestProcess("findsFree", {killed(other)}).wait(), 0);
}

TEST_F(Registry, AThreadThatOnlyInheritedTheIdDoesNotKeepTheCpid)
{
    const u16 cpid = AaSysComEuUserRegister(0);
    auto& mark = aaSysComShared.owners.load()[cpid];
    // Keeps the thread id but changes the start time, as if the owner had ended and a new thread
    // had been given the same id.
    mark = {mark.load().euId, mark.load().startTime ^ 1};
    aaSysComFreeDeadCpids();
    EXPECT_EQ(AaSysComUserQueryEuid(cpid), 0u);
}

TEST_F(Registry, AForkedChildHasItsOwnQueueAndAddress)
{
    AaSysComEuUserRegister(0);
    const pid_t child = fork();
    if (child == 0) {
        const u16 cpid = AaSysComEuUserRegister(0);
        // The child's new registration must survive this, although the parent registered before
        // the fork.
        aaSysComFreeDeadCpids();
        void* message = AaSysComMsgCreate(0x3000, 0, AaSysComSicadGet(cpid, testNid));
        AaSysComMsgSendS(&message, AaSysComSicadGet(cpid, testNid));
        // Leaves without the exit handlers that the child inherited from the test program. The
        // status is 0 if the message arrived.
        _exit(AaSysComMsgReceive(1000000) == nullptr);
    }
    int status = -1;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    AaSysComEuCpidsCleanup();
}

TEST_F(Registry, ClientsCleanUpWhatTheyMade)
{
    u16 cpid = 0;
    u32 created = 0;
    EXPECT_EQ(AaSysComComunicationInit(&cpid, &created), 1u);
    EXPECT_EQ(created, 1u);
    u16 second = 0;
    u32 secondCreated = 0;
    // The queue exists already, so this call does not count as its creator. Its counterpart must
    // then leave the queue, and just the one with created = 1 removes it.
    EXPECT_EQ(AaSysComComunicationInit(&second, &secondCreated), 1u);
    EXPECT_EQ(secondCreated, 0u);
    EXPECT_EQ(AaSysComComunicationUnInit(&second, &secondCreated), 1u);
    EXPECT_EQ(AaSysComMsgQueueExists(), 1u);
    EXPECT_EQ(AaSysComComunicationUnInit(&cpid, &created), 1u);
    EXPECT_EQ(AaSysComMsgQueueExists(), 0u);
}

AA_CHILD(cleanUp)
{
    SysComNode::attach();
    u16 cpid = 0x652;
    u32 created = 0;
    AaSysComComunicationInit(&cpid, &created);
    puts("up");
    fflush(stdout);
    // The cleanup has to come after the takeover, or there would be no successor whose CPID it
    // could wrongly release.
    waitFor([=] { return AaSysComUserQueryEuid(cpid) != AaProEuCurrent(); });
    AaSysComComunicationUnInit(&cpid, &created);
    return 0;
}

// This happens if an application starts again while its old process still stops.
TEST_F(Registry, ASuccessorInAnotherProcessKeepsItsCpid)
{
    TestProcess old("cleanUp");
    old.readLine();
    AaSysComEuUserRegister(0x652);
    EXPECT_EQ(old.wait(), 0);
    EXPECT_EQ(AaSysComUserQueryEuid(0x652), AaProEuCurrent());
}
