#include "TagStore.h"
#include "Print.h"
#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <utility>

TagStore& TagStore::instance()
{
    static TagStore* const store = new TagStore; // never destroyed, because EUs run until the process ends
    return *store;
}

// Keeps a tag and its list of observers in memory while observers are called.
class TagStore::Pin {
public:
    Pin(TagStore& store, Tag* tag) : store_(store), tag_(tag) { ++tag_->pins; }
    ~Pin()
    {
        if (--tag_->pins == 0)
            store_.release(tag_);
    }
    Pin(const Pin&) = delete;
    Pin& operator=(const Pin&) = delete;

private:
    TagStore& store_;
    Tag* tag_;
};

void TagStore::release(Tag* tag)
{
    if (tag->deleted)
        delete tag;
    else
        std::erase_if(tag->observers, [](const Observer& o) { return o.state == Observer::State::Dead; });
}

TagStore::Tag* TagStore::find(const char* name) const
{
    const std::string_view key(name);
    const size_t hash = std::hash<std::string_view>{}(key);
    Tag* tag = buckets_[hash & (buckets_.size() - 1)];
    while (tag && (tag->hash != hash || tag->name != key))
        tag = tag->next;
    return tag;
}

TagStore::Tag* TagStore::create(const char* name, std::string&& value, u32 type, u32 isPublic)
{
    auto tag = std::make_unique<Tag>(name);
    tag->value = std::move(value);
    tag->type = type;
    tag->isPublic = isPublic;
    std::vector<Tag*> larger(count_ < buckets_.size() ? 0 : 2 * buckets_.size());

    std::lock_guard guard(lock_);
    auto link = [](std::vector<Tag*>& buckets, Tag* entry) {
        Tag*& first = buckets[entry->hash & (buckets.size() - 1)];
        entry->next = first;
        first = entry;
    };
    if (!larger.empty()) {
        buckets_.swap(larger);
        for (Tag* entry : larger)
            while (entry)
                link(buckets_, std::exchange(entry, entry->next));
    }
    link(buckets_, tag.get());
    ++count_;
    return tag.release();
}

void TagStore::unlink(const Tag* tag)
{
    std::lock_guard guard(lock_);
    Tag** place = &buckets_[tag->hash & (buckets_.size() - 1)];
    while (*place != tag)
        place = &(*place)->next;
    *place = tag->next;
    --count_;
}

EAaConfigRet TagStore::set(const char* name, const void* value, u32 length, u32 type, u32 isPublic)
try {
    std::string next(static_cast<const char*>(value), length);
    AaConfigTagLock lock;
    Tag* tag = find(name);
    if (!tag) {
        create(name, std::move(next), type, isPublic);
        return EAaConfigRet_Ok;
    }
    {
        std::lock_guard guard(lock_);
        tag->value.swap(next);
        tag->type = type;
        tag->isPublic = isPublic;
    }
    if (tag->observers.empty())
        return EAaConfigRet_Ok;

    Pin pin(*this, tag);
    // Observers that are added meanwhile are called from the next set on.
    for (size_t i = 0, count = tag->observers.size(); i < count && !tag->deleted; ++i) {
        if (tag->observers[i].state != Observer::State::Live)
            continue;
        if (tag->observers[i].kind == Kind::OneShot)
            tag->observers[i].state = Observer::State::Dead;
        const TAaConfigTagObserver callback = tag->observers[i].callback;
        AaConfigTagLogData("UpdateOldTag", Dbg, tag->name.c_str(), value, length, type);
        callback(tag->name.c_str(), value, length);
    }
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    return EAaConfigRet_NoMemory;
}

EAaConfigRet TagStore::remove(const char* name)
{
    AaConfigTagLock lock;
    Tag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    unlink(tag);
    tag->deleted = true;
    if (tag->pins == 0)
        delete tag;
    return EAaConfigRet_Ok;
}

