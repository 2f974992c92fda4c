// Runs an application as another user that keeps the right to real-time scheduling.
#include "AaPro.h"
#include "AaProPrint.h"
#include <cerrno>
#include <cstring>
#include <grp.h>
#include <pwd.h>
#include <sys/capability.h>
#include <sys/prctl.h>
#include <unistd.h>
#include <vector>

namespace {
constexpr char step[] = "AaProEeSetUid";

bool check(int status, const char* format, const char* name = step)
{
    if (status)
        print.err(format, name, status, errno, strerror(errno));
    return status == 0;
}

// Adds CAP_SYS_NICE to one of the process's capability sets.
bool raiseSysNice(cap_flag_t set, const char* setName)
{
    cap_t capabilities = cap_get_proc();
    if (!capabilities) {
        print.err("%s(): cap_get_proc(): errno=(%d: %s)", step, errno, strerror(errno));
        return false;
    }
    const cap_value_t value = CAP_SYS_NICE;
    int status = cap_set_flag(capabilities, set, 1, &value, CAP_SET);
    if (status)
        print.err("AaProEeSetUid(): cap_set_flag(%s): status=%d, errno=((%d: %s)", setName, status, errno,
                  strerror(errno));
    else if ((status = cap_set_proc(capabilities)))
        print.err("AaProEeSetUid(): cap_set_proc(): status=%d, errno=(%d: %s)", status, errno,
                  strerror(errno));
    cap_free(capabilities);
    return status == 0;
}

size_t bufferSize(int name)
{
    const long size = sysconf(name);
    return size > 0 ? size_t(size) : 16384;
}

void addToGroup(const char* userName, const char* groupName)
{
    group entry;
    group* found = nullptr;
    std::vector<char> buffer(bufferSize(_SC_GETGR_R_SIZE_MAX));
    int status;
    while ((status = getgrnam_r(groupName, &entry, buffer.data(), buffer.size(), &found)) == ERANGE)
        buffer.resize(buffer.size() * 2);
    if (status)
        print.wrn("%s: getgrnam_r(): status=%d (errno: %d: %s), gresult=%p", step, status, errno,
                  strerror(status), static_cast<void*>(found));
    else if (!found)
        print.inf("%s: group %s does not exist", step, groupName);
    else if ((status = initgroups(userName, found->gr_gid)))
        print.wrn("%s: initgroups(): Failed to add secondary group %s. (*status)=%d, errno=(%d: %s)", step,
                  groupName, status, errno, strerror(errno));
}
} // namespace

u32 AaProEeSetUid(const char* userName)
{
    const uid_t oldUid = getuid();
    if (oldUid != 0)
        print.wrn("%s: called by non-root user. Caller Uid = %d", step, oldUid);
    passwd user;
    passwd* found = nullptr;
    std::vector<char> buffer(bufferSize(_SC_GETPW_R_SIZE_MAX));
    const int status = userName ? getpwnam_r(userName, &user, buffer.data(), buffer.size(), &found) : 0;
    if (status) {
        print.err("%s: getpwnam_r(): status=%d (errno: %d: %s), result=%p", step, status, errno,
                  strerror(status), static_cast<void*>(found));
        return 1;
    }
    if (!found) {
        print.err("%s: user %s does not exist", step, userName ? userName : "(null)");
        return 1;
    }
    print.dbg("%s: user %s, uid %u, gid %u, gecos %s, home %s, shell %s", step, user.pw_name, user.pw_uid,
              user.pw_gid, user.pw_gecos, user.pw_dir, user.pw_shell);

    if (!raiseSysNice(CAP_PERMITTED, "CAP_PERMITTED") ||
        !check(prctl(PR_SET_KEEPCAPS, 1), "%s: prctl(): status=%d, errno=(%d: %s)"))
        return 1;
    addToGroup(user.pw_name, "sftpusers4ru");
    addToGroup(user.pw_name, "clk");
    if (!check(setuid(user.pw_uid), "%s: setuid(): (*status)=%d, errno=(%d: %s)",
               "AaProEeSetUidAddToSecondaryGroups") ||
        !check(prctl(PR_SET_DUMPABLE, 1), "%s: prctl(PR_SET_DUMPABLE,1): (*status)=%d, errno=(%d: %s)") ||
        !raiseSysNice(CAP_EFFECTIVE, "CAP_EFFECTIVE"))
        return 1;
    print.inf("%s: uid changed from %d to %d", step, oldUid, user.pw_uid);
    return 0;
}
