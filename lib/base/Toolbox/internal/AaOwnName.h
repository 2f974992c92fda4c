// Names in /dev/shm and /tmp, where every local user may create files and the first one owns the name. These
// folders are sticky, so other users cannot remove a file that is ours. Needs no other service.
#pragma once
#include "AaClock.h"
#include <cerrno>
#include <cstdio>
#include <string>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

// Whether other users may write the file. They can give such a file of root one of our names by a hard link.
// In a sticky folder, they cannot replace our files.
inline bool aaIsOpenToAll(const struct stat& file)
{
    return (file.st_mode & (S_IWOTH | S_ISVTX)) == S_IWOTH;
}

inline bool aaIsOwnFile(const struct stat& file)
{
    return (file.st_uid == 0 || file.st_uid == getuid() || file.st_uid == geteuid()) && !aaIsOpenToAll(file);
}

// Whether a process of the node may have created the file. A process that has taken another user's rights
// keeps the group in which the node shares its objects.
inline bool aaIsOfNode(uid_t user, gid_t group)
{
    return user == 0 || user == getuid() || user == geteuid() || group == getegid();
}

// Opens our own file of this name, or creates it. If the file belongs to another user or is open to all, it
// is removed or renamed first. open and create return true on success, otherwise false with the reason in
// errno; create must fail if the name exists. Returns false with EPERM if this process may not remove the
// file.
template <class Open, class Create>
bool aaTakeName(const char* path, Open open, Create create)
{
    for (int attempt = 0; attempt < 1000; ++attempt) { // other processes may be faster, but not each time
        struct stat file;
        if (lstat(path, &file) != 0) {
            if (create())
                return true;
            if (errno != EEXIST && errno != EADDRINUSE)
                return false;
        } else if (aaIsOfNode(file.st_uid, file.st_gid) && !aaIsOpenToAll(file)) {
            if (open())
                return true;
            if (errno != ENOENT)
                return false;
        } else if (unlink(path) != 0 && rmdir(path) != 0) { // a folder whose owner keeps filling it
            rename(path, (path + ("." + std::to_string(aaNow()))).c_str());
        }
    }
    errno = EPERM;
    return false;
}

// Binds a socket to its name and removes the name's former socket.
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
