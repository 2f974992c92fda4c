// Checks requests, both in the caller and in the control thread. If a request is invalid, the reason is
// logged as a warning.
#pragma once
#include "AaSysComGwUtils.h"
#include "AaSysComKernelGw.h"
#include "AaSysComMsg.h"
#include "Print.h"

namespace AaSysComKernelGw {

constexpr TAaSysComSicad controlThreadSicad = aaSysComAddress(AASYSCOM_KERNELGW_CPID, AASYSCOM_NODE_LOCAL);
constexpr u32 firstRouteId = 0xFF000000, lastRouteId = 0xFFFFFFFE;

bool isValidRouteId(u32 id);
bool isValidSicad(TAaSysComSicad sicad);
bool isValidProtocol(EAaSysComGwProtocol protocol);
bool isValidSubReqType(EAaSysComGwRouteSubReqType type);

template <class Registration>
bool isValidRegistration(const Registration& request)
{
    using AaSysComGw::Common::Utils;
    return isValidSicad(request.remoteSicad) && isValidSicad(request.localSicad) &&
           isValidProtocol(request.protocol) && Utils::isValidIPversion(request.remoteIp, print) &&
           Utils::isValidIPversion(request.localIp, print);
}

} // namespace AaSysComKernelGw
