// Log domains, and processes that join the node's logging.
#include "AaSeverity.h"
#include "SyslogNode.h"
#include <fstream>
#include <gtest/gtest.h>

// The results tell the cases apart: 0 registered, 1 id or name already taken, 2 size not
// obtainable, 3 below the minimum of 51200, 4 id or name not allowed. Four cases succeed, and with
// the default domain that makes the five counted below.
TEST(AaSysLogDomain, Registration)
{
    SyslogNode node;
    const std::string name29(29, 'n'), name40(40, 'm');
    // A leftover file under the name that domain 10 will use; its content is no valid buffer, yet
    // the registration must succeed.
    std::ofstream(node.folder + "/aasyslog/runtime_cut.bin") << "of a process that was killed meanwhile";
    const struct {
        u32 id;
        const char* name;
        u32 size, result;
    } cases[] = {{11, "system", 60000, 4},      {33, "beyond", 60000, 4},   {5, "small", 51199, 3},
                 {5, "least", 51200, 0},        {5, "again", 51200, 1},     {6, name29.c_str(), 51200, 0},
                 {7, name40.c_str(), 51200, 0}, {8, "huge", 0xFFFFFF00, 2}, {9, "../../evil", 51200, 4},
                 {10, "cut", 51200, 0},         {13, "cut", 51200, 1}};
    for (auto& c : cases)
        EXPECT_EQ(c.result, AaSysLogRegisterDomainBuffer(c.id, c.name, 1000, c.size)) << c.name;
    EXPECT_EQ(name29, AaSysLogGetLogDomainName(6));
    EXPECT_EQ(name40.substr(0, 29), AaSysLogGetLogDomainName(7));
    EXPECT_EQ(5u, AaSysLogGetNumberOfRegisteredDomains());
    // The default domain gives 2, unregistered ids give 1, and a registered one gives 0.
    EXPECT_EQ(2u, AaSysLogSetLogDomain(0));
    EXPECT_EQ(1u, AaSysLogSetLogDomain(20));
    EXPECT_EQ(1u, AaSysLogSetLogDomain(99));
    EXPECT_EQ(0u, AaSysLogSetLogDomain(5));
    AaSysLogPrint(Err, "here");
    auto lines = node.drain(5);
    ASSERT_FALSE(lines.empty());
    EXPECT_NE(std::string::npos, lines.back().find("UNIT1-5-"));
}

// Runs in a process of its own and returns the registration's result as exit code, so the parent's
// check for 0 covers it.
AA_CHILD(syslogJoining)
{
    joinSyslogNode();
    u32 result = AaSysLogRegisterDomainBuffer(9, "joined", 0, 60000);
    AaSysLogSetLogDomain(9);
    AaSysLogPrint(Err, "from the child");
    AaSysLogUninitEe();
    return int(result);
}

TEST(AaSysLogDomain, OtherProcessesShareThem)
{
    SyslogNode node;
    EXPECT_EQ(0, TestProcess("syslogJoining").wait());
    // The child made the registration, so the first query finds the domain and the second, asked
    // in this process, does not.
    EXPECT_TRUE(AaSysLogIsDomainRegisteredInCe(9));
    EXPECT_FALSE(AaSysLogIsDomainRegisteredInEe(9));
    auto lines = node.drain(9);
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ("from the child", textOf(lines.back()));
}

TEST(AaSysLogDomain, SnapshotTakesThePrints)
{
    SyslogNode node;
    ASSERT_EQ(0u, AaSysLogRegisterDomainBuffer(AASYSLOG_DOMAIN_SNAPSHOT, "SnapshotCollection", 0, 100000));
    node.drain();
    for (u32 status : {0, 1, 2, 3}) {
        AaSysLogSetSnapshotStatus(status);
        AaSysLogPrint(Err, "print");
        // Status 1 and 2 divert prints to the snapshot domain. Draining empties both logs, so each
        // round counts its own print only.
        EXPECT_EQ(status == 1 || status == 2 ? 0u : 1u, node.drain().size());
        EXPECT_EQ(status == 1 || status == 2 ? 1u : 0u, node.drain(AASYSLOG_DOMAIN_SNAPSHOT).size());
    }
}
