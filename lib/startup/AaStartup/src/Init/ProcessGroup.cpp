#include "AaNet.h"
#include "Startup.h"
#include <cerrno>
#include <cstring>
#include <grp.h>
#include <sys/prctl.h>
#include <unistd.h>

void aaStartupSetProcessGid()
{
    static constexpr char step[] = "AaStartupSetProcessGid";
    const group* entry = AaNetGetGroupId();
    if (!entry) {
        print.wrn("%s: AaNetGetGroupId returned NULL. No GID change for process", step);
        return;
    }
    if (strncmp(entry->gr_name, "root", 4) == 0) {
        print.inf("%s: Given group is \"%s\", skipping", step, entry->gr_name);
        return;
    }
    const gid_t wanted = entry->gr_gid;
    if (getgid() == wanted) {
        print.inf("%s: Group of current process already set to %d, not changing", step, wanted);
        return;
    }
    if (const int result = setgid(wanted))
        print.err("%s: Unable to set the group of the curent process, result = %d, errno = %u", step, result,
                  u32(errno));
    else
        print.inf("%s: Group of current process successfully changed to %d", step, wanted);
    if (const int result = prctl(PR_SET_DUMPABLE, 1))
        print.err("%s: prctl(PR_SET_DUMPABLE,1): result=%d, errno=(%d: %s)", step, result, errno,
                  strerror(errno));
}
