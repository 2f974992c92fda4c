// Selects the file for each kind of value, and reads values from it.
#include "AaConfig.h"
#include "AaConfigRadFiles.h"
#include "AaConfigRadInternal.h"
#include "AaConfigTag.h"
#include "AaStartupMode.h"
#include "AaTagNames.h"
#include "Print.h"
#include "AaConfigRadFileText.h"

u32 (*aaConfigRadHasWriteAccesToFileSystem)(void) = AaConfigRadHasWriteAccesToFileSystem;
u32 (*aaConfigRadReadConfigurationFileData)(u32, u32, u32, SAaConfigRadParamData*,
                                            u32) = AaConfigRadReadConfigurationFileData;

char* AaConfigRadSelectConfigFile(u32 settingType, u32 storageType)
{
    const bool isOneShot = settingType == EAaConfigRadSettingType_PersistentOneReset;
    if (!isOneShot && settingType != EAaConfigRadSettingType_Persistent) {
        print.err("%s: Wrong setting type %d", __func__, settingType);
        return nullptr;
    }
    if (storageType > EAaConfigRadStorage_Local) {
        print.err("%s: Wrong storage type %d", __func__, storageType);
        return nullptr;
    }
    const bool isLocal = storageType == EAaConfigRadStorage_Local;
    char* path = isLocal ? (isOneShot ? localOneConfFilePath : localConfFilePath)
                         : (isOneShot ? oneConfFilePath : confFilePath);
    if (path && path[0])
        return path;
    print.inf("%s: Configuration file path for swconfig%s%s.txt not set", __func__, isLocal ? "_local" : "",
              isOneShot ? "_oneshot" : "");
    return nullptr;
}

u32 AaConfigRadHasWriteAccesToFileSystem(void)
{
    u32 readOnly = 0;
    AaConfigTagGetU32(aaTagFsPersistentReadOnly, &readOnly);
    return readOnly == 0;
}

u32 AaConfigRadReadConfigurationFileData(u32 settingType, u32 storageType, u32 domain,
                                         SAaConfigRadParamData* records, u32 count)
{
    const bool isOneShot = settingType == EAaConfigRadSettingType_PersistentOneReset;
    if (!isOneShot && settingType != EAaConfigRadSettingType_Persistent)
        return EAaConfigRet_InvalidParameter;
    if (!records || count == 0)
        return EAaConfigRet_Ok;
    const char* path = AaConfigRadSelectConfigFile(settingType, storageType);
    RadFile file(path);
    while (file.next())
        for (u32 i = 0; file.isParameter() && file.domain() == domain && i < count; ++i) {
            if (records[i].tag != file.index())
                continue;
            (isOneShot ? records[i].oneResetValue : records[i].persistentValue) = file.value();
            records[i].setMask |=
                isOneShot ? EAaConfigRadParamSetMask_OneReset : EAaConfigRadParamSetMask_Persistent;
        }
    return EAaConfigRet_Ok;
}

void AaConfigRadReadConfigurationFile(const char* path, u32 toMaster)
{
    RadFile file(path);
    if (!file.isOpen())
        return;
    print.inf("%s: Parsing R&D parameter file %s, ce = %d", __func__, path,
              AaStartupGetStartupMode() == EAaStartupMode_Ce);
    while (file.next()) {
        if (!file.isParameter())
            continue;
        const u32 key = file.key();
        print.inf("%s: [0x%X] (%u) = [0x%X] (%u)", __func__, key, key, file.value(), file.value());
        if (toMaster)
            AaConfigRadSetMasterValue(key, file.value());
        else
            aaConfigRadSetFileValue(key, file.value(), path == confFilePath);
    }
    aaConfigRadFileWasRead();
}
