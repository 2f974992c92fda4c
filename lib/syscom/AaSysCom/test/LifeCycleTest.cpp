/*
 * Checks that configuration tags and parameters take effect while the node runs. Each change goes
 * in through the configuration interface and is then read back through a getter, a global flag or
 * a message that now arrives. The second test registers its own parameter domain first and then
 * runs the two initialisation steps, because these pick up the values.
 */
#include "AaConfigRad.h"
#include "AaConfigRadInternal.h"
#include "SysComNode.h"

using LifeCycle = SysComTest;

namespace {

u32 tag(const char* name)
{
    u32 value = 0;
    AaConfigTagGetU32(name, &value);
    return value;
}

} // namespace

TEST_F(LifeCycle, TheNodeFollowsItsIdentity)
{
    EXPECT_EQ(tag("qox.service.aasyscom.remote.ready"), 1u);
    EXPECT_EQ(tag("qox.service.aasyscom.register.dynamic.ready"), 1u);
    EXPECT_EQ(tag("qox.service.aasyscom.online"), 2u);

    // Four bytes are given for a tag that takes a u16, so the value is refused and the old node id
    // stays.
    const u32 wrong = 0x2022;
    AaConfigTagSet("qox.service.aasyscom.ownnid", &wrong, sizeof wrong);
    EXPECT_EQ(AaSysComGetOwnNid(), testNid);
    AaConfigTagSetU16("qox.service.aasyscom.ownnid", 0x1012);
    EXPECT_EQ(AaSysComGetOwnNid(), 0x1012);

    const u32 self = address();
    AaSysComMsgSendC32(0x2001, nullptr, 0, aaSysComAddress(aaSysComCpid(self), AASYSCOM_NODE_MASTER), self);
    EXPECT_EQ(lastDrop().major, u32(AaSysComDrop::ReceiverNode));
    // The master is now node 0x1012, which is the own node, so the send that was dropped before
    // arrives.
    AaConfigTagSetU16("qox.service.aasyscom.masternid", 0x1012);
    AaSysComMsgSendC32(0x2001, nullptr, 0, aaSysComAddress(aaSysComCpid(self), AASYSCOM_NODE_MASTER), self);
    void* m = AaSysComMsgReceive(0);
    EXPECT_NE(m, nullptr);
    AaSysComMsgDestroy(&m);
}

TEST_F(LifeCycle, ParametersActAtOnce)
{
    // The upper half of a parameter id is its domain: 63 is 0x3F, hence 0x3F002C and 0x3F0009.
    constexpr u32 domain = 63, reroute = 0x3F002C, timing = 0x3F0009;
    AaConfigRadSetMaxDomainCount(105);
    AaConfigRad_InitiazeCallbacks();
    AaConfigRadRegisterDomain(domain, "test", [] {
        AaConfigRadSetMaxTagCount(domain, 100);
        AaConfigRadSetDefault(reroute, "reroute", 0);
        AaConfigRadSetDefault(timing, "timing", 0);
    });
    AaSysComInitEarly();
    AaSysComInitEe();
    EXPECT_EQ(aaSysComReceiveTiming, nullptr);
    for (const u32 value : {1u, 0u}) {
        AaConfigRadSetValue(reroute, value);
        AaConfigRadSetValue(timing, value);
        EXPECT_EQ(aaSysComFlags.largeReroute, value);
        EXPECT_EQ(aaSysComReceiveTiming != nullptr, value != 0);
    }
}
