#include "Requests.h"

namespace AaSysComKernelGw {

bool isValidRouteId(u32 id)
{
    const bool isValid = id >= firstRouteId && id <= lastRouteId;
    if (!isValid)
        print.in(__func__).wrn("Invalid route id %#x.", id);
    return isValid;
}

bool isValidSicad(TAaSysComSicad sicad)
{
    const bool isValid = sicad != AASYSCOM_ADDRESS_INVALID;
    if (!isValid)
        print.in(__func__).wrn("Invalid SICAD %#x.", sicad);
    return isValid;
}

bool isValidProtocol(EAaSysComGwProtocol protocol)
{
    const bool isValid = protocol != EAaSysComGwProtocol_Unknown && protocol != EAaSysComGwProtocol_UDPCP &&
                         protocol != EAaSysComGwProtocol_Last;
    if (!isValid)
        print.in(__func__).wrn("Invalid protocol %d.", int(protocol));
    return isValid;
}

bool isValidSubReqType(EAaSysComGwRouteSubReqType type)
{
    const bool isValid = type <= EAaSysComGwRouteSubReqType_Unsubscribe;
    if (!isValid)
        print.in(__func__).wrn("Invalid sub request type %d.", int(type));
    return isValid;
}

} // namespace AaSysComKernelGw
