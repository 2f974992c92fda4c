#pragma once
#include "AaLightPrint.h"
#include <cerrno>
#include <cstring>

namespace AaSysComGw {

constexpr AaLightPrint print{aaRadKey("AaSysComGw")};
constexpr AaLightPrint routePrint{aaRadKey("AaSysComGwRoute")};
constexpr AaLightPrint tcpPrint{aaRadKey("AaSysComGwTcp")};

} // namespace AaSysComGw
