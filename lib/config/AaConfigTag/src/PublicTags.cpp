// The calls for public tags. The tag thread sends the changes to the other processes.
#include "AaConfigTagLock.h"
#include "AaWire.h"
#include "EarlyTagTable.h"
#include "Print.h"
#include "AaConfigTagInternal.h"
#include <atomic>
#include <cstring>
#include <new>

namespace {

std::atomic<const AaTagPublisher*> publisher{nullptr};

u32 publisherCpid()
{
    const AaTagPublisher* const known = publisher;
    return known ? known->cpid : 0;
}

void paceCaller()
{
    if (const AaTagPublisher* const known = publisher)
        known->pace();
}

EAaConfigRet setPublic(const char* name, const void* value, u32 length, u32 type)
try {
    if (useEarlyTagTbl)
        return AaConfigTagSetData(name, value, length, type, 1);
    paceCaller();
    AaConfigTagLock lock;
    if (const AaTagPublisher* const known = publisher; known && !known->set(name, value, length, type))
        return EAaConfigRet_SendFailed;
    return AaConfigTagSetData(name, value, length, type, 1);
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

} // namespace

void aaTagPublishThrough(const AaTagPublisher* next)
{
    publisher = next;
}

std::vector<SAaConfigTagData> aaTagPublicTags()
{
    std::vector<SAaConfigTagData> tags;
    TagStore::instance().forEach([&](const char* name, u32 type, u32 isPublic, const std::string& value) {
        if (!isPublic || value.empty())
            return;
        SAaConfigTagData& tag = tags.emplace_back(SAaConfigTagData{{}, type, u32(value.size())});
        std::strcpy(tag.name, name);
        std::memcpy(tag.value, value.data(), value.size());
    });
    return tags;
}

bool aaTagPublicTag(const char* name, SAaConfigTagData& tag)
{
    TagValue stored;
    if (TagStore::instance().get(name, stored) != EAaConfigRet_Ok || !stored.isPublic || !stored.length)
        return false;
    tag = {{}, stored.type, stored.length};
    aaCopyText(tag.name, name);
    std::memcpy(tag.value, stored.bytes, stored.length);
    return true;
}

EAaConfigRet AaConfigTagPublicSetU32(const char* name, u32 value)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%08x, cpId = 0x%04x", __func__, name, value, publisherCpid());
    return setPublic(name, &value, sizeof value, EAaConfigTagType_U32);
}

EAaConfigRet AaConfigTagPublicSetU16(const char* name, u16 value)
{
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = 0x%04x, cpId = 0x%04x", __func__, name, value, publisherCpid());
    return setPublic(name, &value, sizeof value, EAaConfigTagType_U16);
}

EAaConfigRet AaConfigTagPublicSetString(const char* name, const char* value, u32 length)
{
    if (!isConfigTagNameValid(name) || !isConfigTagValueValid(value, length))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = '%s', value = '%.*s', length = %u, cpId = 0x%04x", __func__, name, int(length),
              value, length, publisherCpid());
    return setPublic(name, value, length, EAaConfigTagType_String);
}

EAaConfigRet AaConfigTagPublicSet(const char* name, const void* value, u32 length)
{
    if (!isConfigTagNameValid(name) || !isConfigTagValueValid(value, length))
        return EAaConfigRet_InvalidParameter;
    AaConfigTagLogData(__func__, Inf, name, value, length, EAaConfigTagType_Any);
    return setPublic(name, value, length, EAaConfigTagType_Any);
}

EAaConfigRet AaConfigTagPublicDelete(const char* name)
try {
    if (!isConfigTagNameValid(name))
        return EAaConfigRet_InvalidParameter;
    print.inf("%s: name = %s, cpId = 0x%04x", __func__, name, publisherCpid());
    if (useEarlyTagTbl)
        return AaConfigTagDelete(name);
    paceCaller();
    AaConfigTagLock lock;
    const AaTagPublisher* const known = publisher;
    if (!known)
        return AaConfigTagDelete(name);
    return known->remove(name) ? EAaConfigRet_Ok : EAaConfigRet_SendFailed;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}
