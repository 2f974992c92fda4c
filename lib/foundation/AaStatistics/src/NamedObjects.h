// Objects of one kind, by name. Counting needs no lookup; only allocating, listing and resetting by name do.
#pragma once
#include "AaGpuLinkedQueue.h"
#include <map>
#include <mutex>
#include <string>

AaGpuLinkedQueue* nameSetCreate(); // the set releases its remaining names when it is released
void nameSetAdd(AaGpuLinkedQueue* set, const std::string& name);

template <class Object>
class NamedObjects {
public:
    struct Entry {
        Object* object;
        bool alias;
    };

    std::unique_lock<std::mutex> lock() { return std::unique_lock(mutex_); }

    // Call the following functions with the lock held.
    Object* find(const char* name)
    {
        auto entry = entries_.find(name);
        return entry == entries_.end() ? nullptr : entry->second.object;
    }
    // Replaces an entry of the same name.
    void add(const char* name, Object* object, bool alias = false)
    {
        entries_.insert_or_assign(name, Entry{object, alias});
    }
    void remove(const Object* object) // and its aliases
    {
        if (object->aliases != 0)
            std::erase_if(entries_, [object](auto& entry) { return entry.second.object == object; });
        else if (const auto entry = entries_.find(object->name);
                 entry != entries_.end() && entry->second.object == object)
            entries_.erase(entry);
    }
    const std::map<std::string, Entry>& entries() const { return entries_; }

    u32 names(const char* prefix, AaGpuLinkedQueue** set)
    {
        auto guard = lock();
        *set = nameSetCreate();
        u32 count = 0;
        for (auto entry = entries_.lower_bound(prefix);
             entry != entries_.end() && entry->first.starts_with(prefix); ++entry, ++count)
            nameSetAdd(*set, entry->first);
        return count;
    }

private:
    std::mutex mutex_;
    std::map<std::string, Entry> entries_;
};

// Never destroyed, because threads may still count while the process ends.
template <class Object>
NamedObjects<Object>& registry()
{
    static auto* const registry = new NamedObjects<Object>;
    return *registry;
}
