// Runs callbacks that update a service's data before its files are frozen.
#include "PreSnapshot.h"
#include "AaGuards.h"
#include "AaTrbl.h"
#include "Print.h"
#include <algorithm>
#include <string>
#include <vector>

using aaTrbl::print;

namespace {

constexpr u32 done = 0, refused = 1;

struct Callback {
    std::string name;
    TAaTrblPreSnapshotCb function;
    const void* userData;
    bool operator==(const Callback&) const = default;
};

struct Callbacks {
    std::recursive_mutex calling; // taken before lock; held during callbacks
    std::mutex lock;
    std::vector<Callback> list; // newest first

    bool has(const char* name) { return std::ranges::find(list, name, &Callback::name) != list.end(); }
    std::vector<Callback> copy()
    {
        const AaMutexLock held(lock);
        return list;
    }
};

Callbacks& callbacks()
{
    static Callbacks& all = *new Callbacks;
    return all;
}

bool nameValidate(const char* name)
{
    if (!name)
        print.err("%s(): Callback name cannot be NULL!", __func__);
    else if (!*name)
        print.err("%s(): Callback name cannot be empty!", __func__);
    return name && *name;
}

} // namespace

void aaTrbl::AaTrblCallPreSnapshotCb(u32 coverage)
{
    const std::lock_guard calling(callbacks().calling);
    for (const Callback& callback : callbacks().copy()) {
        if (!std::ranges::count(callbacks().copy(), callback))
            continue;
        print.inf("%s(): Call preSnapshotCallback: %s", __func__, callback.name.c_str());
        try {
            callback.function(coverage, callback.userData);
        } catch (const std::bad_alloc&) {
            print.wrn("%s(): No memory for preSnapshotCallback: %s", __func__, callback.name.c_str());
        }
    }
}

void aaTrbl::forgetPreSnapshotCallbacks()
{
    const AaMutexLock held(callbacks().lock);
    callbacks().list.clear();
}

u32 AaTrblPreSnapshotCbRegister(const char* name, TAaTrblPreSnapshotCb callback, const void* userData)
{
    if (!nameValidate(name))
        return refused;
    if (!callback) {
        print.err("%s(): Callback cannot be NULL!", "callbackValidate");
        return refused;
    }
    if (const AaMutexLock held(callbacks().lock); !callbacks().has(name)) {
        callbacks().list.insert(callbacks().list.begin(), {name, callback, userData});
        return done;
    }
    print.err("%s(): Callback already registered: %s", __func__, name);
    return refused;
}

u32 AaTrblIsPreSnapshotCbRegistered(const char* name)
{
    if (!nameValidate(name))
        return 0;
    const AaMutexLock held(callbacks().lock);
    return callbacks().has(name);
}

u32 AaTrblPreSnapshotCbUnRegister(const char* name)
{
    if (!nameValidate(name))
        return refused;
    {
        const std::lock_guard calling(callbacks().calling);
        const AaMutexLock held(callbacks().lock);
        if (!std::erase_if(callbacks().list, [&](const Callback& c) { return c.name == name; }))
            return refused;
    }
    print.inf("%s(): %s", __func__, name);
    return done;
}
