// The command "procdump". It checks all options first, and then performs them, so a wrong option makes the
// whole command fail without effect.
#include "AaConfigRad.h"
#include "AaGuards.h"
#include "AaOptions.h"
#include "AaShellLines.h"
#include "Config.h"
#include <charconv>
#include <cstring>

namespace aaprocdump {
namespace {

constexpr char archiveEnding[] = ".xz";

struct Option {
    char letter;
    const char* value;
};

void help(const char* command)
{
    aaShellUsage(
        command, "QOX AaProcDumpShellPrint Service Command",
        {"    %s [option]", "", "    -h             This help message",
         "    -m SIZE        Sets memory budget for procdump service (kB).",
         "    -e DELAY       Sets initial delay (seconds).",
         "    -i INTERVAL    Sets periodic procdump interval (seconds).",
         "    -s 0|1         Disables/enables procdump at snapshot.",
         "    -u 0|1         Disables/enables procdump at shutdown.",
         "    -f 0|1         Disables/enables full content of procdump.", "",
         "    -c             Print configuration information.",
         "    -d [FILE]      Trigger procdumping to the xz archive.",
         "                   If absolute file path is not provided, used default location (/var/log).", ""});
}

// Returns nothing if the command is refused.
std::optional<std::vector<Option>> parse(i32 argc, char** argv)
{
    if (argc < 2 || argv[1][0] != '-') {
        if (argc < 2)
            help(argv[0]);
        else
            aaShellLine("Please start option with \"-\", e.g \"procdump -c\".");
        return {};
    }
    std::vector<Option> all;
    AaOptions options(argc, argv, ":hcm:e:i:s:u:f:d::");
    for (int letter; (letter = options.next()) != -1;) {
        const char* value = options.argument ? options.argument : options.following();
        if (letter == '?')
            aaShellLine("\"%c\" invalid option. Type \"procdump -h\" to show help.", options.option);
        else if (letter == ':')
            aaShellLine(
                "You have forgotten to add argument for \"%c\" option. Type \"procdump -h\" to show help.",
                options.option);
        else if (letter == 'c' && value)
            aaShellLine("You have provided \"%s\" value for non parameter \"c\" option. Type \"procdump -h\" "
                        "to show help.",
                        value);
        else if (letter == 'd' && value &&
                 (value[0] != '/' || !std::string_view(value).ends_with(archiveEnding)))
            aaShellLine("Provided path \"%s\" is invalid. Please type absolute path to the archive (starting "
                        "with '/', ending on \"%s\").",
                        value, archiveEnding);
        else {
            all.push_back({char(letter), value});
            continue;
        }
        return {};
    }
    return all;
}

void show(const Config& config)
{
    const auto state = [&](SettingIndex index) { return config[index] ? "ON" : "OFF"; };
    aaShellLine("QOX AaProcDump Configuration");
    aaShellLine("-----------------------------------");
    aaShellLine("Memory budget: %u kilobytes", config[memoryBudget]);
    aaShellLine("Initial delay: %u seconds", config[initialDelay]);
    aaShellLine("Periodic interval: %u seconds", config[periodicInterval]);
    aaShellLine();
    aaShellLine("Procdumping:");
    aaShellLine("      At shutdown:  %s", state(atShutdownEnable));
    aaShellLine("      At snapshot:  %s", state(atSnapshotEnable));
    aaShellLine("      Full content: %s", state(fullContentEnable));
    aaShellLine();
}

void dump(const char* path)
{
    char chosen[256] = "";
    const u32 result = AaPEXO_procdump_startDumping(path, chosen, sizeof chosen);
    if (path && result)
        aaShellLine("Procdump has not been taken (retVal=%u). Your path: \"%s\".", result, path);
    else if (path)
        aaShellLine("Procdump has been taken. The location of file: \"%s\".", path);
    else if (result)
        aaShellLine("Procdump has not been taken (retVal=%u).", result);
    else
        aaShellLine("Procdump has been taken. The default location of file has been used: \"%s\".", chosen);
}

void confirm(SettingIndex index, u32 value)
{
    const char* state = value ? "enabled" : "disabled";
    switch (index) {
    case memoryBudget:
        return aaShellLine("Memory budget will be set to %u kilobytes.", value);
    case initialDelay:
        return aaShellLine("Initial delay will be set to %u seconds.", value);
    case periodicInterval:
        return aaShellLine("Periodic interval will be set to %u seconds.", value);
    case atShutdownEnable:
        return aaShellLine("Procdumping will be %s at shutdown.", state);
    case atSnapshotEnable:
        return aaShellLine("Procdumping will be %s at snapshot.", state);
    default:
        return aaShellLine("Procdumps will %shave full content.", value ? "" : "not ");
    }
}

void change(Config& config, Option option)
{
    const auto index = SettingIndex(std::string_view("meiusf").find(option.letter)); // in the settings' order
    const Setting& setting = settings[index];
    const bool isSwitch = index >= atShutdownEnable;
    const char* end = option.value + strlen(option.value);
    u32 value = 0;
    const auto [rest, error] = std::from_chars(option.value, end, value);
    if (error != std::errc() || rest != end || (isSwitch && value > 1))
        return aaShellLine("Unsupported value for \"%c\" option. You typed \"%s\". Allowed is %s.",
                           option.letter, option.value, isSwitch ? "0 or 1" : "number");

    isInShellCommand = true;
    const u32 result = AaConfigRadSetValue(setting.radKey, setting.convert(value));
    isInShellCommand = false;
    if (result) {
        aaShellLine("ERR: Failed to set 0x%x flag (ret = %u)!", setting.radKey, result);
        return print.err("%s(): Failed to set 0x%x flag (ret = %u)!", __func__, setting.radKey, result);
    }
    config[index] = value;
    confirm(index, value);
}

} // namespace

i32 AaProcDumpShellCommand(i32 argc, char** argv)
{
    const auto options = parse(argc, argv);
    if (!options)
        return 1;
    static std::mutex aaProcDumpShellCommandMutex;
    const AaMutexLock lock(aaProcDumpShellCommandMutex);
    ConfigRepository repository;
    if (!repository.retrieve()) {
        aaShellLine("ERR: Problem with getting configuration from kernel.");
        return -1;
    }
    for (const Option& option : *options) {
        if (option.letter == 'h')
            help(argv[0]);
        else if (option.letter == 'c')
            show(repository.getConfig());
        else if (option.letter == 'd')
            dump(option.value);
        else
            change(repository.getConfig(), option);
    }
    if (repository.flush())
        return 0;
    aaShellLine("Failed, configuration has not been flushed.");
    return -1;
}

} // namespace aaprocdump
