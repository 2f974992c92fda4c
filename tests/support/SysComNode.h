// A node whose daemon is the test process itself. One per process: a process keeps its node's name for life.
#pragma once
#include "AaConfigTag.h"
#include "AaMem.h"
#include "AaStartup.h"
#include "AaSysComInternal.h"
#include "AaSysComRoutes.h"
#include "IPC.h"
#include "TestProcess.h"
#include <gtest/gtest.h>
#include <string>
#include <vector>

constexpr u16 testNid = 0x1011;
constexpr u16 firstDynamic = 0x400;
constexpr u16 lastDynamic = 0x4FF;

class SysComNode {
public:
    static SysComNode& get()
    {
        static SysComNode node;
        return node;
    }
    // Makes a child process the daemon of another node that can reach the parent's node.
    static void startOther(u16 nid)
    {
        setenv("QOX_CE_NAME", (std::string(getenv("QOX_CE_NAME")) + "-" + std::to_string(nid)).c_str(), 1);
        start(nid);
    }
    // Makes a child process an application of the parent's node.
    static void attach()
    {
        AaStartupSetStartupMode(1);
        AaMemEeInit();
        IPC_InitEe("child");
        AaSysComInitEe();
    }

private:
    SysComNode() { start(testNid); }

    static void start(u16 nid)
    {
        AaStartupSetStartupMode(0);
        AaMemCeInit();
        AaMemEeInit();
        AaConfigTagSetU32("sys.ce.msgpool.size", 16);
        AaConfigTagSetU32("sys.ce.largemsgpool.size", 1);
        setId("qox.service.aasyscom.dyncpidstart", firstDynamic);
        setId("qox.service.aasyscom.dyncpidend", lastDynamic);
        setId("qox.service.aasyscom.ownnid", nid);
        IPC_InitCe();
        IPC_InitEe("test");
        AaSysComInit();
        AaSysComInitEe();
        EXPECT_NE(0u, AaSysComUserQueryEuid(AASYSCOM_SOCKET_LINK_CPID)) << "the start left no link";
    }
    static void setId(const char* tag, u16 value) { AaConfigTagSetU16(tag, value); }

    TestNodeName name_;
};

class SysComTest : public testing::Test {
protected:
    SysComTest() { SysComNode::get(); }
    ~SysComTest() override { AaSysComMsgQueueDelete(); }

    // Removes the default routes to other nodes.
    static void closeTheNode()
    {
        u32 hopId;
        AaSysComHopGetId(AASYSCOM_ADDRESS_ANY, AASYSCOM_SOCKET_LINK_CPID, &hopId);
        AaSysComRegistryLock lock;
        AaSysComRoutingTableRemoveHop(hopId);
        for (const u32 link :
             {AASYSCOM_UDS_SERVER_LINK_CPID, AASYSCOM_UDS_CLIENT_LINK_CPID, AASYSCOM_SOCKET_LINK_CPID})
            AaSysComRoutingTableRemoveLink(link);
    }

    // Registers a CPID of this thread and returns its address.
    u32 address(u16 cpid = 0) { return aaSysComAddress(AaSysComEuUserRegister(cpid), testNid); }

    // Returns the newest drop record.
    static SAaSysComMsgDropHistoryElement lastDrop()
    {
        SAaSysComMsgDropHistoryElement last{};
        AaSysComMsgDropHistoryPrintAll(
            [](const SAaSysComMsgDropHistoryElement* record, void* out) {
                *static_cast<SAaSysComMsgDropHistoryElement*>(out) = *record;
                return 0;
            },
            &last);
        return last;
    }
};

inline std::vector<int> bytesOf(const void* p, size_t n)
{
    const u8* b = static_cast<const u8*>(p);
    return {b, b + n};
}
