// Reads the system's user and group databases. Any thread may call this.
#include "AaTagValues.h"
#include "Rules.h"
#include <cerrno>
#include <grp.h>
#include <list>
#include <mutex>
#include <pwd.h>
#include <vector>

namespace AaNet {

namespace {
// An entry and the memory of its texts.
template <class Record>
struct Entry {
    Record record;
    std::vector<char> texts;
};

template <class Record, class Key>
std::optional<Entry<Record>> lookUp(int (*get)(Key, Record*, char*, size_t, Record**), Key key)
{
    Entry<Record> entry{{}, std::vector<char>(1024)};
    Record* found = nullptr;
    int error;
    while ((error = get(key, &entry.record, entry.texts.data(), entry.texts.size(), &found)) == ERANGE)
        entry.texts.resize(2 * entry.texts.size());
    errno = error;
    return found ? std::optional(std::move(entry)) : std::nullopt;
}

// Callers keep the pointer, so entries are never released. There is one for each name and number.
const group* lastingGroup(const char* name)
{
    static std::mutex mutex;
    static auto& known = *new std::list<Entry<group>>;
    auto entry = lookUp(getgrnam_r, name);
    if (!entry)
        return nullptr;
    const std::lock_guard lock(mutex);
    for (const auto& [record, texts] : known)
        if (record.gr_gid == entry->record.gr_gid && strcmp(record.gr_name, name) == 0)
            return &record;
    return &known.emplace_back(std::move(*entry)).record;
}
} // namespace

std::optional<User> findUser(const char* name)
{
    const auto entry = lookUp(getpwnam_r, name);
    if (!entry)
        return {};
    const passwd& user = entry->record;
    return User{user.pw_uid, user.pw_gid, user.pw_gecos ? user.pw_gecos : "", user.pw_dir ? user.pw_dir : ""};
}

std::optional<gid_t> findGroup(const char* name)
{
    const auto entry = lookUp(getgrnam_r, name);
    return entry ? std::optional(entry->record.gr_gid) : std::nullopt;
}

bool isUidTaken(uid_t uid)
{
    return lookUp(getpwuid_r, uid).has_value();
}

} // namespace AaNet

const group* AaNetGetGroupId(void)
{
    using namespace AaNet;
    const std::string name = aaTagText("qox.service.aanet.group").value_or("");
    if (name.empty()) {
        print.dbg("%s: Group tag is not set, using group \"root\"", __func__);
    } else {
        print.inf("%s: Group tag is set to \"%s\"", __func__, name.c_str());
        if (const group* tagged = lastingGroup(name.c_str()))
            return tagged;
        print.inf("%s: Group \"%s\" does not exist, using group \"root\"", __func__, name.c_str());
    }
    const group* root = lastingGroup("root");
    if (!root)
        print.err("%s: Group \"%s\" does not exist!", __func__, "root");
    return root;
}
