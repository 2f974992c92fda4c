// The event with which an application notifies the daemon: one for each connection to a UNIX socket.
#pragma once
#include "AaFeaturePrint.h"
#include <cstddef>

constexpr AaFeaturePrint print{aaRadKey("AaStartup")};

enum class EE_MonitorEventType : u32 { Remove = 0, Add = 1, Stop = 2 };
struct EE_InfoEvent {
    EE_MonitorEventType type;
    i32 pid;
    char eeName[16]; // may fill the field without a terminator
};
static_assert(sizeof(EE_InfoEvent) == 24 && offsetof(EE_InfoEvent, eeName) == 8,
              "applications of other releases");

const char* AaStartupGetUDSMonitoringPath();
