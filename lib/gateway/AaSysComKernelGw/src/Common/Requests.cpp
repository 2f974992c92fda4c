#include "Requests.h"
#include "Print.h"

#define REFUSE(...) (KGW_WARNING(__VA_ARGS__), false)

namespace AaSysComKernelGw {

bool isValidRouteId(u32 id)
{
    return (id >= firstRouteId && id <= lastRouteId) || REFUSE("Invalid route id %#x.", id);
}

bool isValidSicad(TAaSysComSicad sicad)
{
    return sicad != AASYSCOM_ADDRESS_INVALID || REFUSE("Invalid SICAD %#x.", sicad);
}

bool isValidProtocol(EAaSysComGwProtocol protocol)
{
    return (protocol != EAaSysComGwProtocol_Unknown && protocol != EAaSysComGwProtocol_UDPCP &&
            protocol != EAaSysComGwProtocol_Last) ||
           REFUSE("Invalid protocol %d.", int(protocol));
}

bool isValidSubReqType(EAaSysComGwRouteSubReqType type)
{
    return type <= EAaSysComGwRouteSubReqType_Unsubscribe ||
           REFUSE("Invalid sub request type %d.", int(type));
}

} // namespace AaSysComKernelGw
