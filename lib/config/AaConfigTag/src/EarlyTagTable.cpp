#include "EarlyTagTable.h"
#include "Print.h"
#include <cstdio>
#include <cstring>

constinit EarlyTagTable aaEarlyTagTable{};
constinit bool useEarlyTagTbl = false;

void EarlyTagTable::clear()
{
    std::memset(static_cast<void*>(tags_.data()), 0, sizeof tags_);
}

EarlyTag* EarlyTagTable::find(const char* name)
{
    for (EarlyTag& tag : tags_)
        if (std::strcmp(tag.name, name) == 0)
            return &tag;
    return nullptr;
}

EarlyTag* EarlyTagTable::findOrAdd(const char* name)
{
    EarlyTag* tag = find(name);
    if (!tag && (tag = find("")))
        std::strcpy(tag->name, name);
    return tag;
}

EAaConfigRet EarlyTagTable::set(const char* name, const void* value, u32 length, u32 type, u32 isPublic)
{
    EarlyTag* tag = findOrAdd(name);
    if (!tag) {
        std::printf("ERR/QOX/AaConfigTagSet: Early Config Table is full, tag '%s' cannot be stored !!!\n",
                    name);
        return EAaConfigRet_Failure;
    }
    u8 bytes[sizeof tag->value] = {}; // copied first, because value may point into the tag
    std::memcpy(bytes, value, length);
    std::memcpy(tag->value, bytes, sizeof bytes);
    tag->length = length;
    tag->type = type;
    tag->isPublic = isPublic;
    return EAaConfigRet_Ok;
}

EAaConfigRet EarlyTagTable::remove(const char* name)
{
    EarlyTag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    std::memset(tag->value, 0, sizeof tag->value);
    tag->length = tag->type = tag->isPublic = 0;
    return EAaConfigRet_Ok;
}

EAaConfigRet EarlyTagTable::observe(const char* name, TAaConfigTagObserver callback, TagStore::Kind kind)
{
    constexpr const char* function = "AaConfigTagAddObserverToEarlyTagTable";
    print.inf("%s:  Add '%s' tag observer to early table", function, name);
    EarlyTag* tag = findOrAdd(name);
    if (!tag) {
        print.wrn("%s: Early Config Table is full, tag '%s' cannot be registered !!!", function, name);
        return EAaConfigRet_NoMemory;
    }
    for (EarlyTag::Observer& observer : tag->observers)
        if (!observer.callback) {
            observer = {callback, kind};
            return EAaConfigRet_Ok;
        }
    print.wrn("%s: No empty field for observer, tag '%s' cannot be registered !!!", function, name);
    return EAaConfigRet_NoMemory;
}

EAaConfigRet EarlyTagTable::unobserve(const char* name, TAaConfigTagObserver callback)
{
    EarlyTag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    for (EarlyTag::Observer& observer : tag->observers)
        if (observer.callback == callback) {
            observer = {};
            return EAaConfigRet_Ok;
        }
    return EAaConfigRet_NotRegistered;
}
