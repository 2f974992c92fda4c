// A parent gateway is a local IP endpoint, and a child is one of its peers. Routes name children.
//
// Data from a peer is held back until a route names its child. So data from unknown peers never enters the
// node, and the first message of a peer can be answered.
#pragma once
#include "Network.h"
#include <array>
#include <map>
#include <memory>
#include <netinet/in.h>

namespace pexo {

class Carrier;
class Child;

struct IpAddress {
    sockaddr* generic() { return reinterpret_cast<sockaddr*>(&storage); }
    const sockaddr* generic() const { return reinterpret_cast<const sockaddr*>(&storage); }
    int family() const { return storage.ss_family; }
    bool isWhole() const;
    std::string text() const;
    bool operator<(const IpAddress& other) const; // by family, port and address

    sockaddr_storage storage{};
    socklen_t length = sizeof storage;
};

class Gateway {
public:
    explicit Gateway(Carrier& carrier);
    virtual ~Gateway();
    Gateway(const Gateway&) = delete;

    virtual void onReady(u32 events) {}           // epoll events of its socket; 0 after Carrier::callAgain
    virtual bool awaitsAnswer() { return false; } // called every second while any gateway returns true
    virtual std::string describe() const = 0;

    const u64 id; // never reused, so that a late event has no effect
    std::string name;
    std::array<u8, headerSize> header{}; // put before data that arrives without a header

protected:
    bool watch(u32 events); // 0: stops watching

    Carrier& carrier_;
    int socket_ = -1;

private:
    u32 watched_ = 0;
};

// Its functions return 0 or -errno.
class Parent : public Gateway {
public:
    Parent(Carrier& carrier, const IpAddress& local, bool noHeader);

    virtual int bind() = 0;
    virtual int listen(u32 backlog) = 0;
    virtual int connect(const std::string& childName, const IpAddress& remote) = 0;
    virtual void onRoomToAccept() {}
    std::string describe() const override;

    Child* childAt(const IpAddress& remote) const;

    const IpAddress local;
    const bool noHeader;
    std::multimap<IpAddress, Child*> children;
    u32 undecided = 0; // accepted children without a route

protected:
    virtual const char* protocol() const = 0;
    int boundSocket(int type, int protocol) const; // or -errno
    bool mayAccept() const { return undecided < backlog_; }

    u32 backlog_ = 0; // 0: it does not listen
};

class Child : public Gateway {
public:
    Child(Carrier& carrier, Parent& parent, const IpAddress& remote);

    void send(Bytes message);
    virtual void onFirstRoute() = 0;
    virtual bool isFull() const { return false; }
    std::string describe() const override;

    Parent& parent;
    const IpAddress remote;
    bool isConnected = false, isAccepted = false, hasHadRoute = false;

protected:
    static constexpr size_t longestMessage = 0xFFFF, longestPayload = 0xFF80 - headerSize;

    virtual void transmit(Bytes data) = 0;
    bool deliver(Bytes data); // false: the node has no room now

    u64 sent_ = 0, received_ = 0, dropped_ = 0;
};

std::shared_ptr<Parent> makeUdpGateway(Carrier& carrier, const IpAddress& local, bool noHeader);
std::shared_ptr<Parent> makeTcpGateway(Carrier& carrier, const IpAddress& local, bool noHeader);
std::shared_ptr<Parent> makeSctpGateway(Carrier& carrier, const IpAddress& local, bool noHeader);

} // namespace pexo
