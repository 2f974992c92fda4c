// Group and mode of configuration files. All applications of the group may rewrite the files.
#include "AaConfigFiles.h"
#include "AaStartupMode.h"
#include "Print.h"
#include <cerrno>
#include <grp.h>
#include <optional>
#include <pwd.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {

// Uses the reentrant lookups, because several threads write files.
template <class Entry, class Lookup>
std::optional<Entry> lookUp(Lookup&& lookup, const char* name, std::vector<char>& buffer)
{
    buffer.resize(1024);
    Entry entry;
    Entry* found = nullptr;
    int error;
    while ((error = lookup(name, &entry, buffer.data(), buffer.size(), &found)) == ERANGE)
        buffer.resize(2 * buffer.size());
    errno = error;
    return found ? std::optional(entry) : std::nullopt;
}

std::optional<gid_t> groupId(const char* name)
{
    std::vector<char> buffer;
    const auto entry = lookUp<group>(getgrnam_r, name, buffer);
    return entry ? std::optional(entry->gr_gid) : std::nullopt;
}

std::optional<uid_t> userId(const char* name)
{
    std::vector<char> buffer;
    const auto entry = lookUp<passwd>(getpwnam_r, name, buffer);
    return entry ? std::optional(entry->pw_uid) : std::nullopt;
}

// Returns true if the file has another group and this process may change it.
bool isSetFileOwnerAndPermissionNeeded(const char* path)
{
    if (!path) {
        print.err("%s: Invalid parameter file_path = %p, expGroupName = %p", __func__, path,
                  aaConfigFileGroup);
        return false;
    }
    const std::string native = aaConfigNativePath(path);
    struct stat status;
    if (native.empty())
        return false;
    if (stat(native.c_str(), &status)) {
        print.wrn("%s: fstat failed, errno = %d", __func__, errno);
        return false;
    }
    const auto expected = groupId(aaConfigFileGroup);
    if (!expected) {
        print.wrn("%s: getgrnam returned NULL, errno = %d", __func__, errno);
        return false;
    }
    if (*expected == status.st_gid)
        return false;
    print.inf("%s: Group change needed current = %d, expected = %d", __func__, status.st_gid, *expected);
    return AaStartupGetStartupMode() == EAaStartupMode_Ce;
}

} // namespace

AaSafeFileOwner aaConfigFileOwner()
{
    return {aaConfigFileMode, groupId(aaConfigFileGroup).value_or(gid_t(-1))};
}

u32 AaConfigSetFileOwnerAndPermission(const char* path, const char* user, const char* group, u32 mode)
{
    if (!path) {
        print.err("%s: Invalid parameter ", __func__);
        return 0;
    }
    const auto uid = user ? userId(user) : uid_t(-1);
    if (!uid) {
        print.err("%s: getpwnam returned NULL, errno = %d", __func__, errno);
        return 0;
    }
    const auto gid = group ? groupId(group) : gid_t(-1);
    if (!gid) {
        print.err("%s: getgrnam returned NULL, errno = %d", __func__, errno);
        return 0;
    }
    const std::string native = aaConfigNativePath(path);
    if (native.empty()) {
        print.err("%s: AaFileGetAbsPath failed", __func__);
        return 0;
    }
    print.inf("%s: Set ownership for %s file, userID = %d, groupID = %d", __func__, native.c_str(), *uid,
              *gid);
    if (chown(native.c_str(), *uid, *gid)) {
        print.err("%s: chown failed, errno = %d", __func__, errno);
        return 0;
    }
    if (chmod(native.c_str(), mode)) {
        print.err("%s: chmod failed, errno = %d", __func__, errno);
        return 0;
    }
    return 1;
}

u32 AaConfigSetFileOwnerAndPermissionIfNeeded(u32 created, const char* path)
{
    if (created != 1 && !isSetFileOwnerAndPermissionNeeded(path))
        return 1;
    if (AaConfigSetFileOwnerAndPermission(path, nullptr, aaConfigFileGroup, aaConfigFileMode)) {
        print.inf("%s: Set file '%s' group ownership to '%s'", __func__, path, aaConfigFileGroup);
        return 1;
    }
    print.wrn("%s: Setting file '%s' group ownership to '%s' failed", __func__, path, aaConfigFileGroup);
    return 0;
}
