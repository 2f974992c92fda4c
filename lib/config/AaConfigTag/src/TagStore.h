// The tags of this process.
//
// Two locks guard them. The tag lock (AaConfigTagLock.h) is held by everybody who changes anything, and while
// observers run. The short store lock lies inside it and covers the change of the index and of the values
// alone, never an allocation; readers take only this one. So whoever holds the tag lock reads without the
// store lock, and a reader never waits for an observer.
//
// Observers may unregister themselves or others, delete their tag and set it again: records and tags that a
// walk may still touch are only marked, and go when the outermost walk of the tag ends.
#pragma once
#include "AaConfigTag.h"
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

struct TagValue {
    u32 length = 0;
    u32 type = EAaConfigTagType_Any;
    u32 isPublic = 0;
    u8 bytes[AACONFIG_TAG_VALUE_SIZE + 1]; // a NUL follows the value
};

class TagStore {
public:
    enum class Kind : u32 { Permanent = 0, OneShot = 1 };

    static TagStore& instance();

    EAaConfigRet set(const char* name, const void* value, u32 length, u32 type, u32 isPublic);
    EAaConfigRet remove(const char* name);
    EAaConfigRet observe(const char* name, TAaConfigTagObserver callback, Kind kind);
    EAaConfigRet unobserve(const char* name, TAaConfigTagObserver callback);

    // EAaConfigRet_Ok also for a tag without value (length 0).
    EAaConfigRet get(const char* name, TagValue& value) const;
    // The fast road of the typed reads: the value is copied only when it has exactly this size.
    EAaConfigRet getSized(const char* name, void* value, u32 size, u32 type, u32& storedType) const;
    bool isSet(const char* name) const;

    // Around fork: no child begins in the middle of a change.
    void lock() { lock_.lock(); }
    void unlock() { lock_.unlock(); }

    // Calls f(name, type, isPublic, value) for every tag in the order of names, under the tag lock.
    template <class F>
    void forEach(F&& f) const;

private:
    struct Observer {
        TAaConfigTagObserver callback;
        Kind kind;
        enum class State { New, Live, Dead } state;
    };
    struct Tag {
        explicit Tag(std::string_view tagName) : name(tagName), hash(std::hash<std::string_view>{}(tagName))
        {
        }
        const std::string name;
        const size_t hash;
        Tag* next = nullptr; // in its bucket
        std::string value;
        u32 type = EAaConfigTagType_Any;
        u32 isPublic = 0;
        std::vector<Observer> observers; // in the order of registration
        u32 pins = 0;                    // walks under way
        bool deleted = false;
    };
    class Pin;

    Tag* find(const char* name) const;
    Tag* create(const char* name, std::string&& value, u32 type, u32 isPublic);
    Tag* findOrCreate(const char* name); // NULL after a print
    void unlink(const Tag* tag);
    void release(Tag* tag);
    std::vector<const Tag*> sorted() const;

    mutable std::mutex lock_;
    std::vector<Tag*> buckets_{std::vector<Tag*>(256)}; // a power of two
    size_t count_ = 0;
};

#include "AaConfigTagLock.h"

template <class F>
void TagStore::forEach(F&& f) const
{
    AaConfigTagLock lock;
    for (const Tag* tag : sorted())
        f(tag->name.c_str(), tag->type, tag->isPublic, tag->value);
}
