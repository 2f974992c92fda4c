// The gateways of the kernel's SysCom family, their routes, and the thread that carries their messages. They
// belong to the process that adds them, the CE, and end with it. The first gateway starts the thread.
//
// An outgoing message goes from SysComNetSend through the outbox socket to the child that the longest
// matching route names. An incoming one goes from its child to the node's SysCom sockets. The socket
// SYSCOMNET_EVENTS gets an event for each gateway and route that is added or removed. Events are queued until
// it has room: waiting for its reader could deadlock, because the reader may wait for the thread that makes a
// request.
//
// One lock guards everything. The thread holds it while it works, and callers hold it during a request.
#pragma once
#include "Gateway.h"
#include <deque>
#include <mutex>
#include <set>
#include <unordered_map>
#include <vector>

namespace pexo {

// The first bits of a node id. Short prefixes sort first.
struct Prefix {
    Prefix(u16 nodeId, u8 validBits) : bits(std::min<u8>(validBits, 16)), first(u16(nodeId & ~(size() - 1)))
    {
    }
    size_t size() const { return nodeIds >> bits; }
    auto operator<=>(const Prefix&) const = default;

    u8 bits;
    u16 first;
};

class Carrier {
public:
    static constexpr int turns = 64; // messages from one socket before the next socket is served

    // --- Requests. Call them with the lock held; they return 0 or -errno.
    std::mutex lock;
    int addGateway(const std::string& name, int protocol, const IpAddress& local, bool noHeader);
    // Also removes its children and routes. An event reports a removed child, unless quietly is set or its
    // parent was removed.
    int deleteGateway(const std::string& name, bool quietly);
    int renameGateway(const std::string& from, const std::string& to);
    int listen(const std::string& name, u32 backlog);
    int connect(const std::string& name, const std::string& childName, const IpAddress& remote);
    int setHeader(const std::string& name, const std::array<u8, headerSize>& header);
    int addRoute(Prefix prefix, const std::string& childName);
    int deleteRoute(Prefix prefix);
    void wake(); // call after each request

    // --- For the gateways. A lost gateway is destroyed after its current call has returned.
    void addChild(const std::shared_ptr<Child>& child, const std::string& name);
    void accepted(const std::shared_ptr<Child>& child);
    void connected(Child& child);
    void lost(Child& child);
    void callAgain(const Gateway& gateway) { again_.insert(gateway.id); }
    void updateReach();
    bool deliver(Bytes message) const { return deliverToNode(sender_, message); }
    bool changeWatch(int operation, int socket, u32 events, u64 id) const;
    u64 nextId() { return ++lastId_; }
    std::span<u8> scratch() { return scratch_; }

private:
    enum Ids : u64 { outboxId, wakerId, lastOwnId = wakerId };

    int start();
    void run();
    void call(u64 id, u32 events);
    void carryOut();
    bool isAnyAnswerAwaited();
    void remove(Child& child);
    void forget(Gateway& gateway);
    void decide(Child& child);
    void report(u16 type, const std::string& name, Bytes details = {});
    void reportAdded(const std::string& name, u32 flags = 0, const std::string& oldName = "");
    void reportAddress(u16 type, const std::string& name, const IpAddress& address);
    void sendEvents();
    void publishTables();
    template <class T>
    T* find(const std::string& name) const
    {
        const auto found = byName_.find(name);
        return found == byName_.end() ? nullptr : dynamic_cast<T*>(found->second);
    }

    int epoll_ = -1, waker_ = -1, outbox_ = -1, sender_ = -1;
    bool isRunning_ = false, hasNews_ = false, hasOpenAnswers_ = false;
    u64 lastId_ = lastOwnId, nextTablesNs_ = 0, nextLookNs_ = 0;
    u32 lastEvent_ = 0;
    std::unordered_map<u64, std::shared_ptr<Gateway>> gateways_;
    std::map<std::string, Gateway*> byName_;
    std::map<Prefix, Child*> routes_;
    std::set<u64> again_;
    std::deque<std::vector<u8>> events_;
    std::vector<u8> scratch_ = std::vector<u8>(0x10000);
};

} // namespace pexo
