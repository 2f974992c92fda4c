#pragma once
#include "AaSysComGwUtils.h"

inline sockaddr_storage at(const char* address, u16 port)
{
    sockaddr_storage result{};
    AaSysComGw::Common::Utils::convertIpAddressToBinary(EAaSysComGwIpVer_IPv4, address, port, &result);
    return result;
}
