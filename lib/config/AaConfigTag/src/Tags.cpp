// Private tags: checks the arguments and uses the early table or the store.
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaMem.h"
#include "EarlyTagTable.h"
#include "Print.h"
#include "AaConfigTagInternal.h"
#include "TagStore.h"
#include <cstring>

bool isConfigTagNameValid(const char* name)
{
    return name && name[0] && strnlen(name, AACONFIG_TAG_NAME_SIZE) < AACONFIG_TAG_NAME_SIZE;
}

bool isConfigTagValueValid(const void* value, u32 length)
{
    return value && length >= 1 && length <= AACONFIG_TAG_VALUE_SIZE;
}

bool aaTagTypeIsValid(u32 type)
{
    return type > EAaConfigTagType_Invalid && type <= EAaConfigTagType_Any;
}

EAaConfigRet AaConfigTagSetData(const char* name, const void* value, u32 length, u32 type, u32 isPublic)
{
    return useEarlyTagTbl ? aaEarlyTagTable.set(name, value, length, type, isPublic)
                          : TagStore::instance().set(name, value, length, type, isPublic);
}

EAaConfigRet AaConfigTagSetU32(const char* name, u32 value)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%08x", __func__, name, value);
    return AaConfigTagSetData(name, &value, sizeof value, EAaConfigTagType_U32, 0);
}

EAaConfigRet AaConfigTagSetU16(const char* name, u16 value)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%04x", __func__, name, value);
    return AaConfigTagSetData(name, &value, sizeof value, EAaConfigTagType_U16, 0);
}

EAaConfigRet AaConfigTagSetString(const char* name, const char* value)
{
    const size_t length = value ? strnlen(value, AACONFIG_TAG_VALUE_SIZE) + 1 : 0;
    if (!isConfigTagNameValid(name) || !isConfigTagValueValid(value, u32(length)))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = '%s', length = %u", __func__, name, value, u32(length));
    return AaConfigTagSetData(name, value, u32(length), EAaConfigTagType_String, 0);
}

EAaConfigRet AaConfigTagSet(const char* name, const void* value, u32 length)
{
    if (!isConfigTagNameValid(name) || !isConfigTagValueValid(value, length))
        return EAaConfigRet_InvalidParameter;
    AaConfigTagLogData(__func__, Inf, name, value, length, EAaConfigTagType_Any);
    return AaConfigTagSetData(name, value, length, EAaConfigTagType_Any, 0);
}

EAaConfigRet AaConfigTagSetPointer(const char* name, void* pointer)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = %p", __func__, name, pointer);
    return AaConfigTagSetData(name, &pointer, sizeof pointer, EAaConfigTagType_Any, 0);
}

EAaConfigRet AaConfigTagDelete(const char* name)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    return useEarlyTagTbl ? aaEarlyTagTable.remove(name) : TagStore::instance().remove(name);
}

static EAaConfigRet typeMismatch(const char* function, const char* name, u32 requested, u32 stored)
{
    print.err("%s: type mismatch: name = '%s', requested type = %d, stored type = %d", function, name,
              requested, stored);
    return EAaConfigRet_TypeMismatch;
}

static EAaConfigRet noValue(const char* function, const char* name)
{
    print.dbg("%s: name = '%s', tag not set", function, name);
    return EAaConfigRet_NoValue;
}

static EarlyTag* findEarly(const char* function, const char* name)
{
    EarlyTag* tag = aaEarlyTagTable.find(name);
    if (!tag)
        print.inf("%s: tag '%s' not found in earlyTagTable", function, name);
    return tag;
}

static EAaConfigRet getSized(const char* function, const char* name, void* value, u32 size, u32 type)
{
    if (!isConfigTagNameValid(name) || !value)
        return EAaConfigRet_InvalidParameter;
    if (useEarlyTagTbl) {
        const EarlyTag* tag = findEarly(function, name);
        if (!tag)
            return EAaConfigRet_NotFound;
        if (tag->length == 0)
            return noValue(function, name);
        if (tag->type != type && tag->type != EAaConfigTagType_Any)
            return typeMismatch(function, name, type, tag->type);
        if (tag->length != size)
            return EAaConfigRet_LengthMismatch;
        std::memcpy(value, tag->value, size);
        return EAaConfigRet_Ok;
    }
    u32 stored = 0;
    const EAaConfigRet result = TagStore::instance().getSized(name, value, size, type, stored);
    if (result == EAaConfigRet_Ok && AaConfigRadGetValue(print.featureId))
        AaConfigTagLogData(function, Dbg, name, value, size, stored);
    if (result == EAaConfigRet_NoValue)
        return noValue(function, name);
    if (result == EAaConfigRet_TypeMismatch)
        return typeMismatch(function, name, type, stored);
    return result;
}

EAaConfigRet AaConfigTagGetU32(const char* name, u32* value)
{
    return getSized(__func__, name, value, sizeof *value, EAaConfigTagType_U32);
}

EAaConfigRet AaConfigTagGetU16(const char* name, u16* value)
{
    const EAaConfigRet result = getSized(__func__, name, value, sizeof *value, EAaConfigTagType_U16);
    if (result == EAaConfigRet_Ok)
        print.dbg("%s: '%s' *tagValue=0x%04x, *value=0x%04x", __func__, name, *value, *value);
    return result;
}

