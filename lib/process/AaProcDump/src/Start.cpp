// Updates the board's settings at the start and whenever one of the parameters changes.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaProcDump.h"
#include "AaShell.h"
#include "AaTagNames.h"
#include "Config.h"

using namespace aaprocdump;

namespace {

constexpr char commandName[] = "procdump";

void configUpdateFromTags(Config& config)
{
    bool isWhole = true;
    for (int i = 0; i < settingCount; ++i) {
        if (!AaConfigTagIsSet(settings[i].tag))
            continue;
        u32 value = 0;
        if (const u32 result = AaConfigTagGetU32(settings[i].tag, &value)) {
            print.err("%s(): Failed to read \"%s\" tag (ret = %u)!", __func__, settings[i].tag, result);
            isWhole = false;
        } else {
            config[i] = settings[i].convert(value);
        }
    }
    if (isWhole)
        print.dbg("%s(): Config tags has been read successfully!", __func__);
    else
        print.err("%s(): Failed to read config tag configuration!", __func__);
}

// Reads only the process's own table, because this runs in a callback under the R&D locks.
void configUpdateFromRads(Config& config)
{
    SAaConfigRadParamData records[settingCount] = {};
    for (int i = 0; i < settingCount; ++i)
        records[i].tag = u16(settings[i].radKey);
    AaConfigRadGetSelectedRadsData(settings[0].radKey >> 16, records, settingCount);
    for (int i = 0; i < settingCount; ++i)
        if (records[i].setMask & EAaConfigRadParamSetMask_Current)
            config[i] = settings[i].convert(records[i].currentValue);
    print.dbg("%s(): Config rads has been read successfully!", __func__);
}

void radsUpdateFromConfig(const Config& config)
{
    bool isWhole = true;
    for (int i = 0; i < settingCount; ++i) {
        const u32 value = settings[i].convert(config[i]);
        if (const u32 result = AaConfigRadUpdateDefaultValue(settings[i].radKey, value)) {
            print.err("%s(): Failed to set \"%s\" to new %u default value (ret = %u)!", __func__,
                      settings[i].radName, value, result);
            isWhole = false;
        }
    }
    if (isWhole)
        print.dbg("%s(): Config rads has been set successfully!", __func__);
}

void updateConfiguration(bool atStart)
{
    ConfigRepository repository;
    if (!repository.retrieve())
        return;
    if (atStart)
        configUpdateFromTags(repository.getConfig());
    configUpdateFromRads(repository.getConfig());
    if (atStart)
        radsUpdateFromConfig(repository.getConfig());
    repository.flush();
}

void AaProcDumpRadConfigListener(u32, u32)
{
    if (!isInShellCommand)
        updateConfiguration(false);
}

void AaProcDumpShellConfigListener(const char*, const void*, u32)
{
    AaShellAddCommand(commandName, "QOX AaProcDump info", AaProcDumpShellCommand);
    AaConfigTagUnregister(aaTagShellOnline, AaProcDumpShellConfigListener);
}

} // namespace

void AaProcDumpInitCe(void)
{
    updateConfiguration(true);
    for (const Setting& setting : settings)
        AaConfigRadFlagRegister(setting.radKey, AaProcDumpRadConfigListener);
    if (const u32 result = AaConfigTagRegister(aaTagShellOnline, AaProcDumpShellConfigListener))
        print.err("%s: Failed to register AASHELL_SERVICE_ONLINE callback - configRet = %u",
                  "AaProcDumpShellRegisterListener", result);
}

void AaProcDumpUninitCe(void)
{
    AaShellDeleteCommand(commandName);
    for (const Setting& setting : settings)
        AaConfigRadFlagUnregister(setting.radKey, AaProcDumpRadConfigListener);
}
