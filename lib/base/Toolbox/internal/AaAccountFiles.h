// Changes the files that decide who may log in; root only. All of it is inline because both the account
// service and the board's device library use it. A call that fails leaves the reason in errno.
#pragma once
#include "AaDescriptor.h"
#include <chrono>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <thread>

// Locks the account files against other writers: first with the lock of lckpwdf(), which the system's
// programs take, then with a record lock on the shadow file. It does not call lckpwdf(), which ends its wait
// with SIGALRM: any thread of the process may get this signal. Both locks belong to their descriptors, so
// they stay when other code opens and closes the shadow file.
class AaAccountLock {
public:
    AaAccountLock() : held_(take(all_, "/etc/.pwd.lock", O_CREAT) && take(shadow_, "/etc/shadow", 0)) {}
    ~AaAccountLock()
    {
        for (const AaDescriptor* file : {&shadow_, &all_})
            if (*file)
                set(*file, F_UNLCK); // otherwise a child forked meanwhile would keep the lock
    }
    explicit operator bool() const { return held_; }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::seconds patience{15};
    static constexpr std::chrono::milliseconds pause{10};

    static bool set(const AaDescriptor& file, short type)
    {
        const struct flock whole = {.l_type = type, .l_whence = SEEK_SET};
        return fcntl(file.get(), F_OFD_SETLK, &whole) == 0;
    }

    // The previous holder of the lock may have replaced the file.
    static bool isStillAt(const AaDescriptor& file, const char* path)
    {
        struct stat opened, named;
        return fstat(file.get(), &opened) == 0 && stat(path, &named) == 0 && opened.st_ino == named.st_ino;
    }

    bool take(AaDescriptor& file, const char* path, int create) const
    {
        for (; Clock::now() < deadline_; std::this_thread::sleep_for(pause)) {
            file.reset(open(path, O_WRONLY | O_CLOEXEC | create, 0600));
            if (!file)
                return false;
            if (set(file, F_WRLCK)) {
                if (isStillAt(file, path))
                    return true;
            } else if (errno != EAGAIN && errno != EACCES) {
                return false;
            }
        }
        errno = ETIMEDOUT;
        return false;
    }

    const Clock::time_point deadline_ = Clock::now() + patience;
    AaDescriptor all_, shadow_;
    const bool held_;
};

struct AaFileRights {
    mode_t mode;
    uid_t user;
    gid_t group;
};

// The step at which the replacement of a file failed.
enum class AaReplaceFault { None, Create, Write, Owner, Mode, Rename };

// Replaces folder/name by a new file, completely or not at all. Unlike aaSafeFileWrite, it follows no link
// and sets the given rights. Only one writer may call it at a time: the new file has a fixed name, so that
// the next call removes what a killed writer left.
inline AaReplaceFault aaReplaceFile(const AaDescriptor& folder, const std::string& name,
                                    std::string_view text, const AaFileRights& rights)
{
    const std::string fresh = name + "+";
    unlinkat(folder.get(), fresh.c_str(), 0);
    AaDescriptor file(openat(folder.get(), fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file)
        return AaReplaceFault::Create;
    const auto failed = [&](AaReplaceFault fault) {
        const int reason = errno;
        unlinkat(folder.get(), fresh.c_str(), 0);
        errno = reason;
        return fault;
    };
    if (!aaWriteAll(file.get(), text))
        return failed(AaReplaceFault::Write);
    if (fchown(file.get(), rights.user, rights.group) != 0)
        return failed(AaReplaceFault::Owner);
    if (fchmod(file.get(), rights.mode) != 0)
        return failed(AaReplaceFault::Mode);
    if (fsync(file.get()) != 0 || !file.close())
        return failed(AaReplaceFault::Write);
    if (renameat(folder.get(), fresh.c_str(), folder.get(), name.c_str()) != 0)
        return failed(AaReplaceFault::Rename);
    fsync(folder.get());
    return AaReplaceFault::None;
}

inline AaDescriptor aaOpenFolder(const char* path)
{
    return AaDescriptor(open(path, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// The functions below follow no link to the keys: the user owns the home folder and may have linked ".ssh" or
// the keys file to any other file.
inline constexpr char aaKeysFolder[] = ".ssh", aaKeysFile[] = "authorized_keys";
inline constexpr mode_t aaKeysFolderMode = 0700, aaKeysFileMode = 0600;

inline AaDescriptor aaOpenKeysFolder(const char* home, bool create)
{
    const AaDescriptor above = aaOpenFolder(home);
    if (!above || (create && mkdirat(above.get(), aaKeysFolder, aaKeysFolderMode) != 0 && errno != EEXIST))
        return {};
    return AaDescriptor(openat(above.get(), aaKeysFolder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
}

// The keys and their folder are given to the user, because sshd reads them with that user's rights.
inline AaReplaceFault aaReplaceKeys(const AaDescriptor& folder, std::string_view keys, uid_t user,
                                    gid_t group)
{
    if (fchown(folder.get(), user, group) != 0)
        return AaReplaceFault::Owner;
    if (fchmod(folder.get(), aaKeysFolderMode) != 0)
        return AaReplaceFault::Mode;
    return aaReplaceFile(folder, aaKeysFile, keys, {aaKeysFileMode, user, group});
}

// Fails with ENOENT if there are no keys.
inline bool aaRemoveKeys(const char* home)
{
    const AaDescriptor folder = aaOpenKeysFolder(home, false);
    if (!folder || unlinkat(folder.get(), aaKeysFile, 0) != 0)
        return false;
    fsync(folder.get());
    return true;
}
