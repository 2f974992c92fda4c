// The six settings of process dumps. The board stores them. At the start, a tag replaces the stored value,
// and an R&D parameter that is set replaces both.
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
    bool isInverted; // tag and parameter mean "off"
    EAaPEXORet (*get)(u64, u32*);
    EAaPEXORet (*set)(u64, u32);

    consteval Setting(const char* name, const char* radName, const char* tag, bool isInverted,
                      decltype(get) get, decltype(set) set)
        : name(name), radName(radName), radKey(aaRadKey(radName)), tag(tag), isInverted(isInverted), get(get),
          set(set)
    {
    }
    // Converts between a setting and the value of its tag or parameter, in both directions.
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

// The board's configuration, open from retrieve() to flush(). If flush() was not called, the destructor
// closes it with the original values.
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

// True while the shell command changes parameters. Their callbacks then do nothing, because the command
// submits all changes together.
inline thread_local bool isInShellCommand = false;

i32 AaProcDumpShellCommand(i32 argc, char** argv);

} // namespace aaprocdump
