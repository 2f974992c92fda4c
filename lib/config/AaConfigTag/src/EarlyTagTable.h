// Tags while pooled memory does not exist yet: a fixed table in static memory, used only by the start-up
// thread. Its content is moved into the store later.
#pragma once
#include "AaConfigTag.h"
#include "TagStore.h"
#include <array>

struct EarlyTag {
    struct Observer {
        TAaConfigTagObserver callback; // NULL if free
        TagStore::Kind kind;
    };
    char name[AACONFIG_TAG_NAME_SIZE]; // empty if free
    u32 length;
    u8 value[AACONFIG_TAG_VALUE_SIZE];
    u32 type;
    u32 isPublic;
    std::array<Observer, 5> observers;
};

class EarlyTagTable {
public:
    void clear();
    EAaConfigRet set(const char* name, const void* value, u32 length, u32 type, u32 isPublic);
    EAaConfigRet remove(const char* name);
    EAaConfigRet observe(const char* name, TAaConfigTagObserver callback, TagStore::Kind kind);
    EAaConfigRet unobserve(const char* name, TAaConfigTagObserver callback);
    EarlyTag* find(const char* name);
    const std::array<EarlyTag, 256>& tags() const { return tags_; }

private:
    EarlyTag* findOrAdd(const char* name);

    std::array<EarlyTag, 256> tags_;
};

extern EarlyTagTable aaEarlyTagTable;
extern bool useEarlyTagTbl;
