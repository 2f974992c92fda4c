// Decides which prints are stored, and which stored prints are written out. The node has one filter, in
// AASYSLOG_SHM: every printing thread reads it without a lock, and only the logging service writes it.
#pragma once
#include "Layout.h"

constexpr u32 specialWatches = 5;

struct SSyslogSpecialWatch { // levels of a single thread
    SharedU32 euId;
    SharedU32 inputLevel;
    SharedU32 outputLevel;
};

struct CSyslogFilter {
    SharedU32 inputLevel; // least severity that is stored; 6 stores nothing
    SharedU32 outputLevel;
    SharedU32 watchCount;
    SSyslogSpecialWatch watches[specialWatches];
    SharedU32 frozenInputLevel; // the level saved while input is switched off, 0: not frozen

    static bool isValidLevel(u32 level) { return level >= 1 && level <= 6; }
    // The input level that was set. A freeze does not change it.
    u32 chosenInputLevel() const { return frozenInputLevel != 0 ? frozenInputLevel : inputLevel; }
    bool setInputLevel(u32 level); // false and no change for an invalid one
    bool setOutputLevel(u32 level);
    void freezeInput();
    void restoreInput();

    bool isAllowedInput(u32 loadLevel, u32 severity, u32 priority, u32 euId) const;
    // With a feature id, this reads an R&D value, so don't call it with a storage locked.
    bool isAllowedOutput(u32 severity, u32 euId, u32 featureId) const;

    // Returns 1 added, 2 updated, -1 invalid levels, -2 table full.
    i32 addSpecialWatch(u32 euId, u32 inputLevel, u32 outputLevel);
    void removeAllSpecialWatches();

    // The class of a severity: 1 debug and unknown, 2 information and warnings, 3 errors and above.
    static constexpr u32 getPrintPriority(u32 severity)
    {
        return severity == 2 || severity == 3 ? 2 : severity == 4 || severity == 5 ? 3 : 1;
    }
    // The output level to use. While history compression is on, this is the input level.
    static u32 properOutputLevel(u32 inputLevel, u32 outputLevel);
};
static_assert(sizeof(CSyslogFilter) == 76 && offsetof(CSyslogFilter, frozenInputLevel) == 72);
