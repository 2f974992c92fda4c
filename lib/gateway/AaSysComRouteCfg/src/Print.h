#pragma once
#include "AaFeaturePrint.h"
#include "AaSysComLightLogger.h"

namespace AaRouteCfg {
constexpr AaFeaturePrint print{aaRadKey("AaSysCom")};
}

// A light-logger line: Debug, Info or Warning.
#define ROUTE_LOG(level, ...)                                                                                \
    LightLoggerLog##level(AaRouteCfg::print.featureId, __func__, nullptr, __VA_ARGS__)
