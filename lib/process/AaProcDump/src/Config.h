// The six settings of process dumps. The board stores them; at the start a tag overrides what it stored, and
// an R&D parameter that was set overrides both.
#pragma once
#include "AaFeaturePrint.h"
#include "AaPEXO.h"
#include <array>

namespace aaprocdump {

constexpr AaFeaturePrint print{aaRadKey("AaProcDump")};

enum SettingIndex {
    memoryBudget,
    initialDelay,
    periodicInterval,
    atShutdownEnable,
    atSnapshotEnable,
    fullContentEnable,
    settingCount
};
using Config = std::array<u32, settingCount>;

struct Setting {
    const char* name;
    const char* radName;
    u32 radKey;
    const char* tag;
    bool isInverted; // tag and parameter switch it off
    EAaPEXORet (*get)(u64, u32*);
    EAaPEXORet (*set)(u64, u32);

    consteval Setting(const char* name, const char* radName, const char* tag, bool isInverted,
                      decltype(get) get, decltype(set) set)
        : name(name), radName(radName), radKey(aaRadKey(radName)), tag(tag), isInverted(isInverted), get(get),
          set(set)
    {
    }
    // From the setting to the value of its tag or parameter, and back.
    u32 convert(u32 value) const { return isInverted ? !value : value; }
};

inline constexpr Setting settings[settingCount] = {
    {"memoryBudget", "AaProcDumpMemoryBudget", "sys.procdump.memory.budget", false,
     AaPEXO_procdump_conf_getMemBudget, AaPEXO_procdump_conf_setMemBudget},
    {"initialDelay", "AaProcDumpInitialDelay", "sys.procdump.initial.delay", false,
     AaPEXO_procdump_conf_getFirstDumpDelay, AaPEXO_procdump_conf_setFirstDumpDelay},
    {"periodicInterval", "AaProcDumpPeriodicInterval", "sys.procdump.periodic.interval", false,
     AaPEXO_procdump_conf_getDumpPeriod, AaPEXO_procdump_conf_setDumpPeriod},
    {"atShutdownEnable", "AaProcDumpAtShutdownEnable", "sys.procdump.at.shutdown.enable", false,
     AaPEXO_procdump_conf_getShutdownDumpStatus, AaPEXO_procdump_conf_setShutdownDumpStatus},
    {"atSnapshotEnable", "AaProcDumpAtSnapshotDisable", "sys.procdump.at.snapshot.disable", true,
     AaPEXO_procdump_conf_getSnapshotDumpStatus, AaPEXO_procdump_conf_setSnapshotDumpStatus},
    {"fullContentEnable", "AaProcDumpContentFullDisable", "sys.procdump.content.full.disable", true,
     AaPEXO_procdump_conf_getSmapsStatus, AaPEXO_procdump_conf_setSmapsStatus},
};

// The board's configuration, open from retrieve() to flush(). What was not flushed is closed as it was found.
class ConfigRepository {
public:
    ConfigRepository() = default;
    ConfigRepository(const ConfigRepository&) = delete;
    ~ConfigRepository();

    bool retrieve();
    Config& getConfig() { return current_; }
    bool flush();

private:
    bool submitConfigToPEXO();
    void printConfig() const;

    Config current_{}, initial_{};
    u64 handle_ = 0;
};

// The command submits once, however many parameters it changes: its own changes are not listened to.
inline thread_local bool isInShellCommand = false;

i32 AaProcDumpShellCommand(i32 argc, char** argv);

} // namespace aaprocdump
