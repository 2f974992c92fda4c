#include "Names.h"
#include "AaFormat.h"
#include "AaSysComGwProtocol.h"
#include "Print.h"

namespace AaSysComKernelGw {

std::string GatewayNameGenerator::generateParent(EAaSysComGwProtocol protocol, TAaSysComNid ownNid,
                                                 u16 number)
{
    return aaFormat("%c%04x%04x", AaSysComGw::protocolOf(protocol).letter, ownNid, number);
}

std::string GatewayNameGenerator::generateChild(const std::string& parentName, bool outgoing,
                                                TAaSysComNid remoteNid, u16 count)
{
    return aaFormat("%s:%c%04x%04x", parentName.c_str(), outgoing ? 'O' : 'I', remoteNid, count);
}

TAaSysComNid getNid(const std::string& name)
{
    constexpr size_t leastLength = 5;
    constexpr int items = 2;
    char letter;
    TAaSysComNid nid = 0;
    if (name.size() < leastLength)
        print.in(__func__).wrn("Gateway name is not enough long, expectedMinLen=%zu gwNameLen=%zu.",
                               leastLength, name.size());
    else if (const int matched = sscanf(name.c_str(), "%c%04hX", &letter, &nid); matched != items)
        print.in(__func__).wrn("Invalid amount of items found, expected=%d matched=%d.", items, matched);
    return nid;
}

} // namespace AaSysComKernelGw
