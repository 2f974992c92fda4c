// The EU "AaSysComGw". Its queue contains only SysCom messages: requests to its own address, and messages for
// other nodes, which hops pass to it.
#pragma once
#include "AaSysComServer.h"
#include "Router/Router.h"
#include <deque>

namespace AaSysComGw {

u32 aaSysComGw(void*); // the EU's entry

class CNMapGw {
public:
    explicit CNMapGw(TAaSysComSicad own);
    void runLegacy(); // until SysCom stops

private:
    struct Request;
    struct HeldReply {
        u64 due;
        AaMessage reply;
    };
    // The result of a registration.
    struct Outcome {
        EAaSysComGwStatus status;
        u32 routeId = 0;
        u32 boundPort = 0;

        u32 localPort(u32 requested) const { return status ? requested : boundPort; }
    };
    // The route data that all four kinds of requests contain.
    struct Registration {
        AaSysComGwRegReqLpm fields;
        std::span<const u8> tail;
        bool sixteenBitPorts = false;
    };

    // Gateway.cpp
    static std::span<const Request> requests();
    std::vector<AaServer::Row> rows();
    AaMessage receive();
    void handleMessages(AaMessage& message);
    void handleOutgoing(AaMessage& message);
    bool isValidOutgoingMsg(const AaMessage& message) const;
    void refuse(AaMessage& request);
    void send(AaMessage reply, const char* function, const char* name) const;

    // Registration.cpp
    void handleRegistration(AaMessage& request);
    void handleTcpRegistration(AaMessage& request);
    void handleExtRegistration(AaMessage& request);
    void handleLpmRegistration(AaMessage& request);
    void handleDefRouteRegistration(AaMessage& request);
    void handleDefRouteExtRegistration(AaMessage& request);
    void handleRegistrationRemoval(AaMessage& request);
    void handleDeregisterAllRequest(AaMessage& request);
    template <class Request, class Reply>
    void registerWithTail(AaMessage& request, const char* function, const char* complaint);
    Outcome registerRoute(const char* function, const Registration& registration);
    EAaSysComGwStatus completeRoute(const CAaSysComGwRouteEntry& route);
    EAaSysComGwStatus registerDefaultRoute(const char* function, CAaSysComGwDefRouteEntry& route,
                                           const SAaSysComGwIpAddressExt& local, std::span<const u8> tail);

    // Queries.cpp
    void handleRouteInfoRequest(AaMessage& request);
    void handleRouteInfoExtRequest(AaMessage& request);
    void handleRouteSupervisionRequest(AaMessage& request);
    void handleDefRouteSupervisionRequest(AaMessage& request);
    void handleStatisticsRequest(AaMessage& request);
    void handleStatisticsGet(AaMessage& request);
    void handleStatisticsGetMeasurements(AaMessage& request);
    void handleStatisticsReset(AaMessage& request);

    const TAaSysComSicad own_;
    CNMapGwRouter router_;
    AaServer server_;
    std::deque<HeldReply> heldReplies_; // the soonest first
};

constexpr u32 statisticsParameter = aaRadKey("AaSysComGwStatistics");
constexpr u32 rerouteParameter = aaRadKey("AaSysComMsgRerouteEnable");

} // namespace AaSysComGw
