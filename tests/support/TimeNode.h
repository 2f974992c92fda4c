// A node in the test process that has messages and timers.
#pragma once
#include "AaClock.h"
#include "AaSysCom.h"
#include "AaSysTimer.h"
#include "SysComNode.h"
#include <cstdio>
#include <cstring>
#include <sys/mount.h>
#include <thread>

class TimeNode {
public:
    static TimeNode& get()
    {
        static TimeNode node;
        return node;
    }

private:
    TimeNode()
    {
        AaSysTimeBlockSignals(); // before there are other threads
        // The service keeps a file in /run.
        EXPECT_TRUE(unshare(CLONE_NEWNS) == 0 &&
                    mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    mount("run", "/run", "tmpfs", 0, nullptr) == 0)
            << "needs the right to mount";
        SysComNode::get();
        AaConfigTagSetU32("qox.service.aasystime.resolution", 1000000000);
        EXPECT_EQ(0u, AaSysTimeCeStartup());
        EXPECT_EQ(0u, AaSysTimeEeStartup());
        AaConfigTagSetU32("qox.service.aasyscom.online", 1);
    }
};

class TimerTest : public testing::Test {
protected:
    TimerTest() { TimeNode::get(); }
    ~TimerTest() override { AaSysComMsgQueueDelete(); }
};

// A client that has an address in the calling thread.
class TestUser {
public:
    explicit TestUser(TAaSysComCpid cpid = 0) : cpid_(cpid)
    {
        EXPECT_EQ(1u, AaSysComComunicationInit(&cpid_, &created_));
    }
    ~TestUser() { AaSysComComunicationUnInit(&cpid_, &created_); }
    TestUser(const TestUser&) = delete;
    TestUser& operator=(const TestUser&) = delete;

    TAaSysComSicad address() const { return AaSysComSicadGet(cpid_, testNid); }

private:
    TAaSysComCpid cpid_;
    u32 created_ = 0;
};

inline u64 monotonicUs()
{
    return aaNow() / 1000;
}

// Returns the number of this process's timers in the kernel.
inline u32 runningTimers()
{
    FILE* file = fopen("/proc/self/timers", "r");
    char line[256];
    u32 count = 0;
    while (file && fgets(line, sizeof line, file))
        count += strncmp(line, "ID:", 3) == 0;
    if (file)
        fclose(file);
    return count;
}
