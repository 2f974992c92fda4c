#pragma once
#include "AaLightPrint.h"

namespace AaRouteCfg {
constexpr AaLightPrint print{aaRadKey("AaSysCom")};
}
