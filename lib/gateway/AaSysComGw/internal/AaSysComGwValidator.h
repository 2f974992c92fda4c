// Checks that a new route is valid and does not conflict with existing routes. Both gateways have the same
// rules, except for SysCom addresses. Each gateway implements this rule in isConflictAddr.
#pragma once
#include "AaSysComGwRecords.h"
#include "AaSysComGwUtils.h"
#include <map>
#include <memory>
#include <vector>

namespace AaSysComCommon {

// The fields of a route that the rules need. The route entries of both gateways are derived from this.
struct RouteFields {
    TAaSysComSicad localSicad = 0;
    TAaSysComSicad remoteSicad = 0;
    u32 remoteSicValidBits = 0;
    sockaddr_storage localIp{};
    sockaddr_storage remoteIp{};
    EAaSysComGwProtocol protocol = EAaSysComGwProtocol_Unknown;
    ERetainMsgHeader retainMsgHeader = ERetainMsgHeader_No;
    TAaSysComMsgId msgId = 0;
    std::vector<u8> protocolData; // the request's tail
    bool anyLocalPort = false;    // requested with port 0; localIp then gets the port that the system chose

    bool keepsHeader() const { return retainMsgHeader == ERetainMsgHeader_Yes; }
    u32 maskedRemoteSic() const { return remoteSicad | createMask(remoteSicValidBits); }
};

// If a rule refuses the route, it logs the reason.
namespace RouteRules {
std::optional<TcpParameters> getTcpParams(const RouteFields& route);
EAaSysComGwStatus isConflictInEntry(const RouteFields& route);
bool isConflictAlreadyExists(const RouteFields& route, const RouteFields& existing, u32 existingId);
// Checks the retained header, the dynamic port and the route type.
EAaSysComGwStatus isConflictOnEndpoints(const RouteFields& route, const RouteFields& existing,
                                        u32 existingId);
} // namespace RouteRules

template <class T>
class RouteEntryValidator {
public:
    using Routes = std::map<u32, std::shared_ptr<T>>;

    explicit RouteEntryValidator(const Routes& routes) : routes_(routes) {}
    virtual ~RouteEntryValidator() = default;

    // If the result is AlreadyExists, routeId returns the id of the existing route.
    virtual EAaSysComGwStatus isConflict(const T& entry, u32& routeId) const
    {
        const EAaSysComGwStatus status = RouteRules::isConflictInEntry(entry);
        return status ? status : isConflictBetweenEntries(entry, routeId);
    }

protected:
    virtual EAaSysComGwStatus isConflictAddr(const T& entry, const T& existing, u32 existingId) const = 0;

    const Routes& routes_;

private:
    EAaSysComGwStatus isConflictBetweenEntries(const T& entry, u32& routeId) const
    {
        for (const auto& [id, existing] : routes_) {
            if (RouteRules::isConflictAlreadyExists(entry, *existing, id)) {
                routeId = id;
                return EAaSysComGwStatus_AlreadyExists;
            }
            if (const EAaSysComGwStatus status = isConflictAddr(entry, *existing, id))
                return status;
            if (const EAaSysComGwStatus status = RouteRules::isConflictOnEndpoints(entry, *existing, id))
                return status;
        }
        return EAaSysComGwStatus_Ok;
    }
};

} // namespace AaSysComCommon
