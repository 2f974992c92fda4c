#include "AaNet.h"
#include "Startup.h"
#include <cerrno>
#include <cstring>
#include <grp.h>
#include <sys/prctl.h>
#include <unistd.h>

void AaStartupSetProcessGid()
{
    const group* entry = AaNetGetGroupId();
    if (!entry) {
        print.wrn("%s: AaNetGetGroupId returned NULL. No GID change for process", __func__);
        return;
    }
    if (strncmp(entry->gr_name, "root", 4) == 0) {
        print.inf("%s: Given group is \"%s\", skipping", __func__, entry->gr_name);
        return;
    }
    const gid_t wanted = entry->gr_gid;
    if (getgid() == wanted) {
        print.inf("%s: Group of current process already set to %d, not changing", __func__, wanted);
        return;
    }
    if (const int result = setgid(wanted))
        print.err("%s: Unable to set the group of the curent process, result = %d, errno = %u", __func__,
                  result, u32(errno));
    else
        print.inf("%s: Group of current process successfully changed to %d", __func__, wanted);
    if (const int result = prctl(PR_SET_DUMPABLE, 1))
        print.err("%s: prctl(PR_SET_DUMPABLE,1): result=%d, errno=(%d: %s)", __func__, result, errno,
                  strerror(errno));
}