TagStore::Tag* TagStore::findOrCreate(const char* name)
try {
    if (Tag* tag = find(name))
        return tag;
    print.dbg("%s: create new tag '%s'", "AaConfigTagRegisterUnsafe", name);
    return create(name, {}, EAaConfigTagType_Any, 0);
} catch (const std::bad_alloc&) {
    print.err("%s: can't create new tag '%s' !!!", "AaConfigTagRegisterUnsafe", name);
    return nullptr;
}

EAaConfigRet TagStore::observe(const char* name, TAaConfigTagObserver callback, Kind kind)
try {
    AaConfigTagLock lock;
    print.dbg("%s: '%s', type = %u", "AaConfigTagRegisterUnsafe", name, u32(kind));
    Tag* tag = findOrCreate(name);
    if (!tag)
        return EAaConfigRet_NoMemory;
    if (tag->value.empty()) {
        tag->observers.push_back({callback, kind, Observer::State::Live});
    } else {
        // The observer gets a copy, because it may set or delete the tag.
        const std::string value = tag->value;
        Pin pin(*this, tag);
        const size_t index = tag->observers.size();
        if (kind == Kind::Permanent)
            tag->observers.push_back({callback, kind, Observer::State::New});
        AaConfigTagLogData("AaConfigTagRegisterUnsafe", Dbg, tag->name.c_str(), value.data(),
                           u32(value.size()), tag->type);
        callback(tag->name.c_str(), value.data(), u32(value.size()));
        if (kind == Kind::OneShot)
            return EAaConfigRet_Ok;
        if (tag->observers[index].state == Observer::State::New)
            tag->observers[index].state = Observer::State::Live;
    }
    print.dbg("%s: '%s' add new observer addr to list", "AaConfigTagRegisterUnsafe", name);
    return EAaConfigRet_Ok;
} catch (const std::bad_alloc&) {
    print.err("%s: can't create new observer '%s' !!!", "AaConfigTagRegisterUnsafe", name);
    return EAaConfigRet_NoMemory;
}

EAaConfigRet TagStore::unobserve(const char* name, TAaConfigTagObserver callback)
{
    AaConfigTagLock lock;
    Tag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    auto found = std::find_if(tag->observers.begin(), tag->observers.end(), [=](const Observer& o) {
        return o.callback == callback && o.state != Observer::State::Dead;
    });
    if (found == tag->observers.end())
        return EAaConfigRet_NotRegistered;
    found->state = Observer::State::Dead;
    if (tag->pins == 0)
        tag->observers.erase(found);
    return EAaConfigRet_Ok;
}

EAaConfigRet TagStore::get(const char* name, TagValue& value) const
{
    std::lock_guard guard(lock_);
    const Tag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    value.length = u32(tag->value.size());
    value.type = tag->type;
    value.isPublic = tag->isPublic;
    std::memcpy(value.bytes, tag->value.c_str(), value.length + 1);
    return EAaConfigRet_Ok;
}

EAaConfigRet TagStore::getSized(const char* name, void* value, u32 size, u32 type, u32& storedType) const
{
    std::lock_guard guard(lock_);
    const Tag* tag = find(name);
    if (!tag)
        return EAaConfigRet_NotFound;
    if (tag->value.empty())
        return EAaConfigRet_NoValue;
    storedType = tag->type;
    if (tag->type != type && tag->type != EAaConfigTagType_Any)
        return EAaConfigRet_TypeMismatch;
    if (tag->value.size() != size)
        return EAaConfigRet_LengthMismatch;
    std::memcpy(value, tag->value.data(), size);
    return EAaConfigRet_Ok;
}

bool TagStore::isSet(const char* name) const
{
    std::lock_guard guard(lock_);
    const Tag* tag = find(name);
    return tag && !tag->value.empty();
}

std::vector<const TagStore::Tag*> TagStore::sorted() const
{
    std::vector<const Tag*> all;
    all.reserve(count_);
    for (const Tag* tag : buckets_)
        for (; tag; tag = tag->next)
            all.push_back(tag);
    std::sort(all.begin(), all.end(), [](const Tag* a, const Tag* b) { return a->name < b->name; });
    return all;
}
