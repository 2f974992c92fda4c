// The route table. A search needs only a few hash lookups, however many routes there are: one for each prefix
// length in use, the longest first. Nothing is cached, so traffic cannot make the table grow.
//
// Only the gateway EU changes the table, with the lock held. It reads the table without the lock. The
// transports' threads call the functions that take the lock. Don't print, send or wait while holding it.
#pragma once
#include "RouteEntry.h"
#include <mutex>
#include <unordered_map>

namespace AaSysComGw {

class RouteTable {
public:
    using Route = std::shared_ptr<CAaSysComGwRouteEntry>;

    void add(const Route& route);
    void remove(const Route& route);
    void setDefault(const CAaSysComGwDefRouteEntry& route); // replaces the one on its socket
    void clear();

    const std::map<u32, Route>& routes() const { return routes_; }
    const std::map<SInSocketKey, CAaSysComGwDefRouteEntry>& defaultRoutes() const { return defaults_; }
    Route findRouteWithID(u32 routeId) const;
    const CAaSysComGwDefRouteEntry* getDefaultRoute(const SInSocketKey& socket) const;
    const CAaSysComGwRouteEntry* findRemote(TAaSysComSicad sender, TAaSysComSicad receiver) const;
    bool isLastOfPeer(const CAaSysComGwRouteEntry& route) const; // no other route has the same endpoints

    // For any thread.
    Route findLocal(EAaSysComGwProtocol protocol, int connectionId, const sockaddr_storage& peer) const;
    std::optional<CAaSysComGwDefRouteEntry> findDefault(EAaSysComGwProtocol protocol, int connectionId) const;
    // True if a message with these addresses would go back where it came from: over a route for a group of
    // nodes to the peer of the other route, or to the other route's local endpoint.
    bool leadsBackTo(const CAaSysComGwRouteEntry& other, TAaSysComSicad sender,
                     TAaSysComSicad receiver) const;

private:
    // Routes by key, the oldest first. The key must not have padding.
    template <class Key>
    class Index {
    public:
        std::span<const Route> operator[](const Key& key) const
        {
            const auto found = routes_.find(key);
            return found == routes_.end() ? std::span<const Route>() : found->second;
        }
        void add(const Key& key, const Route& route) { routes_[key].push_back(route); }
        void remove(const Key& key, const Route& route)
        {
            std::vector<Route>& routes = routes_[key];
            std::erase(routes, route);
            if (routes.empty())
                routes_.erase(key);
        }

    private:
        struct Hash {
            static_assert(std::has_unique_object_representations_v<Key>);
            size_t operator()(const Key& key) const
            {
                return std::hash<std::string_view>()({reinterpret_cast<const char*>(&key), sizeof key});
            }
        };
        std::unordered_map<Key, std::vector<Route>, Hash> routes_;
    };

    struct SAaSysComGwIntRouteKey {
        EAaSysComGwProtocol protocol;
        int connectionId;
        Common::Endpoint peer;
        bool operator==(const SAaSysComGwIntRouteKey&) const = default;
    };
    struct SAaSysComGwExtRouteKey {
        SAaSysComGwExtRouteKey(TAaSysComSicad sicad, u32 bits)
            : maskedRemoteSic(bits ? sicad | AaSysComCommon::createMask(bits) : AASYSCOM_ADDRESS_ANY),
              validBits(bits)
        {
        }
        u32 maskedRemoteSic;
        u32 validBits;
        bool operator==(const SAaSysComGwExtRouteKey&) const = default;
    };
    struct SAaSysComGwNonSicExtRouteKey {
        TAaSysComSicad remoteSic;
        TAaSysComSicad localSic;
        bool operator==(const SAaSysComGwNonSicExtRouteKey&) const = default;
    };
    // The first route to an address decides how it is searched, until the last route to it is removed.
    struct SAaSysComGwRouteTypeData {
        bool keepsHeader;
        u32 count;
    };
    struct Indexes {
        Index<SAaSysComGwIntRouteKey> byPeer, byPeerAddress;
        Index<SAaSysComGwExtRouteKey> withHeader;
        Index<SAaSysComGwNonSicExtRouteKey> withoutHeader;
        std::map<u32, u32, std::greater<>> prefixLengths; // of withHeader: how many routes have each
        std::unordered_map<TAaSysComSicad, SAaSysComGwRouteTypeData> routeTypes;
    };

    template <class Visit>
    void forEachKey(const CAaSysComGwRouteEntry& route, Visit visit);

    mutable std::mutex mutex_;
    std::map<u32, Route> routes_;
    std::map<SInSocketKey, CAaSysComGwDefRouteEntry> defaults_;
    Indexes indexes_;
};

} // namespace AaSysComGw
