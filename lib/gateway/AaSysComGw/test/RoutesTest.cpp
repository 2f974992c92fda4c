// Tests of the gateway's rules and tables, without a node. tests/gateway_test.py tests a running gateway.
#include "Endpoints.h"
#include "Router/RouteIds.h"
#include "Router/RouteTable.h"
#include "Router/Validator.h"
#include <gtest/gtest.h>

using namespace AaSysComGw;

namespace {

constexpr u32 server = 1, client = 2, firstConnected = 4, ipOnly = 1,
              transparent = AASYSCOM_GW_TCP_TRANSPARENT;

struct Route {
    u32 remoteSic = 0x1301FFFF;
    u32 localSic = 0x10110700;
    u32 retain = 1;
    u16 localPort = 1000, remotePort = 2000;
    u32 protocol = EAaSysComGwProtocol_UDP;
    std::vector<u32> tcp; // if not empty: a TCP route

    RouteTable::Route make(u32 id) const
    {
        const auto* tail = reinterpret_cast<const u8*>(tcp.data());
        return std::make_shared<CAaSysComGwRouteEntry>(
            AaSysComCommon::RouteFields{localSic,
                                        remoteSic,
                                        AaSysComCommon::getMaskLenFromWildcards(remoteSic),
                                        at("10.0.0.1", localPort),
                                        at("10.0.0.2", remotePort),
                                        tcp.empty() ? EAaSysComGwProtocol(protocol) : EAaSysComGwProtocol_TCP,
                                        ERetainMsgHeader(retain),
                                        0,
                                        {tail, tail + tcp.size() * sizeof(u32)}},
            id, localPort);
    }
};

TEST(GwRoutes, Conflicts)
{
    constexpr u32 one = 0x13010700, otherNode = 0x1302FFFF, third = 0x13030700;
    const Route bare{.remoteSic = one, .retain = 0}, listening{.tcp = {server, 12, 2, 0, ipOnly}},
        connecting{.tcp = {client, 12, 2, 0, 0}};
    const struct {
        u32 status;
        Route existing, added;
    } cases[] = {
        {7, {}, {}},
        {0, {}, {.remoteSic = otherNode}},
        {9, {}, {.remotePort = 1}},
        {8, {}, {.remoteSic = otherNode, .retain = 0, .remotePort = 1}},
        {8, {}, {.remoteSic = third, .localSic = 0x10FF0700, .retain = 0, .remotePort = 1}},
        {9, {}, {.remoteSic = third, .retain = 0}},
        {9, bare, {.remoteSic = one, .localSic = 0x10110701, .remotePort = 1}},
        {9, {.remoteSic = one}, {.remoteSic = one, .retain = 0, .remotePort = 1}},
        {0, {.remoteSic = one}, {.remoteSic = one, .localSic = 0x10110701, .retain = 0, .remotePort = 1}},
        {12, {}, {.remoteSic = otherNode, .localPort = 1, .protocol = EAaSysComGwProtocol_UDPCP}},
        {0, {}, {.remoteSic = otherNode, .tcp = {server, 12, 2, 0, 0}}},
        {8, {}, {.remoteSic = otherNode, .tcp = {server, 12, 2, 1, 0}}},
        {8, {}, {.remoteSic = otherNode, .tcp = {3, 12, 2, 0, 0}}},
        {8, {}, {.remoteSic = otherNode, .tcp = {server, 12, 2, 0, 2}}},
        {0, {}, {.remoteSic = third, .retain = 0, .tcp = {server, transparent, 3, 0, 0}}},
        {8, {}, {.remoteSic = third, .retain = 0, .tcp = {server, 0, 3, 0, 0}}},
        {9, listening, {.remoteSic = otherNode, .remotePort = 1, .tcp = listening.tcp}},
        {0, listening, {.remoteSic = otherNode, .remotePort = 1, .tcp = {firstConnected, 12, 2, 0, ipOnly}}},
        {8, listening, {.remoteSic = otherNode, .remotePort = 1, .tcp = connecting.tcp}},
        {9, connecting, {.remoteSic = otherNode, .remotePort = 1, .tcp = connecting.tcp}},
        {0, connecting, {.remoteSic = otherNode, .tcp = connecting.tcp}},
    };
    for (const auto& each : cases) {
        const Validator::Routes routes{{5, each.existing.make(5)}};
        u32 id = 0;
        EXPECT_EQ(Validator(routes).isConflict(*each.added.make(0), id), each.status)
            << "case " << &each - cases;
        EXPECT_EQ(id, each.status == EAaSysComGwStatus_AlreadyExists ? 5u : 0u);
    }
}

TEST(GwRoutes, APeerOfAnyPortBelongsToTheRouteOfItsConnection)
{
    RouteTable table;
    const std::vector<u32> tail{server, 12, 2, 0, ipOnly};
    const auto first = Route{.localPort = 1, .tcp = tail}.make(1),
               second = Route{.localPort = 2, .tcp = tail}.make(2),
               sharing = Route{.remoteSic = 0x1302FFFF, .localPort = 2, .tcp = tail}.make(3);
    for (const auto& route : {first, second, sharing})
        table.add(route);
    EXPECT_EQ(table.findLocal(EAaSysComGwProtocol_TCP, 2, at("10.0.0.2", 999)), second);
    EXPECT_EQ(table.findLocal(EAaSysComGwProtocol_TCP, 2, at("10.0.0.3", 2000)), nullptr);
    EXPECT_FALSE(table.isLastOfPeer(*second));
    table.remove(second);
    EXPECT_TRUE(table.isLastOfPeer(*sharing));
    EXPECT_EQ(table.findLocal(EAaSysComGwProtocol_TCP, 2, at("10.0.0.2", 999)), sharing);
}

TEST(GwRoutes, IdsReturnInTheOrderOfTheirRelease)
{
    CNMapGwRouteIDAllocator ids;
    const auto reserve = [&](int count) {
        std::vector<u32> got;
        while (count--)
            got.push_back(ids.reserveID());
        return got;
    };
    EXPECT_EQ(reserve(3), (std::vector<u32>{1, 2, 3}));
    EXPECT_FALSE(ids.releaseID(0) || ids.releaseID(4));
    EXPECT_TRUE(ids.releaseID(3) && ids.releaseID(2));
    EXPECT_EQ(reserve(3), (std::vector<u32>{3, 2, 4}));
    for (const u32 id : {4, 2, 1, 3})
        ids.releaseID(id);
    EXPECT_EQ(reserve(2), (std::vector<u32>{1, 2}));
}

} // namespace
