// Names in folders where every local user may make files, /dev/shm and /tmp: whoever comes first owns the
// name. Such a folder is sticky, so a name that is ours stays ours until we remove it. Needs no other
// service.
#pragma once
#include "AaClock.h"
#include <cerrno>
#include <cstdio>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

inline bool aaIsOwnFile(const struct stat& file)
{
    return file.st_uid == 0 || file.st_uid == getuid() || file.st_uid == geteuid();
}

// Whether a process of the node may have made it. One that has taken another user's rights keeps the group in
// which the node shares its objects.
inline bool aaIsOfNode(uid_t user, gid_t group)
{
    return user == 0 || user == getuid() || user == geteuid() || group == getegid();
}

// Opens what is ours under the name, or creates it; what a stranger has there makes room. open and create
// tell by true that they succeeded, else by errno why not; create must fail where the name exists. False with
// errno EPERM: it belongs to a stranger, and this process may not remove it.
template <class Open, class Create>
bool aaTakeName(const char* path, Open open, Create create)
{
    for (int attempt = 0; attempt < 1000; ++attempt) { // others may be fast, but not each time
        struct stat file;
        if (lstat(path, &file) != 0) {
            if (create())
                return true;
            if (errno != EEXIST && errno != EADDRINUSE)
                return false;
        } else if (aaIsOfNode(file.st_uid, file.st_gid)) {
            if (open())
                return true;
            if (errno != ENOENT)
                return false;
        } else if (unlink(path) != 0 && rmdir(path) != 0) { // he may fill it faster than anybody empties it
            rename(path, (path + ("." + std::to_string(aaNow()))).c_str());
        }
    }
    errno = EPERM;
    return false;
}

// Binds a socket to its name; a former one of the name goes.
inline bool aaBindOwnName(int socket, const sockaddr_un& address)
{
    const auto removeFormer = [&] {
        if (unlink(address.sun_path) == 0)
            errno = ENOENT;
        return false;
    };
    const auto* name = reinterpret_cast<const sockaddr*>(&address);
    return aaTakeName(address.sun_path, removeFormer,
                      [&] { return bind(socket, name, sizeof address) == 0; });
}