// Returns a new buffer with the bytes and a NUL after them.
static EAaConfigRet copyOut(const void* bytes, u32 size, void** value, u32* length)
{
    auto* copy = static_cast<u8*>(AaMemAlloc(0, size + 1));
    if (!copy)
        return EAaConfigRet_NoMemory;
    std::memcpy(copy, bytes, size);
    copy[size] = 0;
    *value = copy;
    *length = size;
    return EAaConfigRet_Ok;
}

static EAaConfigRet getCopy(const char* function, const char* name, void** value, u32* length, u32 type)
{
    if (!isConfigTagNameValid(name) || !value || !length)
        return EAaConfigRet_InvalidParameter;
    if (useEarlyTagTbl) {
        EarlyTag* tag = findEarly(function, name);
        if (!tag)
            return EAaConfigRet_NotFound;
        if (tag->length == 0)
            return noValue(function, name);
        if (tag->type != type && tag->type != EAaConfigTagType_Any && type != EAaConfigTagType_Any)
            return typeMismatch(function, name, type, tag->type);
        *value = tag->value; // pooled memory does not exist yet, so the caller must not release this
        *length = tag->length;
        return EAaConfigRet_Ok;
    }
    TagValue stored;
    if (const EAaConfigRet result = TagStore::instance().get(name, stored))
        return result;
    if (stored.length == 0)
        return noValue(function, name);
    AaConfigTagLogData(function, Dbg, name, stored.bytes, stored.length, stored.type);
    if (stored.type != type && stored.type != EAaConfigTagType_Any && type != EAaConfigTagType_Any)
        return typeMismatch(function, name, type, stored.type);
    return copyOut(stored.bytes, stored.length, value, length);
}

EAaConfigRet AaConfigTagGetString(const char* name, void** value, u32* length)
{
    return getCopy(__func__, name, value, length, EAaConfigTagType_String);
}

EAaConfigRet AaConfigTagGet(const char* name, void** value, u32* length)
{
    return getCopy(__func__, name, value, length, EAaConfigTagType_Any);
}

EAaConfigRet AaConfigTagGetDefault(const char* name, void** value, u32* length, const void* defaultValue,
                                   u32 defaultLength)
{
    if (!isConfigTagNameValid(name) || !value || !length ||
        !isConfigTagValueValid(defaultValue, defaultLength))
        return EAaConfigRet_InvalidParameter;
    TagValue stored;
    if (!useEarlyTagTbl && TagStore::instance().get(name, stored) == EAaConfigRet_Ok && stored.length)
        return copyOut(stored.bytes, stored.length, value, length);
    if (useEarlyTagTbl && AaConfigTagIsSet(name))
        return AaConfigTagGet(name, value, length);
    if (AaConfigTagSet(name, defaultValue, defaultLength))
        return EAaConfigRet_NoMemory;
    return useEarlyTagTbl ? AaConfigTagGet(name, value, length)
                          : copyOut(defaultValue, defaultLength, value, length);
}

u32 AaConfigTagIsSet(const char* name)
{
    if (!isConfigTagNameValid(name))
        return 0;
    if (!useEarlyTagTbl)
        return TagStore::instance().isSet(name);
    const EarlyTag* tag = aaEarlyTagTable.find(name);
    return tag && tag->length;
}

static EAaConfigRet observe(const char* name, TAaConfigTagObserver observer, TagStore::Kind kind)
{
    return useEarlyTagTbl ? aaEarlyTagTable.observe(name, observer, kind)
                          : TagStore::instance().observe(name, observer, kind);
}

EAaConfigRet AaConfigTagRegister(const char* name, TAaConfigTagObserver observer)
{
    if (!isConfigTagNameValid(name) || !observer)
        return EAaConfigRet_InvalidParameter;
    return observe(name, observer, TagStore::Kind::Permanent);
}

EAaConfigRet AaConfigTagRegisterOneShot(const char* name, TAaConfigTagObserver observer)
{
    if (!name || !observer) {
        print.err("%s: Invalid parameter detected: name = %p, callback = %p", __func__, name,
                  reinterpret_cast<void*>(observer));
        return EAaConfigRet_InvalidParameter;
    }
    if (!isConfigTagNameValid(name)) {
        print.err("%s: Invalid tag name length detected: %zu", __func__, std::strlen(name));
        return EAaConfigRet_InvalidParameter;
    }
    print.dbg("%s: Called with following arguments - name: %s, callback: %p", __func__, name,
              reinterpret_cast<void*>(observer));
    const EAaConfigRet result = observe(name, observer, TagStore::Kind::OneShot);
    if (result)
        print.err("%s: Registration of observer %p for tag %s has failed with status %d", __func__,
                  reinterpret_cast<void*>(observer), name, result);
    return result;
}

EAaConfigRet AaConfigTagUnregister(const char* name, TAaConfigTagObserver observer)
{
    if (!isConfigTagNameValid(name) || !observer)
        return EAaConfigRet_InvalidParameter;
    return useEarlyTagTbl ? aaEarlyTagTable.unobserve(name, observer)
                          : TagStore::instance().unobserve(name, observer);
}
