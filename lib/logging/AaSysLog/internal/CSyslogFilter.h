// Which prints are stored and which stored prints are written out. The node's one filter lies in AASYSLOG_SHM; every
// printing thread reads it without a lock, the logging service alone writes it.
#pragma once
#include "AaSysLog.h"

constexpr u32 SYSLOG_SPECIAL_WATCHES = 5;
constexpr u32 SYSLOG_LEVEL_OFF = 6;

struct SSyslogSpecialWatch { // levels of a single thread
    u32 euId;
    u32 inputLevel;
    u32 outputLevel;
};

struct CSyslogFilter {
    u32 inputLevel; // least severity that is stored; 6 stores nothing
    u32 outputLevel;
    u32 watchCount;
    SSyslogSpecialWatch watches[SYSLOG_SPECIAL_WATCHES];
    u32 frozenInputLevel; // the level saved while input is switched off, 0: not frozen
};
static_assert(sizeof(CSyslogFilter) == 76 && offsetof(CSyslogFilter, frozenInputLevel) == 72);

void CSyslogFilter_Construct(CSyslogFilter* filter);
void CSyslogFilter_Destroy(CSyslogFilter* filter);
bool CSyslogFilter_IsValidLevel(const CSyslogFilter* filter, u32 level);
i32 CSyslogFilter_SetGeneralInputLevel(CSyslogFilter* filter, u32 level); // 0, -1 invalid
u32 CSyslogFilter_GetGeneralInputLevel(const CSyslogFilter* filter);
i32 CSyslogFilter_SetGeneralOutputLevel(CSyslogFilter* filter, u32 level);
u32 CSyslogFilter_GetGeneralOutputLevel(const CSyslogFilter* filter);
u32 CSyslogFilter_GetProperOutputLevel(u32 inputLevel, u32 outputLevel);
void CSyslogFilter_SetGeneralFreezedInputLevel(CSyslogFilter* filter);
void CSyslogFilter_RestoreGeneralInputLevel(CSyslogFilter* filter);
bool CSyslogFilter_IsAllowedInput(const CSyslogFilter* filter, u32 loadLevel, u32 severity, u32 priority, u32 euId);
// Reads the feature's R&D value: never call it under a storage lock with a feature id.
bool CSyslogFilter_IsAllowedOutput(const CSyslogFilter* filter, u32 severity, u32 euId, u32 featureId);
// 1 added, 2 updated, -1 invalid levels, -2 table full
i32 CSyslogFilter_AddSpecialWatch(CSyslogFilter* filter, u32 euId, u32 inputLevel, u32 outputLevel);
i32 CSyslogFilter_RemoveAllSpecialWatch(CSyslogFilter* filter);

// The class of a severity: 1 debug and unknown, 2 information and warnings, 3 errors and above.
constexpr u32 CSyslogFilter_GetPrintPriority(u32 severity)
{
    return severity == 2 || severity == 3 ? 2 : severity == 4 || severity == 5 ? 3 : 1;
}
