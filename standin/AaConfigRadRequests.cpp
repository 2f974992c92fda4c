// Without an R&D master: a system-wide value is set in this process, everything else is told as "no master
// known".
#include "AaConfigRadFiles.h"
#include <initializer_list>

#define WEAK __attribute__((weak))

WEAK EAaConfigRet AaConfigRadSetMasterValue(u32 tag, u32 value)
{
    return AaConfigRadSetValue(tag, value);
}
WEAK EAaConfigRet AaConfigRadSetGlobalValues(u32, u32, u32, SAaConfigRadParams*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadSetLocalValues(u32, u32, u16*, u32, u32, SAaConfigRadParams*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreGlobalDefaults(u32, u32, u32, u32*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreLocalDefaults(u32, u32, u16*, u32, u32, u32*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreDomainGlobalDefaults(u32, u32)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreDomainLocalDefaults(u32, u32, u32, u16*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreAllDomainsGlobalDefaults(u32)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadRestoreAllDomainsLocalDefaults(u32, u32, u16*)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadGetGlobalValues(u32, u32*, SAaConfigRadParamData**)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadGetLocalValues(u32 domain, u32, u32* count, SAaConfigRadParamData** params)
{
    if (!count || !*count || !params || !*params)
        return EAaConfigRet_Failure;
    for (u32 i = 0; i < *count; ++i)
        (*params)[i] = {(*params)[i].tag, 0, 0, 0, 0, 0};
    AaConfigRadGetSelectedRadsData(domain, *params, *count);
    for (u32 settingType : {EAaConfigRadSettingType_Persistent, EAaConfigRadSettingType_PersistentOneReset})
        aaConfigRadReadConfigurationFileData(settingType, EAaConfigRadStorage_Local, domain, *params, *count);
    return EAaConfigRet_Ok;
}
WEAK EAaConfigRet AaConfigRadGetGlobalNonDefaults(u32, u32*, SAaConfigRadParamData**)
{
    return EAaConfigRet_Failure;
}
WEAK EAaConfigRet AaConfigRadGetLocalNonDefaults(u32, u32, u32*, SAaConfigRadParamData**)
{
    return EAaConfigRet_Failure;
}
