// The tags of this process.
//
// Two locks protect them. The tag lock (AaConfigTagLock.h) is held during every change and while observers
// run. Inside it, the short store lock is held while the index and the values change, but never during an
// allocation. Readers take only the store lock, so they never wait for an observer; with the tag lock held,
// no store lock is needed for reading.
//
// Observers may unregister themselves and others, and may delete their tag and set it again. Observers and
// tags that are still in use are therefore only marked, and removed when the outermost notification of the
// tag ends.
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

    // Also returns EAaConfigRet_Ok for a tag without value (length 0).
    EAaConfigRet get(const char* name, TagValue& value) const;
    // Fast function for the typed reads: copies the value only if it has exactly this size.
    EAaConfigRet getSized(const char* name, void* value, u32 size, u32 type, u32& storedType) const;
    bool isSet(const char* name) const;

    // Called around fork, so that no child starts with a half-finished change.
    void lock() { lock_.lock(); }
    void unlock() { lock_.unlock(); }

    // Calls f(name, type, isPublic, value) for all tags, sorted by name. Call with the tag lock held.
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
        Tag* next = nullptr; // next tag in the same bucket
        std::string value;
        u32 type = EAaConfigTagType_Any;
        u32 isPublic = 0;
        std::vector<Observer> observers; // in the order of registration
        u32 pins = 0;                    // number of running notifications
        bool deleted = false;
    };
    class Pin;

    Tag* find(const char* name) const;
    Tag* create(const char* name, std::string&& value, u32 type, u32 isPublic);
    Tag* findOrCreate(const char* name); // on failure prints an error and returns NULL
    void unlink(const Tag* tag);
    void release(Tag* tag);
    std::vector<const Tag*> sorted() const;

    mutable std::mutex lock_;
    std::vector<Tag*> buckets_{std::vector<Tag*>(256)}; // the size is a power of two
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
