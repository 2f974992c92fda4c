/*
 * Compares a print's severity with thresholds kept in shared memory. Both checks start from a
 * general level and let an entry for the printing thread replace it; input is then narrowed by the
 * storage's load level, output by the level of a feature. Freezing parks the input level in a
 * second field. Changes are separate atomic stores without a lock, so their order decides what a
 * concurrent reader sees.
 */
#include "CSyslogFilter.h"
#include "AaConfigRad.h"
#include "SelfPrint.h"
#include "History/History.h"
#include <algorithm>

bool CSyslogFilter::setInputLevel(u32 level)
{
    if (!isValidLevel(level)) {
        selfPrint(Dbg, "%s(): Invalid input level, severity=%d", "CSyslogFilter_SetGeneralInputLevel", level);
        return false;
    }
    inputLevel = level;
    frozenInputLevel = 0; // setting a level ends a freeze
    return true;
}

bool CSyslogFilter::setOutputLevel(u32 level)
{
    if (!isValidLevel(level)) {
        selfPrint(Dbg, "%s(): Invalid output level, severity=%d", "CSyslogFilter_SetGeneralOutputLevel",
                  level);
        return false;
    }
    outputLevel = level;
    return true;
}

void CSyslogFilter::freezeInput()
{
    // A second freeze would save Off as the level to restore and lose the real one.
    if (frozenInputLevel != 0 && inputLevel == EAaSysLogSeverityLevel_Off) {
        selfPrint(Inf, "%s(): Runtime is already frozen", "CSyslogFilter_SetGeneralFreezedInputLevel");
        return;
    }
    // Saved before input goes off, so between the two stores chosenInputLevel() still finds the
    // level that was set.
    frozenInputLevel = u32(inputLevel);
    inputLevel = EAaSysLogSeverityLevel_Off;
}

void CSyslogFilter::restoreInput()
{
    if (frozenInputLevel == 0) {
        selfPrint(Inf, "%s(): Runtime isn't frozen", "CSyslogFilter_RestoreGeneralInputLevel");
        return;
    }
    inputLevel = u32(frozenInputLevel);
    frozenInputLevel = 0;
}

bool CSyslogFilter::isAllowedInput(u32 loadLevel, u32 severity, u32 priority, u32 euId) const
{
    u32 level = inputLevel;
    // The count is clamped because it comes from shared memory and must not lead past the table.
    for (u32 i = 0, count = std::min<u32>(watchCount, specialWatches); i < count; ++i)
        if (watches[i].euId == euId)
            level = watches[i].inputLevel;
    if (severity < 1 || severity > 5 || severity < level)
        return false;
    // Under loadTakesInfo, severity 1 has priority 1 and is refused, while severity 3 has priority
    // 2 and passes. The default covers loadTakesNothing and unknown values.
    switch (loadLevel) {
    case loadTakesAll:
        return priority != 0;
    case loadTakesInfo:
        return priority >= 2;
    case loadTakesErrors:
        return priority == 3;
    default:
        return false;
    }
}

bool CSyslogFilter::isAllowedOutput(u32 severity, u32 euId, u32 featureId) const
{
    u32 general = outputLevel;
    u32 threshold = general;
    for (u32 i = 0, count = std::min<u32>(watchCount, specialWatches); i < count; ++i)
        if (watches[i].euId == euId)
            threshold = watches[i].outputLevel;
    if (featureId != 0)
        threshold = std::max(threshold, AaConfigRadGetValue(featureId) >> 16);
    // A general level of 0 or Off blocks output even for a watched thread.
    return severity >= threshold && general != 0 && general != EAaSysLogSeverityLevel_Off;
}

i32 CSyslogFilter::addSpecialWatch(u32 euId, u32 input, u32 output)
{
    // Together these tests mean 1 <= input <= output <= 5, so Off is not accepted for a single
    // thread.
    if (input < 1 || output > 5 || output < input) {
        selfPrint(Dbg, "%s(): Invalid input or output severity level, input=%d, output=%d",
                  "CSyslogFilter_AddSpecialWatch", input, output);
        return -1;
    }
    u32 count = std::min<u32>(watchCount, specialWatches);
    // Runs backwards to find the entry that the checks use, as the last match wins there.
    for (u32 i = count; i-- > 0;)
        if (watches[i].euId == euId) {
            watches[i].inputLevel = input;
            watches[i].outputLevel = output;
            return 2;
        }
    if (count == specialWatches) {
        selfPrint(Dbg, "%s(): Maximum special watch count is already reached %d",
                  "CSyslogFilter_AddSpecialWatch", specialWatches);
        return -2;
    }
    watches[count] = {euId, input, output};
    watchCount = count + 1; // last, so that readers only see whole entries
    return 1;
}

void CSyslogFilter::removeAllSpecialWatches()
{
    // Cleared first, so that checks starting from now on ignore the entries being wiped.
    watchCount = 0;
    for (auto& watch : watches)
        watch = {0, 0, 0};
}

u32 CSyslogFilter::properOutputLevel(u32 input, u32 output)
{
    if (output == input || !CSysLogCompression_IsCompressionEnabled())
        return output;
    constexpr char name[] = "CSyslogFilter_GetProperOutputLevel";
    selfPrint(Wrn, "%s(): In case compression is enabled, output mode (%u) must equals input mode (%u)", name,
              output, input);
    selfPrint(Wrn, "%s(): ouput mode changed from %u to %u", name, output, input);
    return input;
}
