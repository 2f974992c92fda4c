// The data about routes and gateways that the control thread and the event thread share. Each holds the lock
// for a whole request or event. No other thread takes it.
//
// The validator allows one entry for each prefix of node ids, so each entry has its own kernel route. This
// route is installed exactly while the entry has a childGwName.
#pragma once
#include "AaPEXO.h"
#include "AaSysComGwValidator.h"
#include "Subscribers.h"
#include <mutex>

namespace AaSysComKernelGw {

using AaSysComGw::Common::Endpoint;

// A parent gateway: one local endpoint of one protocol.
struct Gateway {
    void print() const;

    EAaSysComGwProtocol protocol;
    bool noSysComHeader;
    std::string name;
    sockaddr_storage localIp;
    std::set<u32> routeIds; // that use it
    u16 outgoingConnectCount = 0, incomingConnectCount = 0;
    bool isListening = false;
    bool isMissing = false; // not in the kernel, because a refresh has failed
};

using GatewayKey = std::pair<EAaSysComGwProtocol, Endpoint>;

enum class RouteStatus { Unknown, Connected, Disconnected };

struct RouteEntry : AaSysComCommon::RouteFields {
    static constexpr u8 nidBits = 16;

    TAaSysComNid remoteNid() const;
    u8 remoteNidValidBits() const { return u8(std::min<u32>(remoteSicValidBits, nidBits)); }
    u16 nidWildcard() const { return u16(UINT16_MAX >> remoteNidValidBits()); }
    TAaSysComNid kernelNid() const { return remoteNid() & ~nidWildcard(); }
    GatewayKey gatewayKey() const { return {protocol, localIp}; }
    SubscriberKey subscriberKey() const { return {gateway->name, remoteNid(), remoteNidValidBits()}; }

    AaSysComGwRegTcpParameters tcpParameters() const; // zeros for other protocols
    bool noSysComHeader() const { return retainMsgHeader == ERetainMsgHeader_No; }
    bool shallListen() const { return !isTcp() || tcpParameters().routeType == EAaSysComGwTcpType_Server; }
    bool shallConnect() const { return !isTcp() || shallRefreshGateway(); }
    bool shallRefreshGateway() const { return tcpParameters().routeType == EAaSysComGwTcpType_Client; }
    bool isTcp() const { return protocol == EAaSysComGwProtocol_TCP; }
    bool isAllowed(const Endpoint& peer) const;
    void print() const;

    u32 id = 0;
    std::shared_ptr<Gateway> gateway;
    RouteStatus status = RouteStatus::Unknown;
    std::string childGwName;                  // the child that serves it
    std::string connectingGwName;             // the child whose first event it waits for
    EAaPEXORet connectResult = EAaPEXORet_Ok; // of the last attempt
    bool reconnectInProgress = false;
    u64 reconnectArmedAt = 0;
};

using RouteEntries = std::map<u32, std::shared_ptr<RouteEntry>>;
using Gateways = std::map<GatewayKey, std::shared_ptr<Gateway>>;

struct Storage {
    Storage(TAaSysComNid ownNid, TAaSysComSicad notifier) : ownNid(ownNid), subscribers(notifier) {}

    // These return the entries in the order of their ids.
    std::vector<RouteEntry*> entriesOf(const std::string& parentName) const;
    std::vector<RouteEntry*> entriesOf(const Gateway& gateway) const;
    // Returns the stored entries with the same gateway and remote endpoint. They share one connection.
    std::vector<RouteEntry*> sharersWith(const RouteEntry& entry) const;

    std::mutex lock;
    const TAaSysComNid ownNid; // as in the gateways' names
    RouteEntries routeEntries;
    Gateways gateways;
    Subscribers subscribers;
};

} // namespace AaSysComKernelGw
