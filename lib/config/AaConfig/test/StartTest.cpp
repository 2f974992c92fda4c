// Tests what the start provides: paths, readiness semaphores, the group of configuration files.
#include "AaConfig.h"
#include "AaConfigTag.h"
#include "AaSem.h"
#include "ConfigNode.h"
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

AA_CHILD(configReadiness)
{
    startConfigApp();
    AaConfigCeStartup(); // as in the daemon, where both starts run
    for (u16 nid : {0, 0x1011, 0x1021})
        AaConfigTagSet("qox.service.aasyscom.masternid", &nid, sizeof nid);
    for (u32 online : {0, 1}) {
        AaConfigTagSetU32("sys.mw.broker.server.online", online);
        AaConfigTagSetU32("qox.service.aasyscom.remote.ready", online);
    }
    AaConfigTagSetU32("qox.service.aasyscom.masternid", 1); // not a node id
    std::string posts;
    waitFor([&] { // a thread of the daemon's start takes posts, and gives them back
        posts.clear();
        for (SAaSem* semaphore :
             {AaConfigMasterNidSem, AaConfigMbServerSem, AaConfigOwnNidSem, AaConfigDynCpidSem}) {
            i32 value = -1;
            AaSemGetValue(semaphore, &value);
            posts += std::to_string(value) + " ";
        }
        return posts == "2 1 2 0 ";
    });
    puts(posts.c_str());
    return 0;
}

AA_CHILD(configOwnFile)
{
    startConfigApp();
    printf("%u\n", AaConfigSetFileOwnerAndPermissionIfNeeded(u32(atoi(args[0].c_str())), "/rom/file"));
    return 0;
}

AA_CHILD(configStartTwice)
{
    startConfigApp();
    AaConfigEarlyStartup();
    return 0;
}

TEST(AaConfigStart, EverySetOfAReadinessTagPostsOnce)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ("2 1 2 0 ", TestProcess("configReadiness").readLine());
}

TEST(AaConfigStart, OnlyTheDaemonChangesTheOwnerOfExistingFiles)
{
    ConfigNode node;
    node.startCe();
    node.write("rom/file", "x");
    auto owner = [&](const char* created) {
        EXPECT_EQ("1", TestProcess("configOwnFile", {created}).readLine());
        struct stat status {};
        stat(node.file("rom/file").c_str(), &status);
        return std::pair(status.st_gid, status.st_mode & 07777);
    };
    EXPECT_EQ(std::pair(getgid(), mode_t(0644)), owner("0"));
    EXPECT_EQ(std::pair(gid_t(990), mode_t(0664)), owner("1"));
}

TEST(AaConfigStart, ASecondStartEndsTheProcess)
{
    ConfigNode node;
    node.startCe();
    EXPECT_EQ(1, TestProcess("configStartTwice").wait());
}
