#include "AaServiceEu.h"
#include "AaServiceShutdown.h"
#include "AaSysComAsk.h"
#include "SysComNode.h"

namespace {

constexpr u16 first = 0x690, second = 0x691, beyondAll = 0xFFF0;
constexpr u16 whoReq = 0x2000, whoResp = 0x2001, endReq = 0x2002;
constexpr u32 patience = 10'000'000;

void serve();
constinit AaServiceEu service({"ServiceEuTest", {first, second}, 2048, 12}, serve);
constinit AaServiceEu homeless({"ServiceEuTest", {first, beyondAll}, 2048, 12}, [] { abort(); });

void serve()
{
    AaServer server(AaFeaturePrint{0}, "test",
                    {{whoReq, 0, [](AaMessage& m) { m.replyWith(whoResp, m.receiver()).send(); }},
                     {endReq, 0, [&](AaMessage&) { server.stop(); }},
                     service.stopRow(server)});
    server.run();
}

bool answers()
{
    for (const u16 cpid : {first, second})
        if (const u32 own = aaSysComAddress(cpid, testNid);
            aaAsk(AaMessage::create(whoReq, 0, own), patience).as<u32>() != own)
            return false;
    return true;
}

class ServiceEu : public SysComTest {};

TEST_F(ServiceEu, ServesAllItsAddressesFromItsStartToItsStop)
{
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(AaServiceEu::Start::Running, service.start());
        ASSERT_TRUE(answers());
        AaAsker().send(
            AaMessage::create(AAQOX_SERVICE_CE_SHUTDOWN_REQ_MSG, 0, aaSysComAddress(first, testNid)));
        ASSERT_TRUE(answers()) << "ended by another process";
        service.stop();
        ASSERT_EQ(0u, AaSysComUserQueryEuid(first) + AaSysComUserQueryEuid(second));
    }
}

TEST_F(ServiceEu, WithoutOneOfItsAddressesItDoesNotServe)
{
    EXPECT_EQ(AaServiceEu::Start::NoCpid, homeless.start());
    EXPECT_EQ(0u, AaSysComUserQueryEuid(first));
    homeless.stop();
}

TEST_F(ServiceEu, StopAndRestartWorkAfterTheEuHasEndedByItself)
{
    ASSERT_EQ(AaServiceEu::Start::Running, service.start());
    AaAsker().send(AaMessage::create(endReq, 0, aaSysComAddress(first, testNid)));
    service.stop();
    ASSERT_EQ(AaServiceEu::Start::Running, service.start());
    EXPECT_TRUE(answers());
    service.stop();
}

} // namespace
