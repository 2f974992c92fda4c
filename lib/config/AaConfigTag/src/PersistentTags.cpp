// Sets a persistent tag: first the public tag, then the file. Values that could not be read back from the
// file are refused before both.
#include "Print.h"
#include "AaConfigTagInternal.h"
#include "TagFile.h"
#include <cstring>

EAaConfigRet AaConfigTagPersistentSetU16(const char* name, u16 value)
{
    if (!isConfigTagNameValid(name) || !aaTagNameCanBeWritten(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%04x", __func__, name, value);
    const EAaConfigRet result = AaConfigTagPublicSetU16(name, value);
    return result ? result : setConfigTagPersistent(name, &value, EAaConfigTagType_U16);
}

EAaConfigRet AaConfigTagPersistentSetU32(const char* name, u32 value)
{
    if (!isConfigTagNameValid(name) || !aaTagNameCanBeWritten(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%08x", __func__, name, value);
    const EAaConfigRet result = AaConfigTagPublicSetU32(name, value);
    return result ? result : setConfigTagPersistent(name, &value, EAaConfigTagType_U32);
}

EAaConfigRet AaConfigTagPersistentSetString(const char* name, const char* value)
{
    const size_t length = value ? strnlen(value, AACONFIG_TAG_VALUE_SIZE) + 1 : 0;
    if (!isConfigTagNameValid(name) || !isConfigTagValueValid(value, u32(length)) ||
        !aaTagNameCanBeWritten(name) || !aaTagTextCanBeWritten(value))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = '%s', length=%u", __func__, name, value, u32(length));
    const EAaConfigRet result = AaConfigTagPublicSetString(name, value, u32(length));
    return result ? result : setConfigTagPersistent(name, value, EAaConfigTagType_String);
}

EAaConfigRet AaConfigTagPersistentDelete(const char* name)
{
    const EAaConfigRet result = AaConfigTagPublicDelete(name);
    return result ? result : deleteConfigTagPersistent(name);
}
