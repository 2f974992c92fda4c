// The names of gateways in the kernel, in letters and groups of four hexadecimal digits:
//
//     T10110000             a parent: protocol, own node id, number
//     T10110000:O10210002   its child: O connected or I accepted, remote node id, count
//     T10110000:_...        an accepted child as the kernel names it
#pragma once
#include "AaSysComGwMessages.h"
#include <string>

namespace AaSysComKernelGw {

namespace GatewayNameGenerator {
std::string generateParent(EAaSysComGwProtocol protocol, TAaSysComNid ownNid, u16 number);
std::string generateChild(const std::string& parentName, bool outgoing, TAaSysComNid remoteNid, u16 count);
} // namespace GatewayNameGenerator

TAaSysComNid getNid(const std::string& name); // of the node that created it; 0: it contains none

inline bool isParentGw(const std::string& name)
{
    return name.find(':') == name.npos;
}
inline bool hasKernelsName(const std::string& name)
{
    return name.find(":_") != name.npos;
}
inline std::string parentNameOf(const std::string& name)
{
    return name.substr(0, name.find(':'));
}

} // namespace AaSysComKernelGw
